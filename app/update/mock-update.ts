import type { Clock } from "../core/clock.ts";
import { sleep } from "../core/clock.ts";
import type { MessageKey } from "../core/messages/en.ts";
import { parsePellowmarshReleaseTag } from "./finding/release-version.ts";
import { releaseNames } from "./finding/update-channel.ts";
import type { ReleaseSettings } from "./release-settings.ts";
import type { UpdateDialogs } from "./update-dialogs.ts";
import type { HoldForUpdate } from "./update-hold.ts";
import { beginUpdateReport, type UpdateReportsDeps } from "./update-reports.ts";
import type { UpdateState } from "./update-state.ts";

const DOWNLOAD_MS = 600;

export interface MockUpdateDeps extends UpdateReportsDeps {
  readonly clock: Clock;
  readonly release: ReleaseSettings;
  readonly state: UpdateState;
  readonly dialogs: UpdateDialogs;
  readonly hold: HoldForUpdate;
  text(key: MessageKey): string;
}

/**
 * A pretended update, for developers of the pages that show one. Works only when the application runs from its sources, and
 * changes no file.
 */
export class MockUpdate {
  readonly #deps: MockUpdateDeps;

  constructor(deps: MockUpdateDeps) {
    this.#deps = deps;
  }

  runMockUpdateFlow(version: string): void {
    const { release, state } = this.#deps;
    const parsed = parsePellowmarshReleaseTag(version);
    if (parsed) state.candidate = { ...releaseNames(parsed, release), version, feed: "", installer: "" };
    const isDownloaded = state.downloadedUpdateVersion === version;
    state.setDesktopUpdateState({
      status: isDownloaded ? "downloaded" : "available",
      latestVersion: version,
      progress: isDownloaded ? 100 : null,
      checkedAt: state.now(),
      error: null,
    });
  }

  async download(mockVersion: string): Promise<void> {
    const { clock, state } = this.#deps;
    const newVersion = state.facts.latestVersion || mockVersion;
    const report = beginUpdateReport(this.#deps, "download");
    state.updateDownloadInProgress = true;
    state.setDesktopUpdateState({
      status: "downloading",
      latestVersion: newVersion,
      progress: 0,
      error: null,
    });
    await sleep(clock, DOWNLOAD_MS);
    state.updateDownloadInProgress = false;
    state.downloadedUpdateVersion = newVersion;
    report("success", { newVersion });
    state.setDesktopUpdateState({ status: "downloaded", progress: 100, error: null });
  }

  async apply(version: string): Promise<void> {
    const { dialogs, state, text } = this.#deps;
    const hold = this.#deps.hold("mock-update", "showing a mock update");
    state.setDesktopUpdateState({ status: "applying", progress: 100, error: null });
    try {
      await dialogs.showUpdateDialog({
        kind: "info",
        title: "update.mockInstallTitle",
        message: "update.mockInstallTitle",
        detail: text("update.mockInstallDetail").replace("{version}", version),
      });
    } finally {
      hold.release();
      state.setDesktopUpdateState({ status: "downloaded", progress: 100 });
      hold.end();
    }
  }
}
