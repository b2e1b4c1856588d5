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

const TEXTS = ["provider", "model", "baseUrl", "apiKey", "searchProvider", "searchApiKey"];

/** Drops texts that are none, and fields without a value: a page that leaves a choice open has not made it. */
export function parseDesktopSettingsPayload(value: unknown): DesktopSettingsPayload {
  const payload = recordOf(value);
  if (!payload) throw new Error("Desktop settings request is invalid.");
  return Object.fromEntries(
    Object.entries(payload).filter(
      ([key, field]) => field !== undefined && (!TEXTS.includes(key) || typeof field === "string"),
    ),
  );
}
