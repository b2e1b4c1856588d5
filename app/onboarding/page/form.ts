import type { SearchProviderCatalogEntry } from "../../profile/catalogs/search-provider-catalog.ts";
import { isKeyTooLong } from "../../profile/credential/key-length.ts";
import type { OnboardingProvider } from "../onboarding-providers.ts";
import type { OnboardingPayloadSnapshot } from "../onboarding-results.ts";
import type { OnboardingPageData } from "../page-data.ts";
import type { Note } from "./texts.ts";

/** What the user has chosen and typed. */
export interface SetupForm {
  /** Perhaps an imported one that the catalog lacks. */
  readonly provider: string;
  readonly apiKey: string;
  readonly baseUrl: string;
  readonly model: string;
  readonly searchProvider: string;
  readonly searchApiKey: string;
}

export type Catalogs = Pick<OnboardingPageData, "platform" | "providers" | "searchProviders">;
export type ProviderGroup = "recommended" | "cloud" | "local";
export const PROVIDER_GROUPS: readonly ProviderGroup[] = ["recommended", "cloud", "local"];

/** The fields that can lack something, each with what to say under it. */
export type FieldName = "apiKey" | "model" | "searchApiKey";
export interface ValidationIssue {
  readonly field: FieldName;
  readonly note: Note;
}

export function initialForm(catalogs: Catalogs, prefill: OnboardingPageData["prefill"]): SetupForm {
  const [first] = catalogs.providers;
  const form = withProvider(
    { provider: "", apiKey: "", baseUrl: "", model: "", searchProvider: "duckduckgo", searchApiKey: "" },
    first?.id ?? "",
    catalogs,
  );
  if (!prefill) return form;
  const imported = prefill.provider.trim().toLowerCase();
  const chosen = imported && imported !== form.provider ? withProvider(form, imported, catalogs) : form;
  return {
    ...chosen,
    baseUrl: prefill.baseUrl || chosen.baseUrl,
    model: prefill.model || chosen.model,
    apiKey: prefill.apiKey || chosen.apiKey,
  };
}

/** The form for another provider: its address and suggested model, and no key, since the typed one is for the provider before. */
export function withProvider(form: SetupForm, provider: string, catalogs: Catalogs): SetupForm {
  const { baseUrl, onboardingModel } = currentProvider({ provider }, catalogs);
  return { ...form, provider, apiKey: "", baseUrl, model: onboardingModel };
}

/** An imported provider that the catalog lacks has the needs of the first one, and its own name. */
export function currentProvider(
  { provider }: Pick<SetupForm, "provider">,
  { providers }: Catalogs,
): OnboardingProvider {
  const known = providers.find(({ id }) => id === provider);
  if (known) return known;
  const [first] = providers;
  if (!first) throw new Error("There is no provider to choose.");
  return { ...first, label: provider };
}

export function isInCatalog({ provider }: Pick<SetupForm, "provider">, { providers }: Catalogs): boolean {
  return providers.some(({ id }) => id === provider);
}

export function currentSearchProvider(
  { searchProvider }: Pick<SetupForm, "searchProvider">,
  { searchProviders }: Catalogs,
): SearchProviderCatalogEntry {
  const entry = searchProviders.find(({ providerId }) => providerId === searchProvider) ?? searchProviders[0];
  if (!entry) throw new Error("There is no search service to choose.");
  return entry;
}

export function providerGroupFor({ id, deployment }: OnboardingProvider): ProviderGroup {
  if (id === "cindervault") return "recommended";
  return deployment === "local" ? "local" : "cloud";
}

/**
 * The router picks from the provider's own ladder, so it serves only those who keep the suggested model. A model that the user
 * has named, and perhaps tested, is used for everything.
 */
export function modelRoutingModeFor(
  form: SetupForm,
  catalogs: Catalogs,
): OnboardingPayloadSnapshot["modelRoutingMode"] {
  const { onboardingModel, routerSupported } = currentProvider(form, catalogs);
  const model = form.model.trim();
  const hasOwnModel = model !== "" && model !== onboardingModel;
  return onboardingModel && routerSupported && !hasOwnModel ? "tervane_router" : "direct";
}

export function onboardingPayloadSnapshot(
  form: SetupForm,
  catalogs: Catalogs,
  locale: string,
): OnboardingPayloadSnapshot {
  const modelRoutingMode = modelRoutingModeFor(form, catalogs);
  const routerMode = modelRoutingMode === "direct" ? "disabled" : "recommended";
  return Object.freeze({ ...form, modelRoutingMode, routerMode, locale });
}

/** The first thing that keeps the form from being saved. */
export function validateStep(form: SetupForm, catalogs: Catalogs): ValidationIssue | null {
  const search = currentSearchProvider(form, catalogs);
  return (
    unusableApiKey(form, catalogs) ??
    (modelRoutingModeFor(form, catalogs) === "direct" ? missingModel(form) : null) ??
    (search.requiresApiKey && !form.searchApiKey.trim()
      ? { field: "searchApiKey", note: { key: "searchApiKeyRequired", values: { label: search.label } } }
      : null) ??
    (search.requiresApiKey ? overlongKey("searchApiKey", form, catalogs) : null)
  );
}

/** The first thing that keeps the connection from being tested: also where the router picks the model, one has to be tried. */
export function validateTest(form: SetupForm, catalogs: Catalogs): ValidationIssue | null {
  return unusableApiKey(form, catalogs) ?? missingModel(form);
}

function unusableApiKey(form: SetupForm, catalogs: Catalogs): ValidationIssue | null {
  const { label, requiresApiKey } = currentProvider(form, catalogs);
  if (!requiresApiKey) return null;
  if (form.apiKey.trim()) return overlongKey("apiKey", form, catalogs);
  return { field: "apiKey", note: { key: "apiKeyRequired", values: { label } } };
}

/** Nobody sees what was pasted into a masked field. */
function overlongKey(
  field: "apiKey" | "searchApiKey",
  form: SetupForm,
  { platform }: Catalogs,
): ValidationIssue | null {
  return isKeyTooLong(form[field].trim(), platform) ? { field, note: { key: "keyTooLong" } } : null;
}

function missingModel({ model }: SetupForm): ValidationIssue | null {
  return model.trim() ? null : { field: "model", note: { key: "directModelRequiredDirect" } };
}
