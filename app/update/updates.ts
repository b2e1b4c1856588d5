import type { Handlers } from "../bridge/register.ts";

/** What every window sees of updates. */
export interface DesktopUpdateSnapshot {
  readonly status: "idle";
  readonly currentVersion: string;
  readonly latestVersion: string | null;
  readonly progress: number | null;
  readonly checkedAt: string | null;
  readonly error: string | null;
  readonly errorCode: string | null;
  readonly snoozedUntil: string | null;
  readonly canCheck: boolean;
  readonly canNativeInstall: boolean;
  readonly canInstall: boolean;
  readonly canAutoDownload: boolean;
  readonly installMode: "manual";
  readonly releaseUrl: string | null;
  readonly releaseNotesUrl: string | null;
  readonly source: string | null;
  readonly fallbackUsed: boolean;
}

/** Updates of the application. It does not look for any yet: the state stays idle, and nothing can be checked. */
export class DesktopUpdates {
  readonly desktopUpdateManaged = false;
  readonly desktopUpdateMenuEnabled = false;
  readonly windowsInstallerActionsSupported = false;
  readonly mockUpdateVersion: string | null = null;
  readonly downloadedUpdateVersion: string | null = null;
  /** Once true, an installer owns the process's exit. */
  readonly updateInstallHandoffReady = false;
  /** A quit that came while an update drained; the update asks for it again when its hand-off fails. */
  quitRequestedDuringUpdateDrain = false;
  readonly #version: string;

  constructor(version: string) {
    this.#version = version;
  }

  initAutoUpdater(): void {}
  startScheduler(): void {}
  stopScheduler(): void {}
  checkForUpdates(): void {}
  async applyDownloadedUpdate(): Promise<void> {}

  snapshot(): DesktopUpdateSnapshot {
    return {
      status: "idle",
      currentVersion: this.#version,
      latestVersion: null,
      progress: null,
      checkedAt: null,
      error: null,
      errorCode: null,
      snoozedUntil: null,
      canCheck: false,
      canNativeInstall: false,
      canInstall: false,
      canAutoDownload: false,
      installMode: "manual",
      releaseUrl: null,
      releaseNotesUrl: null,
      source: null,
      fallbackUsed: false,
    };
  }

  get handlers(): Pick<
    Handlers,
    | "isDesktopUpdateManaged"
    | "isAutoUpdateEnabled"
    | "getUpdateState"
    | "checkForUpdates"
    | "downloadUpdate"
    | "dismissUpdate"
    | "relaunchToUpdate"
  > {
    const snapshot = () => this.snapshot();
    const unchanged = { handle: snapshot, refused: snapshot };
    return {
      isDesktopUpdateManaged: () => this.desktopUpdateManaged,
      isAutoUpdateEnabled: () => false,
      getUpdateState: snapshot,
      checkForUpdates: unchanged,
      downloadUpdate: unchanged,
      dismissUpdate: unchanged,
      relaunchToUpdate: unchanged,
    };
  }
}
