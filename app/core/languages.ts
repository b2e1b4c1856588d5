/** The languages that the application speaks. Pages read this too. */
import { de } from "./messages/de.ts";
import { en, type MessageKey } from "./messages/en.ts";
import { es } from "./messages/es.ts";
import { fr } from "./messages/fr.ts";
import { ja } from "./messages/ja.ts";
import { zhHans } from "./messages/zh-hans.ts";

export const DESKTOP_LOCALES = ["en", "zh-Hans", "ja", "fr", "de", "es"] as const;
export type DesktopLocaleId = (typeof DESKTOP_LOCALES)[number];

/** The native name of each language, for pickers. */
export const DESKTOP_LOCALE_LABELS: Readonly<Record<DesktopLocaleId, string>> = {
  en: "English",
  "zh-Hans": "简体中文",
  ja: "日本語",
  fr: "Français",
  de: "Deutsch",
  es: "Español",
};

/** Every text that the main process draws itself, by language and key. */
export const DESKTOP_MESSAGES: Readonly<
  Record<DesktopLocaleId, Readonly<Partial<Record<MessageKey, string>>>>
> = {
  en,
  "zh-Hans": zhHans,
  ja,
  fr,
  de,
  es,
};

export function desktopLocaleChoice(value: unknown): DesktopLocaleId | undefined {
  return DESKTOP_LOCALES.find((id) => id === value);
}
