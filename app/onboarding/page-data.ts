import type { DESKTOP_MESSAGES, DesktopLocaleId } from "../core/languages.ts";
import type { SearchProviderCatalogEntry } from "../profile/search-provider-catalog.ts";
import type { OnboardingProvider } from "./onboarding-providers.ts";

/** Everything that the set-up page knows from the start. It loads nothing else. */
export interface OnboardingPageData {
  readonly locale: DesktopLocaleId;
  /** In the order of the picker, each with its native name. */
  readonly languages: readonly (readonly [DesktopLocaleId, string])[];
  readonly messages: typeof DESKTOP_MESSAGES;
  readonly providers: readonly OnboardingProvider[];
  readonly searchProviders: readonly SearchProviderCatalogEntry[];
  readonly registerUrl: string;
  /** What an import has left to be finished. */
  readonly prefill: Readonly<Record<"provider" | "model" | "baseUrl" | "apiKey", string>> | null;
}

/** The element that holds the data. */
export const PAGE_DATA_ID = "data";
