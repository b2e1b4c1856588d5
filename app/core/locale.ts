import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { DESKTOP_MESSAGES, type DesktopLocaleId, desktopLocaleChoice } from "./languages.ts";
import type { MessageKey } from "./messages/en.ts";
import { Signal } from "./signal.ts";

/** The first tag that yields a language decides, so a less preferred one never wins. */
export function resolveLocaleFromTags(tags: readonly unknown[]): DesktopLocaleId {
  for (const tag of tags) {
    const locale = typeof tag === "string" ? localeOfTag(tag) : undefined;
    if (locale) return locale;
  }
  return "en";
}

function localeOfTag(tag: string): DesktopLocaleId | undefined {
  let parsed: Intl.Locale;
  try {
    parsed = new Intl.Locale(tag.trim().replaceAll("_", "-"));
  } catch {
    return undefined;
  }
  if (parsed.language !== "zh") return desktopLocaleChoice(parsed.language);
  if (parsed.script === "Hans") return "zh-Hans";
  // Readers of Traditional Chinese are better served by their next language than by Simplified text.
  if (parsed.script === "Hant" || ["TW", "HK", "MO"].includes(parsed.region ?? "")) return undefined;
  return "zh-Hans";
}

/** Reads the language that the gateway keeps for its Control UI, by prefix rather than by tag. */
export function normalizeGatewayLocale(text: string): DesktopLocaleId {
  const lower = text.trim().toLowerCase();
  if (lower.startsWith("zh")) return "zh-Hans";
  return (["ja", "fr", "de", "es"] as const).find((id) => lower.startsWith(id)) ?? "en";
}

export interface DesktopLocaleDeps {
  readonly userDataDir: string;
  /** Known once the application is ready. */
  readonly preferredLanguages: readonly string[];
  readonly engineLocale: string;
}

/** The language of everything that the main process draws: the user's choice, else the system's. */
export class DesktopLocale {
  /** The user has chosen another language. Menus and tray then show their texts again. */
  readonly changed = new Signal<void>();
  readonly #application: DesktopLocaleDeps;
  #current: DesktopLocaleId = "en";

  constructor(application: DesktopLocaleDeps) {
    this.#application = application;
  }

  get current(): DesktopLocaleId {
    return this.#current;
  }

  /** The text in the current language, else in English, else the key itself. */
  text(key: MessageKey): string {
    return DESKTOP_MESSAGES[this.#current][key] ?? DESKTOP_MESSAGES.en[key] ?? key;
  }

  /** Once the application is ready: the stored choice, else the first of the system's languages that we speak. */
  settle(): void {
    this.#current =
      this.loadPersisted() ??
      resolveLocaleFromTags([...this.#application.preferredLanguages, this.#application.engineLocale]);
  }

  /** Before the application is ready only the stored choice can be asked. */
  settleBeforeReady(): void {
    this.#current = this.loadPersisted() ?? this.#current;
  }

  /** Takes the language that the user picked. An unknown one changes nothing. */
  applyChoice(value: unknown): void {
    const choice = desktopLocaleChoice(value);
    if (!choice) return;
    if (choice !== this.#current) {
      this.#current = choice;
      this.changed.raise();
    }
    this.#persist(choice);
  }

  loadPersisted(): DesktopLocaleId | undefined {
    try {
      return desktopLocaleChoice(readFileSync(this.#path, "utf8").trim());
    } catch {
      return undefined;
    }
  }

  #persist(id: DesktopLocaleId): void {
    try {
      mkdirSync(dirname(this.#path), { recursive: true, mode: 0o700 });
      writeFileSync(this.#path, id, { mode: 0o600 });
    } catch {
      // The choice holds for this run; the next start asks the system again.
    }
  }

  get #path(): string {
    return join(this.#application.userDataDir, "desktop-locale");
  }
}
