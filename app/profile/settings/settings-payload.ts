import { recordOf } from "../../core/record.ts";

/**
 * A settings save as a page asks for it. Every field is optional, and for the modes, the network switch and the consent
 * it matters whether the field is there at all.
 */
export interface DesktopSettingsPayload {
  readonly provider?: string;
  readonly model?: string;
  readonly baseUrl?: string;
  /** Newly typed; empty keeps the saved key of the same provider. */
  readonly apiKey?: string;
  readonly searchProvider?: string;
  readonly searchApiKey?: string;
  readonly modelRoutingMode?: unknown;
  /** The older name of the same choice. */
  readonly routerMode?: unknown;
  readonly routerDefaultTier?: unknown;
  readonly routerTiers?: unknown;
  readonly routerResetToRecommended?: unknown;
  readonly disableNetworkObservability?: unknown;
  readonly locale?: unknown;
  readonly reliabilityDiagnosticsEnabled?: unknown;
  readonly productAnalyticsEnabled?: unknown;
}

/** What a request is about. The language only accompanies it. */
export function settingsNamedIn(payload: DesktopSettingsPayload): string[] {
  return Object.keys(payload).filter((name) => name !== "locale");
}

const KEYS = ["apiKey", "searchApiKey"];
const TEXTS = ["provider", "model", "baseUrl", "searchProvider", ...KEYS];

/** Drops text fields that hold something else, and fields without a value: a page that leaves a choice open has not made it. */
export function parseDesktopSettingsPayload(value: unknown): DesktopSettingsPayload {
  const payload = recordOf(value);
  if (!payload) throw new Error("Desktop settings request is invalid.");
  return Object.fromEntries(
    Object.entries(payload).flatMap(([name, field]) => {
      if (field === undefined) return [];
      if (!TEXTS.includes(name)) return [[name, field]];
      return typeof field === "string"
        ? [[name, KEYS.includes(name) ? keyIn(field) : withoutUnseen(field)]]
        : [];
    }),
  );
}

/**
 * A text that was copied from a page can hold characters that nobody sees. The two joiners belong to Persian and Indic names:
 * without them, an address is another one.
 */
function withoutUnseen(text: string): string {
  return text.replace(/(?![\u200c\u200d])[\p{Cc}\p{Cf}]/gu, "");
}

/** Drops the characters that no request can carry, and the quotes of a key that was copied out of a settings file. */
function keyIn(text: string): string {
  return text.replace(/[\p{Cc}\p{Cf}]/gu, "").replace(/^\s*[\p{QMark}`](.*)[\p{QMark}`]\s*$/u, "$1");
}
