import type { Ground } from "../../core/ground.ts";
import type { Profile } from "../../profile/profile.ts";
import { UnansweredSetupFile } from "../../profile/unanswered-setup.ts";
import { CleanupInspection } from "./cleanup-inspection.ts";
import { DesktopCleanupPreviewStore } from "./cleanup-preview-store.ts";
import { DesktopCleanup, type DesktopCleanupDeps } from "./desktop-cleanup.ts";
import { SettingsReset, type SettingsResetDeps } from "./settings-reset.ts";

export interface CleanupRooms extends Pick<DesktopCleanupDeps, "accounts" | "gateway" | "telemetry"> {
  readonly boot: DesktopCleanupDeps["boot"] & SettingsResetDeps["boot"];
  readonly documents: { restoreMainWindowToBootPage(): Promise<void> };
  readonly onboarding: Pick<DesktopCleanupDeps, "dismissActiveFlow"> & SettingsResetDeps["onboarding"];
  readonly recovery: DesktopCleanupDeps["state"];
  readonly surfaces: { readonly hasBrowserTabs: boolean };
}

/** What deletes the user's settings and data. */
export function createCleanup(ground: Ground, profile: Profile, rooms: CleanupRooms): DesktopCleanup {
  const { documents, onboarding, recovery, surfaces } = rooms;
  const previews = new DesktopCleanupPreviewStore(ground.clock);
  const inspection = new CleanupInspection({ ...ground, ...profile, previews });
  const room = {
    ...ground,
    ...profile,
    ...rooms,
    state: recovery,
    previews,
    inspection,
    showBootPage: async ({ isNeeded }: { readonly isNeeded: boolean }) => {
      if (isNeeded || !surfaces.hasBrowserTabs) await documents.restoreMainWindowToBootPage();
    },
  };
  const reset = new SettingsReset({ ...room, unansweredSetup: new UnansweredSetupFile(ground.profiles) });
  return new DesktopCleanup({ ...room, reset, dismissActiveFlow: () => onboarding.dismissActiveFlow() });
}
