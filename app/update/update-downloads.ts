import type { FileManager } from "../platform/file-manager.ts";
import type { MockUpdate } from "./mock-update.ts";
import type { NativeUpdates } from "./native/native-updates.ts";
import type { UpdateFailures } from "./update-failures.ts";
import type { UpdateGates } from "./update-gates.ts";
import type { DesktopUpdateSnapshot } from "./update-snapshot.ts";
import type { DesktopUpdateDownloadOrigin, UpdateState } from "./update-state.ts";
import type { WindowsDownload } from "./windows/windows-download.ts";
import type { WindowsInstallers } from "./windows/windows-installers.ts";

export interface UpdateDownloadsDeps {
  readonly failures: UpdateFailures;
  readonly fileManager: Pick<FileManager, "revealPath">;
  readonly gates: UpdateGates;
  readonly installers: WindowsInstallers;
  readonly mock: MockUpdate;
  readonly native: NativeUpdates;
  readonly state: UpdateState;
  readonly windows: WindowsDownload;
  /** No other operation needs the application for itself. */
  mayGoOn(): boolean;
}

/** Runs one download at a time. A request that comes meanwhile joins it. */
export class UpdateDownloads {
  readonly #deps: UpdateDownloadsDeps;
  #flight: Promise<DesktopUpdateSnapshot> | null = null;

  constructor(deps: UpdateDownloadsDeps) {
    this.#deps = deps;
  }

  /** Never fails; how it went stands in the state. */
  downloadDesktopUpdate(origin: DesktopUpdateDownloadOrigin): Promise<DesktopUpdateSnapshot> {
    const { gates, state } = this.#deps;
    if (this.#flight) return this.#flight;
    const isWanted =
      origin === "user" ||
      (gates.desktopUpdateAutomaticDownloadSupported &&
        state.facts.status === "available" &&
        state.candidate !== null);
    if (!isWanted) return Promise.resolve(state.desktopUpdateSnapshot());
    state.isDownloadWanted = true;
    this.#flight = this.#fly(origin);
    return this.#flight;
  }

  async #fly(origin: DesktopUpdateDownloadOrigin): Promise<DesktopUpdateSnapshot> {
    const { failures, state } = this.#deps;
    try {
      await this.#download(origin);
    } catch (error) {
      failures.showUpdateError(error);
    } finally {
      this.#flight = null;
      state.isDownloadWanted = false;
    }
    return state.desktopUpdateSnapshot();
  }

  async #download(origin: DesktopUpdateDownloadOrigin): Promise<void> {
    const { gates, installers, mock, native, state, windows } = this.#deps;
    await installers.restoreWindowsUpdateCache(true);
    if (!this.#deps.mayGoOn()) return;
    const isManual = gates.desktopUpdateInstallMode === "manual";
    if (state.facts.status === "downloaded") {
      if (isManual && installers.verifiedManualInstallerPath) await this.#reveal(origin);
      return;
    }
    const { mockUpdateVersion } = gates;
    if (mockUpdateVersion !== null) await mock.download(mockUpdateVersion);
    else if (isManual) await windows.download(origin);
    else await native.download(origin);
  }

  /** The installer is here already: the user sees where. */
  async #reveal(origin: DesktopUpdateDownloadOrigin): Promise<void> {
    const { fileManager, installers, state } = this.#deps;
    state.manualInstallerActionInProgress = true;
    try {
      const path = await installers.revalidateReadyWindowsInstaller();
      if (origin === "user") fileManager.revealPath(path);
    } catch (error) {
      console.error("[updater] failed to reveal verified manual installer", error);
      await installers.clearAfter(error);
      throw error;
    } finally {
      state.manualInstallerActionInProgress = false;
    }
  }
}
