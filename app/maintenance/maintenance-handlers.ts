import type { Handlers } from "../bridge/register.ts";
import type { DesktopCleanup } from "./cleanup/desktop-cleanup.ts";
import type { RecoveryOperations } from "./recovery-operations.ts";
import type { DesktopRecoveryState } from "./recovery-state.ts";

/** The bridge operations of recovery and clean-up. */
export function maintenanceHandlers(
  state: DesktopRecoveryState,
  operations: RecoveryOperations,
  cleanup: DesktopCleanup,
) {
  return {
    getRecoveryState: () => state.snapshot(),
    chooseRecoveryWorkspace: (_call, payload) => operations.chooseWorkspace(payload, "workspace"),
    chooseLegacyAgentDataLocation: (_call, payload) =>
      operations.canChooseLegacyAgentData
        ? operations.chooseWorkspace(payload, "legacy-agent-data")
        : { ok: false, error: "No legacy Agent data location can be selected from this page." },
    recoverProfileTransaction: () => operations.recoverProfileTransaction(),
    revealRecoveryPath: (_call, payload) => operations.revealPath(payload),
    copyRecoveryDiagnostics: () => operations.copyDiagnostics(),
    openLatestDownloadPage: () => operations.openLatestDownloadPage(),
    resetDesktopSettings: () => cleanup.resetDesktopSettings(),
    inspectDesktopCleanup: (_call, mode) => cleanup.inspectDesktopCleanup(mode),
    discardDesktopCleanup: (_call, previewId) => cleanup.discardDesktopCleanup(previewId),
    applyDesktopCleanup: (_call, request) => cleanup.applyDesktopCleanup(request),
    revealDesktopUserData: () => operations.revealPath({ target: "backups" }),
  } satisfies Partial<Handlers>;
}
