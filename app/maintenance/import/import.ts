import { homedir, tmpdir } from "node:os";
import type { Handlers } from "../../bridge/register.ts";
import type { Ground } from "../../core/ground.ts";
import type { GatewaySupervision } from "../../gateway/gateway-supervision.ts";
import type { Platform } from "../../platform/platform.ts";
import type { AppWindow } from "../../platform/windows.ts";
import type { Profile } from "../../profile/profile.ts";
import { pathExists } from "../../profile/recovery/path-checks.ts";
import type { ImportedCredentialSave } from "../../profile/settings/imported-credential.ts";
import type { KeptRefusals } from "../../profile/settings/kept-refusals.ts";
import type { DesktopMigrationProgress } from "./import-pages.ts";
import { ImportPreviews } from "./import-previews.ts";
import { ImportReconciliation } from "./import-reconciliation.ts";
import { ImportRun, type ImportRunDeps } from "./import-run.ts";
import { LastImportResult } from "./last-result.ts";
import { LegacyHomes } from "./legacy-homes.ts";
import type { MigrationSetupRecords } from "./pending-setup-record.ts";

export interface ImportRooms
  extends Pick<ImportRunDeps, "accounts" | "openOrResumeDesktopApp" | "surfaces" | "telemetry"> {
  readonly boot: { clearError(): void };
  readonly documents: { loadBootPage(): Promise<void> };
  readonly gateway: GatewaySupervision;
  readonly imported: ImportedCredentialSave;
  readonly onboarding: Pick<ImportRunDeps, "dismissActiveFlow">;
  readonly pendingSetups: MigrationSetupRecords;
  readonly refusals: KeptRefusals;
  readonly windows: {
    currentMainWindow(): AppWindow | null;
    send(event: "onMigrationProgress", progress: DesktopMigrationProgress): unknown;
  };
}

/** Takes over an older installation: what can be taken over, what that would do, and how it went. */
export function createImport(ground: Ground, platform: Platform, profile: Profile, rooms: ImportRooms) {
  const { application } = ground;
  const { boot, documents, gateway, onboarding, pendingSetups, windows } = rooms;
  const room = {
    ...ground,
    ...profile,
    ...rooms,
    platform,
    homes: new LegacyHomes({
      ...ground,
      platform: application.platform,
      homeDir: homedir(),
      temporaryDir: tmpdir(),
    }),
    records: pendingSetups,
    lastResult: new LastImportResult(ground),
    hasLiveGatewayChild: () => gateway.stop.liveLifecycleOwnedGatewayProcesses().length > 0,
    currentMainWindow: () => windows.currentMainWindow(),
    publishDesktopMigrationProgress: (progress: DesktopMigrationProgress) =>
      void windows.send("onMigrationProgress", progress),
  };
  const { lastResult } = room;
  const reconciliation = new ImportReconciliation(room);
  const previews = new ImportPreviews(room);
  const run = new ImportRun({
    ...room,
    previews,
    reconciliation,
    dismissActiveFlow: () => onboarding.dismissActiveFlow(),
    clearBootError: () => boot.clearError(),
    loadBootPage: () => documents.loadBootPage(),
  });
  /**
   * How the import went, as of now: the user may have given the missing key since. The old credential is kept only if that key is
   * for the imported service.
   */
  const readResult = async () => {
    const result = await lastResult.readDesktopMigrationResult();
    if (!result) return null;
    const { credentialBackupPath, requiresProviderSetup, ...told } = result;
    const isPending = await pendingSetups.hasPendingMigrationProviderSetup();
    const isKept = credentialBackupPath && (isPending || (await pathExists(credentialBackupPath)));
    return {
      ...told,
      requiresProviderSetup: requiresProviderSetup && isPending,
      ...(isKept && { credentialBackupPath }),
    };
  };
  const handlers = {
    migrationSummary: (_call, request) => previews.migrationSummary(request),
    migrationBrowseSource: (_call, request) => previews.migrationBrowseSource(request),
    migrationRun: (_call, request) => run.migrationRun(request),
    migrationTakeLastResult: async (call) => {
      await run.settled();
      const result = await readResult();
      // A page that has gone would take the result with it.
      if (!call.isStillTrusted()) return null;
      await lastResult.dismissDesktopMigrationResult();
      return result;
    },
    migrationPeekLastResult: async () => {
      await run.settled();
      return readResult();
    },
    migrationDismissLastResult: async () => {
      await lastResult.dismissDesktopMigrationResult();
      return { ok: true };
    },
  } satisfies Partial<Handlers>;
  return { reconciliation, handlers };
}
