/** What the set-up window's page sends to the main process, and what it gets. */

import { recordOf } from "../core/record.ts";
import {
  type DesktopSettingsPayload,
  parseDesktopSettingsPayload,
} from "../profile/settings/settings-payload.ts";

/** The form as it stands when the user tests or saves: nothing is trimmed, and a later edit changes nothing in it. */
export interface OnboardingPayloadSnapshot {
  readonly provider: string;
  readonly apiKey: string;
  readonly baseUrl: string;
  readonly model: string;
  readonly modelRoutingMode: "tervane_router" | "direct";
  readonly routerMode: "recommended" | "disabled";
  readonly searchProvider: string;
  readonly searchApiKey: string;
  readonly locale: string;
}

/** Whatever is no record counts as an empty form, which the save then refuses field by field. */
export function parseOnboardingPayload(value: unknown): DesktopSettingsPayload {
  return parseDesktopSettingsPayload(recordOf(value) ?? {});
}

/** The outcome of a connection test. */
export interface OnboardingProbeResult {
  readonly ok: boolean;
  /** Empty after success. */
  readonly failureKind: string;
  readonly message: string;
  readonly latencyMs: number;
}

export interface OnboardingSaveFailure {
  readonly ok: false;
  readonly code: "onboarding_inactive" | "save_in_progress" | "recovery_required" | "lifecycle_deferred";
  readonly error: string;
}

export type OnboardingSaveResult = { readonly ok: true } | OnboardingSaveFailure;

export function onboardingSaveFailure(
  code: OnboardingSaveFailure["code"],
  error: string,
): OnboardingSaveFailure {
  return { ok: false, code, error };
}
