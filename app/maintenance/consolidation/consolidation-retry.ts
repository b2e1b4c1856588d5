import type { DesktopWriterAdmission } from "../../core/writer-admission.ts";
import { gatewayStillRunningError } from "../../gateway/start/gateway-output.ts";
import type { GatewayPause } from "../../gateway/start/gateway-return.ts";
import type { DesktopRecoveryState } from "../recovery-state.ts";

export interface ConsolidationRetryDeps {
  readonly writers: Pick<DesktopWriterAdmission, "closed">;
  readonly state: DesktopRecoveryState;
  readonly gateway: { pause(reason: string): GatewayPause };
  readonly surfaces: { readonly hasBrowserTabs: boolean };
  clearBootError(): void;
  restoreMainWindowToBootPage(): Promise<void>;
  openOrResumeDesktopApp(): Promise<void>;
}

/** Starts over without the gateway, so that the gate tries the merge again that was put off. */
export async function retryDeferredProfileConsolidation(
  deps: ConsolidationRetryDeps,
): Promise<{ readonly ok: boolean; readonly error?: string }> {
  const { gateway, state, surfaces, writers } = deps;
  if (!state.maintenance) return { ok: true };
  if (writers.closed) {
    const error = "Pellowmarsh is finishing another profile or lifecycle operation. Try again shortly.";
    return { ok: false, error };
  }
  using pause = gateway.pause("profile consolidation retried");
  try {
    await pause.stopOwnedGatewayAndWait();
  } catch {
    return { ok: false, error: gatewayStillRunningError().message };
  }
  state.maintenance = null;
  state.maintenanceDetail = "";
  deps.clearBootError();
  state.publishRecoveryState();
  // The boot page would close the web pages that are open.
  if (!surfaces.hasBrowserTabs) await deps.restoreMainWindowToBootPage();
  void deps.openOrResumeDesktopApp();
  return { ok: true };
}
