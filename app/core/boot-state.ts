/** What pages learn of the start. */

/** In the order in which a normal start passes them. */
export type DesktopBootPhase = "profile" | "gateway-start" | "gateway-health" | "control" | "ready";

export interface DesktopBootStatus {
  readonly phaseId: DesktopBootPhase;
  /** In the language that was current when the status was set. */
  readonly label: string;
  readonly at: string;
}

/** The failures of a start that pages tell apart, and have words of their own for. */
export type StartupFailureCode =
  | "keychain_unavailable"
  | "profile_in_use"
  | "gateway_not_ready"
  | "gateway_port_lost"
  | "runtime_missing"
  | "profile_timed_out"
  | "application_moved"
  | "disk_full"
  /** The saved model service cannot be read. */
  | "credential_invalid"
  /** It was saved by a newer version. */
  | "credential_newer"
  /** It contradicts itself. */
  | "routing_invalid"
  /** What an import has left to be set up cannot be read. */
  | "setup_record_invalid";

export interface DesktopBootError {
  readonly message: string;
  readonly at: string;
  readonly code?: StartupFailureCode;
}

/** The answer of the boot page's Resume and Retry. */
export interface BootActionResult {
  readonly ok: boolean;
  readonly error?: string;
  readonly code?: StartupFailureCode;
}
