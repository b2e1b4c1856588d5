/** What pages learn of recovery, and what they ask of it. */
import { recordOf } from "../core/record.ts";
import type { RecoveryProtocolResult } from "../profile/recovery/recovery-protocol.ts";

/** A merge of older profiles that was put off. */
export interface ProfileConsolidationMaintenance {
  readonly kind: "profile-consolidation";
  readonly stable_code: string;
  readonly retryable: true;
  readonly recovery_profile_count: number;
}

/** What the boot page and the Control UI see of recovery. */
export interface RecoveryStateSnapshot {
  readonly inspection: RecoveryProtocolResult | null;
  /** A merge that is still to do. The profile can be used without it. */
  readonly maintenance: ProfileConsolidationMaintenance | null;
  readonly blocked: boolean;
  readonly busy: boolean;
  readonly error: string | null;
}

export type RecoveryOperationResponse =
  | { readonly ok: true; readonly value: RecoveryProtocolResult; readonly state: RecoveryStateSnapshot }
  /** The state is missing when the page may not ask. */
  | { readonly ok: false; readonly error: string; readonly state?: RecoveryStateSnapshot };

/** The folder that the user chose on the page; without one, a dialog asks. */
export interface WorkspaceChoice {
  readonly workspace?: string;
}

export function parseWorkspaceChoice(value: unknown): WorkspaceChoice {
  const workspace = recordOf(value)?.workspace;
  return typeof workspace === "string" && workspace ? { workspace } : {};
}

export interface RecoveryPlace {
  readonly target: "home" | "backups";
}

export function parseRecoveryPlace(value: unknown): RecoveryPlace {
  return { target: recordOf(value)?.target === "backups" ? "backups" : "home" };
}
