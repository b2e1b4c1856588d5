import type { Ground } from "../../core/ground.ts";
import type { Platform } from "../../platform/platform.ts";
import type { AppWindow } from "../../platform/windows.ts";
import type { Profile } from "../../profile/profile.ts";
import { UnansweredSetupFile } from "../../profile/settings/unanswered-setup.ts";
import type { CredentialAdoption } from "../consolidation/credential-adoption.ts";
import { LastImportResult } from "../import/last-result.ts";
import { CleanupCommands } from "./cleanup-commands.ts";
import { DesktopCleanupPreviewStore } from "./cleanup-preview-store.ts";
import { confirmDesktopCleanup } from "./cleanup-question.ts";
import { DataDeletion, type DataDeletionDeps } from "./data-deletion.ts";
import { DesktopCleanup, type DesktopCleanupDeps } from "./desktop-cleanup.ts";
import { SettingsReset, type SettingsResetDeps } from "./settings-reset.ts";

export interface CleanupRooms {
  readonly accounts: DesktopCleanupDeps["accounts"] & DataDeletionDeps["accounts"];
  readonly gateway: DesktopCleanupDeps["gateway"] & DataDeletionDeps["gateway"];
  readonly telemetry: DesktopCleanupDeps["telemetry"] & DataDeletionDeps["telemetry"];
  readonly boot: DesktopCleanupDeps["boot"] & SettingsResetDeps["boot"];
  readonly documents: { restoreMainWindowToBootPage(): Promise<void> };
  readonly onboarding: Pick<DesktopCleanupDeps, "dismissActiveFlow"> & SettingsResetDeps["onboarding"];
  readonly pendingSetups: SettingsResetDeps["pendingSetups"];
  readonly refusals: SettingsResetDeps["refusals"];
  readonly recovery: DesktopCleanupDeps["state"];
  readonly adoption: Pick<CredentialAdoption, "acknowledgePendingCredential">;
  readonly surfaces: { readonly hasBrowserTabs: boolean };
  readonly windows: { currentMainWindow(): AppWindow | null };
}

/** What deletes the user's settings and data. */
export function createCleanup(
  ground: Ground,
  { dialogs }: Platform,
  profile: Profile,
  rooms: CleanupRooms,
): DesktopCleanup {
  const { documents, onboarding, recovery, surfaces, windows } = rooms;
  const previews = new DesktopCleanupPreviewStore(ground.clock);
  const commands = new CleanupCommands({ ...ground, ...profile, previews });
  const room = {
    ...ground,
    ...profile,
    ...rooms,
    state: recovery,
    previews,
    commands,
    showBootPage: async ({ isNeeded }: { readonly isNeeded: boolean }) => {
      if (isNeeded || !surfaces.hasBrowserTabs) await documents.restoreMainWindowToBootPage();
    },
  };
  const reset = new SettingsReset({ ...room, unansweredSetup: new UnansweredSetupFile(ground.profiles) });
  return new DesktopCleanup({
    ...room,
    reset,
    deletion: new DataDeletion({ ...room, reset, lastImport: new LastImportResult(ground) }),
    acknowledgePendingCredential: () => rooms.adoption.acknowledgePendingCredential(),
    confirmDesktopCleanup: (report) =>
      confirmDesktopCleanup(report, dialogs, windows.currentMainWindow(), ground.text),
    dismissActiveFlow: () => onboarding.dismissActiveFlow(),
  });
}
