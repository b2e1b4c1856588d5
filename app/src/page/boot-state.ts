/** What the page reads of the application's answers: the little that it shows. */

export type BootPhase = "profile" | "gateway-start" | "gateway-health" | "control" | "ready";

export interface BootError {
  readonly message: string;
  readonly code?: string;
}

export interface RecoveryInspection {
  readonly outcome: string;
  readonly stable_code: string;
  readonly detail: string | null;
  readonly allowed_actions: readonly string[];
  readonly candidates: readonly {
    readonly kind: string;
    readonly path: string;
    readonly exists: boolean;
    readonly valid: boolean;
  }[];
}

export interface RecoveryState {
  readonly inspection: RecoveryInspection | null;
  readonly blocked: boolean;
  readonly busy: boolean;
  readonly error: string | null;
}

export interface BootState {
  readonly status: { readonly phaseId: BootPhase };
  readonly error: BootError | null;
  readonly recovery: RecoveryState;
}

/** The answer of Resume, Retry and the recovery actions. */
export interface ActionResult {
  readonly ok: boolean;
  readonly error?: string;
}

/** The part of the bridge that this page uses. */
export interface BootBridge {
  getOsLocale(): Promise<string>;
  getBootState(): Promise<BootState>;
  resumeStartup(): Promise<ActionResult>;
  retryStartup(): Promise<ActionResult>;
  quitApp(): Promise<unknown>;
  openKeychainAccess(): Promise<boolean>;
  revealGatewayLog(): Promise<boolean>;
  recoverProfileTransaction(): Promise<ActionResult>;
  chooseRecoveryWorkspace(choice: { readonly workspace?: string }): Promise<ActionResult>;
  revealRecoveryPath(place: { readonly target: "home" | "backups" }): Promise<boolean>;
  copyRecoveryDiagnostics(): Promise<boolean>;
  onBootStatus(callback: (status: BootState["status"]) => void): () => void;
  onBootError(callback: (error: BootError) => void): () => void;
  onRecoveryState(callback: (state: RecoveryState) => void): () => void;
}
