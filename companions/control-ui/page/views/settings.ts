/*
 * Builds the settings form from what the desktop reports, and sends back only the differences.
 * `settings` is the shared point of comparison: the provider's listener reads it, `save` compares
 * the form with it, and a successful save replaces it with the desktop's answer. Apart from the
 * two keys, field names must equal the property names in `Settings`, since the comparison and the
 * refill look values up by name.
 */
import { call } from "../desktop.ts";
import { h, messageOf, section } from "../dom.ts";

interface Named {
  readonly label: string;
}

/**
 * Tells of the keys only whether they are set. The form's `apiKey` and `searchApiKey` have no
 * property here.
 */
interface Settings {
  readonly provider: string;
  readonly model: string;
  readonly baseUrl: string;
  readonly apiKeyConfigured: boolean;
  readonly modelRoutingMode: string;
  readonly searchProvider: string;
  readonly searchApiKeyConfigured: boolean;
  readonly disableNetworkObservability: boolean;
  readonly configManagedByProfile: boolean;
  readonly providers: readonly (Named & { providerId: string; model: string; baseUrl: string })[];
  readonly searchProviders: readonly (Named & { providerId: string })[];
}

const ROUTING = {
  tervane_router: "Route by difficulty",
  direct: "One model",
  llm_ensemble: "Several models together",
};

/** The model service and its keys. Only what changed is sent: for several settings their presence counts. */
export async function settingsView(): Promise<HTMLElement[]> {
  let settings: Settings;
  try {
    settings = await call<Settings>("getDesktopSettings");
  } catch (error) {
    // Without settings there is nothing to fill in or compare with, so the form isn't built.
    return [h("h1", {}, "Settings"), h("p", { className: "error", role: "alert" }, messageOf(error))];
  }
  const answer = h("span", { role: "status" });
  const select = (name: string, value: string, entries: readonly (readonly [string, string])[]) =>
    h(
      "select",
      { name, id: name },
      ...entries.map(([id, label]) => h("option", { value: id, selected: id === value }, label)),
    );
  const field = (label: string, input: HTMLElement, note?: string) => [
    h("label", { htmlFor: input.id }, label),
    input,
    ...(note ? [h("small", {}, note)] : []),
  ];
  // Starts empty even when a key is saved. Left empty, it equals the missing old value and isn't
  // sent.
  const key = (name: string, isSet: boolean) =>
    h("input", {
      name,
      id: name,
      type: "password",
      autocomplete: "off",
      placeholder: isSet ? "Saved; type a new one to replace it" : "",
    });

  const model = h("input", { name: "model", id: "model", value: settings.model });
  const baseUrl = h("input", { name: "baseUrl", id: "baseUrl", value: settings.baseUrl });
  const provider = select(
    "provider",
    settings.provider,
    settings.providers.map(({ providerId, label }) => [providerId, label]),
  );
  // Brings in the chosen provider's own model and address. Setting a value in code fires no change
  // event, so the refill after a save doesn't pass through here and overwrite the saved model and
  // address.
  provider.addEventListener("change", () => {
    const chosen = settings.providers.find(({ providerId }) => providerId === provider.value);
    model.value = chosen?.model ?? "";
    baseUrl.value = chosen?.baseUrl ?? "";
  });
  const networkOff = h("input", {
    type: "checkbox",
    id: "disableNetworkObservability",
    name: "disableNetworkObservability",
    checked: settings.disableNetworkObservability,
  });

  const save = async (event: Event) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    const form = event.target as HTMLFormElement;
    const before = settings as unknown as Record<string, unknown>;
    // A field counts as changed when its text differs from the old value, with a missing one read
    // as empty. Changing only the model from `a` to `b` gives `{ model: "b" }`.
    const changed = Object.fromEntries(
      [...new FormData(form)].filter(([name, value]) => value !== (before[name] ?? "")),
    ) as Record<string, unknown>;
    // A ticked box arrives in the form data as "on" and an unticked one not at all, so comparing
    // texts can't judge it. The entry is dropped, and the box is compared as a boolean instead.
    delete changed.disableNetworkObservability;
    if (networkOff.checked !== settings.disableNetworkObservability) {
      changed.disableNetworkObservability = networkOff.checked;
    }
    if (Object.keys(changed).length === 0) {
      answer.textContent = "Nothing has changed.";
      return;
    }
    answer.textContent = "Saving… the gateway restarts with the new settings.";
    answer.className = "note";
    try {
      // If the call fails, `settings` keeps its old value, so another attempt sends the same
      // changes again.
      settings = await call<Settings>("saveDesktopSettings", changed);
      // The answer says what holds now, which can be more than what was sent. Keys are never in it.
      const saved = settings as unknown as Record<string, unknown>;
      // Brings the fields back in line with the new `settings`, from which the next comparison
      // starts. The key fields become empty, so a key that was just saved isn't sent a second
      // time.
      for (const input of form.querySelectorAll<HTMLInputElement>("select, input:not([type=checkbox])")) {
        input.value = String(saved[input.name] ?? "");
      }
      answer.textContent = "Saved.";
    } catch (error) {
      answer.textContent = messageOf(error);
      answer.className = "error";
    }
  };

  // Where the note on the profile doesn't apply, null holds its place until the filter at the end.
  return [
    h("h1", {}, "Settings"),
    h(
      "p",
      { className: "lead" },
      "Which model answers, and with whose key. Keys are kept encrypted on this computer.",
    ),
    settings.configManagedByProfile
      ? h("p", { className: "note" }, "This profile brought its own configuration; it stays as it is.")
      : null,
    h(
      "form",
      { id: "settings", onsubmit: save },
      section(
        "Model service",
        h(
          "div",
          { className: "grid" },
          ...field("Provider", provider),
          ...field("Model", model),
          ...field("Address", baseUrl),
          ...field("API key", key("apiKey", settings.apiKeyConfigured)),
          ...field("Routing", select("modelRoutingMode", settings.modelRoutingMode, Object.entries(ROUTING))),
        ),
      ),
      section(
        "Web search",
        h(
          "div",
          { className: "grid" },
          ...field(
            "Search provider",
            select(
              "searchProvider",
              settings.searchProvider,
              settings.searchProviders.map(({ providerId, label }) => [providerId, label]),
            ),
          ),
          ...field("Search key", key("searchApiKey", settings.searchApiKeyConfigured)),
        ),
      ),
      section("Privacy", h("label", { className: "row" }, networkOff, "Turn network reporting off")),
      h("div", { className: "row" }, h("button", { className: "main", type: "submit" }, "Save"), answer),
    ),
  ].filter((element) => element !== null);
}
