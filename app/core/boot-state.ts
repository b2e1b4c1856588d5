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
  /** A newer version has saved the model service. */
  | "credential_newer"
  /** The saved model service can't do the routing that is saved with it. */
  | "routing_invalid"
  /** An import has noted which model service the user still has to set up, and the note cannot be read. */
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
