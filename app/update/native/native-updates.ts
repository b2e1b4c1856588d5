import type { DesktopLog } from "../../core/desktop-log.ts";
import { messageOf } from "../../core/message-of.ts";
import type { Updater } from "../../platform/updater.ts";
import { parsePellowmarshReleaseTag } from "../finding/release-version.ts";
import type { UpdateCandidate } from "../finding/update-channel.ts";
import type { ChosenSource, ResolvedDesktopUpdate, UpdateDiscovery } from "../finding/update-discovery.ts";
import { alternateDesktopUpdateSource, updateFeedBaseUrl } from "../finding/update-sources.ts";
import type { ReleaseSettings } from "../release-settings.ts";
import { UpdateChannelError } from "../update-errors.ts";
import type { UpdateFailures } from "../update-failures.ts";
import type { UpdateGates } from "../update-gates.ts";
import type { UpdatePersistence } from "../update-persistence.ts";
import { beginUpdateReport, type UpdateReportsDeps } from "../update-reports.ts";
import type { UpdateSource } from "../update-snapshot.ts";
import type { DesktopUpdateDownloadOrigin, UpdateState } from "../update-state.ts";
import type { WindowsInstallers } from "../windows/windows-installers.ts";

export interface NativeUpdatesDeps extends UpdateReportsDeps {
  readonly log: DesktopLog;
  readonly updater: Updater;
  readonly release: ReleaseSettings;
  readonly discovery: UpdateDiscovery;
  readonly failures: UpdateFailures;
  readonly gates: UpdateGates;
  readonly installers: Pick<WindowsInstallers, "verifySignature">;
  readonly persistence: UpdatePersistence;
  readonly state: UpdateState;
  /** A check on the user's behalf. */
  checkForUpdates(): Promise<void>;
}

/** Sent in place of an id that would tell one installation from the others. All users get a release at once. */
const NOBODY = "00000000-0000-4000-8000-000000000000";

/**
 * Lets the native updater fetch exactly the release that was found. It reads feeds of its own, so each has to prove first
 * that it offers that release.
 */
export class NativeUpdates {
  readonly #deps: NativeUpdatesDeps;
  #isConfigured = false;
  /** The release whose feed has proven that, and the feed's source. */
  nativeUpdateReady: Readonly<{ tag: string; version: string; source: UpdateSource }> | null = null;

  constructor(deps: NativeUpdatesDeps) {
    this.#deps = deps;
  }

