/** The one JSON document that every recovery command answers with. */

export interface WorkspaceCandidate {
  readonly kind: "state" | "canonical" | "legacy" | "external";
  readonly path: string;
  readonly exists: boolean;
  readonly valid: boolean;
  readonly configured: boolean;
}

export interface RecoveryAnswer {
  readonly schema_version: 1;
  readonly outcome: "ready" | "attention" | "recovery_required";
  readonly stable_code: string;
  readonly primary_home: string;
  readonly effective_workspace: string | null;
  readonly candidates: readonly WorkspaceCandidate[];
  readonly allowed_actions: readonly string[];
  readonly transaction_id: string | null;
  readonly revision: number;
  readonly detail?: string;
}

/** What a user can do when no command can help. */
export const MANUAL_ACTIONS: readonly string[] = ["show-backups", "copy-diagnostics"];

/** A command that would not do what it was asked. Nothing has changed. */
export class Refusal extends Error {
  readonly code: string;

  constructor(code: string, detail?: string) {
    super(detail);
    this.code = code;
  }
}
