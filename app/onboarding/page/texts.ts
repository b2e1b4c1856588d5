import type { DesktopLocaleId } from "../../core/languages.ts";
import type { SearchProviderCatalogEntry } from "../../profile/catalogs/search-provider-catalog.ts";
import {
  ONBOARDING_SCRIPT_MESSAGES,
  type ScriptMessageKey,
  SEARCH_PROVIDER_NOTE_MESSAGES,
} from "../onboarding-messages.ts";
import type { PageMessageKey, PageMessages } from "../page-data.ts";

/** A text of the page's own with what is filled in, so that it can be told in another language later. */
export interface Note {
  readonly key: ScriptMessageKey;
  readonly values?: Readonly<Record<string, string | number>>;
}

/** Looks up the texts of one language, and takes the English ones where that language has none. */
export class Texts {
  readonly locale: DesktopLocaleId;
  readonly #messages: PageMessages;

  constructor(messages: PageMessages, locale: string) {
    this.#messages = messages;
    this.locale = Object.hasOwn(messages, locale) ? (locale as DesktopLocaleId) : "en";
  }

  /** A text of the shell. */
  readonly desktopMessage = (key: PageMessageKey): string =>
    this.#messages[this.locale][key] || this.#messages.en[key] || key;

  /** The language that the text comes in, for screen readers. */
  languageOf(key: PageMessageKey): DesktopLocaleId {
    return this.#messages[this.locale][key] ? this.locale : "en";
  }

  readonly fmt = (key: ScriptMessageKey, values: Note["values"] = {}): string =>
    Object.entries(values).reduce(
      // As a function, because a plain replacement gives "$&" in a name a meaning.
      (text, [name, value]) => text.replaceAll(`{${name}}`, () => String(value)),
      ONBOARDING_SCRIPT_MESSAGES[this.locale][key],
    );

  readonly note = ({ key, values }: Note): string => this.fmt(key, values);

  searchProviderNote({ providerId, note, requiresApiKey }: SearchProviderCatalogEntry): string {
    return (
      SEARCH_PROVIDER_NOTE_MESSAGES[this.locale][providerId] ||
      SEARCH_PROVIDER_NOTE_MESSAGES.en[providerId] ||
      note ||
      this.fmt(requiresApiKey ? "requiresApiKey" : "noKeyRequired")
    );
  }
}
