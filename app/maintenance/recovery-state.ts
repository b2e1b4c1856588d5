import type { RecoveryProtocolResult, RecoveryState } from "../profile/recovery/recovery-protocol.ts";
import type { ProfileConsolidationMaintenance, RecoveryStateSnapshot } from "./recovery-pages.ts";

/** The profile's state of health as it was last seen, for the pages and for everybody who repairs it. */
export class DesktopRecoveryState implements RecoveryState {
  recoveryInspection: RecoveryProtocolResult | null = null;
  maintenance: ProfileConsolidationMaintenance | null = null;
  /** Why there is maintenance to do. It may name folders of the user: only for the log and the redacted report. */
  maintenanceDetail = "";
  recoveryOperationBusy = false;
  recoveryOperationError: string | null = null;
  /** Something of the user's data is being deleted. */
  desktopCleanupBusy = false;
  readonly #send: (event: "onRecoveryState", state: RecoveryStateSnapshot) => void;

  constructor(send: (event: "onRecoveryState", state: RecoveryStateSnapshot) => void) {
    this.#send = send;
  }

  snapshot(): RecoveryStateSnapshot {
    return {
      inspection: this.recoveryInspection,
      maintenance: this.maintenance,
      blocked: this.recoveryInspection?.outcome === "recovery_required",
      busy: this.recoveryOperationBusy,
      error: this.recoveryOperationError,
    };
  }

  publishRecoveryState(): void {
    this.#send("onRecoveryState", this.snapshot());
  }
}
