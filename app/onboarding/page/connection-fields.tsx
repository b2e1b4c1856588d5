/*
 * Draws the key, the model and the connection test of the set-up page. Values and errors come from
 * `setup`, and input goes back through its methods; nothing is kept here, so a change shows with
 * the next draw. Which fields are required follows from the functions in `form.ts` that validation
 * also uses, so the stars and the errors agree.
 */
import { currentProvider, modelRoutingModeFor } from "./form.ts";
import { Button, ErrorLine, Icon, PENCIL, Star } from "./parts.tsx";
import type { SetupProps } from "./setup-page.tsx";

/**
 * The link asks for a new window, which the set-up window refuses; it passes the address to the
 * browser instead, provided that it equals `registerUrl` exactly.
 */
export function ApiKeyField({ setup }: SetupProps) {
  const { data, errors, form, texts } = setup;
  const { desktopMessage } = texts;
  // For an imported provider outside the catalog, this is the need of the catalog's first
  // provider.
  const { requiresApiKey } = currentProvider(form, data);
  return (
    <div class="field">
      <div class="label-row">
        <label for="api-key">
          {desktopMessage("onboarding.step2.apiKey")}
          <Star when={requiresApiKey} />
        </label>
        <p class="offer">
          {desktopMessage("onboarding.step2.cindervaultTitle")}{" "}
          <a
            href={data.registerUrl}
            target="_blank"
            rel="noopener noreferrer"
            aria-label={desktopMessage("onboarding.step2.cindervaultCtaExternalLabel")}
          >
            {desktopMessage("onboarding.step2.cindervaultCta")}
            <span aria-hidden="true"> ↗</span>
          </a>
        </p>
      </div>
      <input
        id="api-key"
        class="control"
        type="password"
        autocomplete="new-password"
        spellcheck={false}
        disabled={!requiresApiKey}
        required={requiresApiKey}
        placeholder={requiresApiKey ? "sk-..." : texts.fmt("noKeyRequired")}
        aria-invalid={Boolean(errors.apiKey)}
        aria-describedby="api-key-error"
        value={form.apiKey}
        onInput={({ currentTarget }) => setup.type("apiKey", currentTarget.value)}
      />
      <ErrorLine id="api-key-error" note={errors.apiKey} texts={texts} />
    </div>
  );
}

export function ModelField({ setup }: SetupProps) {
  const { data, errors, form, texts } = setup;
  // The closed view shows the model as plain text. Once open, the editor's own button stays off
  // while the field is blank, so it cannot close on an empty model.
  if (!setup.isModelEditorOpen) {
    return (
      <p class="model">
        <span class="label">{texts.fmt("recommendedModel")}</span>
        <b translate={false}>{form.model || texts.fmt("noModel")}</b>
        <Button
          id="edit-model"
          look="small"
          title={texts.fmt("editModel")}
          onPress={() => setup.editModel(true)}
        >
          <Icon path={PENCIL} />
        </Button>
      </p>
    );
  }
  // Say the provider supports the router and suggests `m1`: with `m1` or a blank field the mode is
  // the router's and nothing is required, while `m2` makes it `direct`. Without router support it
  // is `direct` throughout. This governs saving only; a test needs a model in either mode.
  const isRequired = modelRoutingModeFor(form, data) === "direct";
  return (
    <div class="field">
      <label for="model">
        {texts.desktopMessage("onboarding.step2.directModel")}
        <Star when={isRequired} />
      </label>
      <div class="with-button">
        <input
          id="model"
          class="control"
          autocomplete="off"
          autocapitalize="none"
          spellcheck={false}
          required={isRequired}
          placeholder="Auto"
          aria-invalid={Boolean(errors.model)}
          aria-describedby="model-error"
          value={form.model}
          onInput={({ currentTarget }) => setup.type("model", currentTarget.value)}
        />
        <Button isOff={!form.model.trim()} onPress={() => setup.editModel(false)}>
          {texts.fmt("doneEditingModel")}
        </Button>
      </div>
      <ErrorLine id="model-error" note={errors.model} texts={texts} />
    </div>
  );
}

export function ConnectionTest({ setup }: SetupProps) {
  // The mood is `good` for one note key alone and `bad` for any other, so a further kind of
  // success would have to be added to that comparison. Without a result there is no mood.
  const { isProbing, testResult, texts } = setup;
  const verifying = texts.fmt("verifyingConfiguration");
  const result = testResult ? texts.note(testResult) : texts.fmt("notTested");
  return (
    <div class="test">
      <Button isOff={isProbing || !setup.canTest} onPress={() => setup.test()}>
        {isProbing ? verifying : texts.fmt("testConnection")}
      </Button>
      <p
        class="state"
        role="status"
        data-mood={testResult && (testResult.key === "configurationVerifiedWithLatency" ? "good" : "bad")}
      >
        {isProbing ? verifying : result}
      </p>
    </div>
  );
}
