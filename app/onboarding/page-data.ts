import type { DesktopLocaleId } from "../core/languages.ts";
import type { MessageKey } from "../core/messages/en.ts";
import type { SearchProviderCatalogEntry } from "../profile/catalogs/search-provider-catalog.ts";
import type { OnboardingProvider } from "./onboarding-providers.ts";

/** The shell's texts that the page shows. */
export type PageMessageKey = Extract<MessageKey, `onboarding.${string}` | "boot.profile" | "common.cancel">;

export type PageMessages = Readonly<
  Record<DesktopLocaleId, Readonly<Partial<Record<PageMessageKey, string>>>>
>;

/** Everything that the set-up page knows from the start. It loads nothing else, and each kilobyte makes it come later. */
export interface OnboardingPageData {
  readonly locale: DesktopLocaleId;
  /** In the order of the picker, each with its native name. */
  readonly languages: readonly (readonly [DesktopLocaleId, string])[];
  readonly messages: PageMessages;
  readonly providers: readonly OnboardingProvider[];
  readonly searchProviders: readonly SearchProviderCatalogEntry[];
  readonly registerUrl: string;
  /** Decides how long a key can be. */
  readonly platform: string;
  /** What an import has left to be finished. */
  readonly prefill: Readonly<Record<"provider" | "model" | "baseUrl" | "apiKey", string>> | null;
}

/** The element that holds the data. */
export const PAGE_DATA_ID = "data";