  initAutoUpdater(): void {
    const { gates, installers, state, updater } = this.#deps;
    if (this.#isConfigured || !gates.autoUpdateSupported) return;
    this.#isConfigured = true;
    updater.configure({
      requestHeaders: { "x-user-staging-id": NOBODY },
      log: (message) => console.log(`[updater] ${message}`),
      verifyWindowsInstaller: (path) => installers.verifySignature(path),
    });
    updater.progress.listen(({ percent }) => {
      if (!state.updateDownloadInProgress) return;
      const progress = Number.isFinite(percent) ? Math.min(100, Math.max(0, percent)) : null;
      state.setDesktopUpdateState({ status: "downloading", progress, error: null });
    });
    updater.downloaded.listen(({ version }) => this.#hasDownloaded(version));
    // The code that waits for the updater tries the other source, or tells the user.
    updater.failed.listen(({ error }) => console.error("[updater] error", error));
  }

  #hasDownloaded(version: string): void {
    const { failures, state } = this.#deps;
    if (state.candidate?.version !== version || !this.nativeUpdateReadyFor(state.candidate)) {
      const message = "Downloaded update does not match the selected release.";
      return failures.showUpdateError(new UpdateChannelError("manifest_invalid", message));
    }
    state.downloadedUpdateVersion = version;
    state.setDesktopUpdateState({
      status: "downloaded",
      latestVersion: version,
      progress: 100,
      checkedAt: state.now(),
      error: null,
    });
  }

  nativeUpdateReadyFor({ tag, version }: UpdateCandidate): boolean {
    const { nativeUpdateReady: ready } = this;
    const { source } = this.#deps.state.facts;
    return ready?.tag === tag && ready.version === version && ready.source === source;
  }

  /** Publishes the release once a feed offers it; fails when none does. */
  async checkNativeDesktopUpdate({ candidate, source, fallbackUsed }: ResolvedDesktopUpdate): Promise<void> {
    const { discovery, log, state } = this.#deps;
    const other = { source: alternateDesktopUpdateSource(source), fallbackUsed: true };
    let last: unknown;
    for (const from of [{ source, fallbackUsed }, other]) {
      try {
        if (from === other) await discovery.probeDesktopUpdateSource(candidate, other.source);
        await this.#proveFeed(candidate, from, "Update feed did not offer the expected version");
        state.candidate = candidate;
        state.setDesktopUpdateState({
          status: "available",
          latestVersion: candidate.version,
          progress: null,
          checkedAt: state.now(),
          releaseUrl: candidate.releaseUrl,
          ...from,
          error: null,
        });
        return;
      } catch (error) {
        last = error;
        log("update_native_check_failed", { source: from.source, error: messageOf(error) });
      }
    }
    throw last;
  }

  /** When the user has asked for a download and no release is ready, this checks for one first. */
  async download(origin: DesktopUpdateDownloadOrigin): Promise<void> {
    const { failures, gates, state } = this.#deps;
    if (!gates.autoUpdateSupported) return;
    if (!gates.macUpdateLocationOk) return failures.publish("update.moveToApplications", null);
    this.initAutoUpdater();
    if (!this.#readyCandidate && origin === "user") await this.#deps.checkForUpdates();
    const candidate = this.#readyCandidate;
    if (!candidate) return;

    const newVersion = candidate.version;
    const report = beginUpdateReport(this.#deps, "download");
    state.updateDownloadInProgress = true;
    try {
      state.setDesktopUpdateState({
        status: "downloading",
        latestVersion: newVersion,
        progress: 0,
        error: null,
      });
      await this.#downloadFromEither(candidate);
      if (state.facts.status !== "downloaded" || state.downloadedUpdateVersion !== newVersion) {
        throw new UpdateChannelError(
          "manifest_invalid",
          "The selected update has not reached verified readiness.",
        );
      }
      report("success", { newVersion });
    } catch (error) {
      console.error("[updater] download failed", error);
      report("fail", { newVersion, errorCode: failures.telemetryCode(error) });
      failures.showUpdateError(error);
    } finally {
      state.updateDownloadInProgress = false;
    }
  }

  get #readyCandidate(): UpdateCandidate | null {
    const { candidate } = this.#deps.state;
    return candidate && this.nativeUpdateReadyFor(candidate) ? candidate : null;
  }

  async #downloadFromEither(candidate: UpdateCandidate): Promise<void> {
    const { discovery, log, state, updater } = this.#deps;
    try {
      return await updater.download();
    } catch (error) {
      const { source: from } = state.facts;
      const source = alternateDesktopUpdateSource(from ?? "oss");
      this.nativeUpdateReady = null;
      log("update_native_download_retry", { from, to: source, error: messageOf(error) });
      await discovery.probeDesktopUpdateSource(candidate, source);
      const other = { source, fallbackUsed: true };
      await this.#proveFeed(candidate, other, "Fallback update feed did not offer");
      state.setDesktopUpdateState({
        status: "downloading",
        latestVersion: candidate.version,
        progress: 0,
        releaseUrl: candidate.releaseUrl,
        ...other,
        error: null,
      });
    }
    await updater.download();
  }

  async #proveFeed(
    candidate: UpdateCandidate,
    { source, fallbackUsed }: ChosenSource,
    complaint: string,
  ): Promise<void> {
    const { application, log, persistence, release, updater } = this.#deps;
    const { tag, version } = candidate;
    updater.setFeed({
      base: updateFeedBaseUrl(candidate, source, release),
      channel: "latest",
      // The updater compares "rc9" and "rc10" as texts. That the release is newer was found out before.
      allowLowerVersion: typeof parsePellowmarshReleaseTag(application.version)?.rc === "number",
    });
    log("update_feed_resolved", { tag, version, source, fallbackUsed });
    const offer = await updater.check();
    const offered = offer.version.trim();
    if (!offer.available || offered !== version) {
      throw new UpdateChannelError(
        "manifest_invalid",
        `${complaint} ${version} (received ${offered || "<missing>"}).`,
      );
    }
    persistence.rememberSuccessfulUpdateSource(source);
    this.nativeUpdateReady = { tag, version, source };
  }
}
