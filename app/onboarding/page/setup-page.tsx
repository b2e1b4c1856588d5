/*
 * Lays out the whole setup page from one Setup object that is handed down to each section.
 * Sections read its fields when drawn and call its methods on input; Setup then asks for the next
 * drawing. During a save the main part is inert, while the footer stays outside it so that the
 * setup can still be skipped.
 */
import { AccountRow } from "./account-row.tsx";
import { ApiKeyField, ConnectionTest, ModelField } from "./connection-fields.tsx";
import { Button } from "./parts.tsx";
import { ProviderPicker } from "./provider-picker.tsx";
import { Mark, Scene } from "./scene.tsx";
import { SearchSection } from "./search-section.tsx";
import type { Setup } from "./setup.ts";

/**
 * The reference is readonly, but the fields behind it change between drawings. A component that
 * skips drawing because its props are the same object would show old state.
 */
export interface SetupProps {
  readonly setup: Setup;
}

export function SetupPage({ setup }: SetupProps) {
  const { texts } = setup;
  // Taken off its object and called without it, so this function must not rely on its own "this".
  // The same goes for both functions in Finish.
  const { desktopMessage } = texts;
  return (
    <>
      <header>
        <Scene />
        <div class="top">
          <p class="brand" translate={false}>
            <Mark />
            Pellowmarsh
          </p>
          <LanguageSelect setup={setup} />
        </div>
        <h1>{desktopMessage("onboarding.step2.heading")}</h1>
        <p class="subtitle">{desktopMessage("onboarding.step2.subtitle")}</p>
      </header>
      <form aria-busy={setup.isSubmitting} onSubmit={(event) => event.preventDefault()}>
        <main inert={setup.isSubmitting}>
          <ProviderPicker setup={setup} />
          <AccountRow setup={setup} />
          <ApiKeyField setup={setup} />
          <ModelField setup={setup} />
          <ConnectionTest setup={setup} />
          <SearchSection setup={setup} />
        </main>
        <Finish setup={setup} />
      </form>
    </>
  );
}

/**
 * This stands in the header, which inert does not reach, so it needs its own disabled state during
 * a save. The value shown is the locale that Texts settled on, which can differ from the one asked
 * for.
 */
function LanguageSelect({ setup }: SetupProps) {
  const { data, texts } = setup;
  return (
    <>
      <label class="unseen" for="language">
        {texts.desktopMessage("onboarding.language.label")}
      </label>
      <select
        id="language"
        aria-label={texts.desktopMessage("onboarding.aria.language")}
        disabled={setup.isSubmitting}
        value={texts.locale}
        onChange={({ currentTarget }) => setup.applyLocale(currentTarget.value)}
      >
        {data.languages.map(([id, name]) => (
          <option key={id} value={id} lang={id}>
            {name}
          </option>
        ))}
      </select>
    </>
  );
}

function Finish({ setup }: SetupProps) {
  // A save makes the main button both off and busy, while going on with the account only turns it
  // off. The status paragraph stays in place when empty, so that a screen reader can announce the
  // text once it appears.
  const { hasFailed, isContinuing, isSlow, isSubmitting, texts } = setup;
  const { desktopMessage, fmt } = texts;
  return (
    <footer>
      {hasFailed && (
        <p id="error" role="alert" tabIndex={-1}>
          {fmt("localSaveFailed")}
        </p>
      )}
      <p class="notice" lang={texts.languageOf("onboarding.telemetry.notice")}>
        {desktopMessage("onboarding.telemetry.notice")}
      </p>
      <div class="actions">
        <Button look="quiet" onPress={() => setup.skip()}>
          {fmt("skipSetup")}
        </Button>
        <p class="state" role="status" aria-atomic="true">
          {isSubmitting && (isSlow ? fmt("setupTakingLonger") : desktopMessage("boot.profile"))}
        </p>
        <Button
          look="main"
          isOff={isSubmitting || isContinuing}
          isBusy={isSubmitting}
          onPress={() => setup.save()}
        >
          {isSubmitting && <span class="spinner" />}
          {isSubmitting ? fmt("savingSetup") : desktopMessage("onboarding.step5.finish")}
        </Button>
      </div>
    </footer>
  );
}
