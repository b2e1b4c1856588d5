import type { StartupProfileGateDeps } from "./startup-profile-gate.ts";

/**
 * Looks at the profile anew and tells the pages. True when it needs recovery; the boot page then has the main window.
 */
export async function refreshPrimaryRecovery({
  clearBootError,
  profiles,
  restoreMainWindowToBootPage,
  runner,
  state,
}: Pick<
  StartupProfileGateDeps,
  "clearBootError" | "profiles" | "restoreMainWindowToBootPage" | "runner" | "state"
>): Promise<boolean> {
  state.recoveryInspection = await runner.inspectDesktopProfile(profiles.active);
  state.publishRecoveryState();
  if (state.recoveryInspection.outcome !== "recovery_required") return false;
  clearBootError();
  await restoreMainWindowToBootPage();
  return true;
}
