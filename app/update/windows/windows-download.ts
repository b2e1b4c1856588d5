/*
 * Brings the installer of a release to the user's disk and publishes it. Two flags in the shared
 * state mark the action while it runs, and a failed download ends as a report and an error in that
 * state. A file that still verifies is published at once. Otherwise a source is chosen, the digest
 * is fetched, the bytes are streamed and compared with it, the description is kept, and the file
 * is verified once more before it is offered.
 */
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { messageOf } from "../../core/message-of.ts";
import { discard } from "../finding/release-requests.ts";
import type { UpdateCandidate } from "../finding/update-channel.ts";
import type { ChosenSource, UpdateDiscovery } from "../finding/update-discovery.ts";
import { alternateDesktopUpdateSource, updateAssetUrl } from "../finding/update-sources.ts";
import { UpdateChannelError } from "../update-errors.ts";
import type { UpdateFailures } from "../update-failures.ts";
import type { UpdatePersistence } from "../update-persistence.ts";
import { beginUpdateReport, type UpdateReportsDeps } from "../update-reports.ts";
import type { DesktopUpdateDownloadOrigin, UpdateState } from "../update-state.ts";
import { fetchCanonicalWindowsInstallerDigest, type InstallerChecksumDeps } from "./installer-checksum.ts";
import { removeUnfinishedFiles, streamResponseToVerifiedFile } from "./verified-file.ts";
import type { WindowsInstallers } from "./windows-installers.ts";
import { createWindowsUpdateCacheDescriptor, MAX_INSTALLER_BYTES } from "./windows-update-cache.ts";

const UPDATE_INSTALLER_DOWNLOAD_TIMEOUT_MS = 60 * 60 * 1000;

export interface WindowsDownloadDeps extends UpdateReportsDeps, InstallerChecksumDeps {
  readonly discovery: UpdateDiscovery;
  readonly failures: UpdateFailures;
  readonly installers: WindowsInstallers;
  readonly persistence: UpdatePersistence;
  readonly state: UpdateState;
  /** A check on the user's behalf. */
  checkForUpdates(): Promise<void>;
}

/** Fetches the full installer for Windows, and offers it once it has proven to be the release's own. */
export class WindowsDownload {
  readonly #deps: WindowsDownloadDeps;

  constructor(deps: WindowsDownloadDeps) {
    this.#deps = deps;
  }

  async download(origin: DesktopUpdateDownloadOrigin): Promise<void> {
    const { failures, installers, state } = this.#deps;
    // Set before the first await, so that it already holds while the check below runs.
    state.manualInstallerActionInProgress = true;
    try {
      const isUnknown = state.facts.status === "checking" || !state.candidate;
      if (origin === "user" && isUnknown) await this.#deps.checkForUpdates();
      // Read after the check, which may have replaced the candidate and the status.
      const { candidate, facts } = state;
      // The status error is let through too, so that a download can be tried again after a
      // failure.
      if (!candidate || (facts.status !== "available" && facts.status !== "error")) return;

      const newVersion = candidate.version;
      const report = beginUpdateReport(this.#deps, "download");
      state.updateDownloadInProgress = true;
      try {
        installers.withdraw();
        await this.#obtain(candidate);
        report("success", { newVersion });
      } catch (error) {
        console.error("[updater] failed to prepare verified manual installer", error);
        report("fail", { newVersion, errorCode: failures.telemetryCode(error) });
        // Awaited before the error is shown, so that the folder is settled once the status says
        // error. The error isn't thrown on: callers learn of it from the state.
        await installers.clearAfter(error);
        failures.showUpdateError(error);
      }
    } finally {
      state.updateDownloadInProgress = false;
      state.manualInstallerActionInProgress = false;
    }
  }

  async #obtain(candidate: UpdateCandidate): Promise<void> {
    const { discovery, installers, persistence, state } = this.#deps;
    // A file from an earlier attempt may still be good, for example when its signature couldn't be
    // judged then. That saves the transfer.
    const fetched = await installers.verify(candidate);
    if (fetched) {
      const source = state.facts.source ?? persistence.lastSuccessfulUpdateSource ?? "oss";
      return installers.publishVerifiedWindowsInstaller(fetched, source);
    }
    const folder = installers.windowsUpdateDownloadDirectory;
    await removeUnfinishedFiles(folder);
    const chosen = await discovery.chooseDesktopUpdateSource(candidate, candidate.installer);
    // Published before the checksums are asked for, since their retries can take a while.
    this.#publishStart(candidate, chosen);
    // The digest must be known before the transfer, which compares against it, and it holds for
    // the installer of either source.
    const sha256 = await fetchCanonicalWindowsInstallerDigest(this.#deps, candidate);
    const { source, fallbackUsed } = await this.#fetchFromEither(candidate, chosen, sha256);
    // Taken from the disk, since a reply may not tell its length.
    const { size } = await stat(join(folder, candidate.installer));
    // Kept before its signature is checked: if that is not possible just now, the file doesn't have to be fetched again.
    await installers.keep(createWindowsUpdateCacheDescriptor(candidate, sha256, size));
    const installer = await installers.verify(candidate);
    if (!installer) {
      throw new UpdateChannelError(
        "integrity_failed",
        "The downloaded Windows installer is no longer valid.",
      );
    }
    // Remembered only now, so a source whose file failed the checks isn't recorded as successful.
    persistence.rememberSuccessfulUpdateSource(source);
    state.setDesktopUpdateState({ checkedAt: state.now() });
    installers.publishVerifiedWindowsInstaller(installer, source, fallbackUsed);
  }

  #publishStart(candidate: UpdateCandidate, { source, fallbackUsed }: ChosenSource): void {
    const { release, state } = this.#deps;
    state.setDesktopUpdateState({
      status: "downloading",
      latestVersion: candidate.version,
      progress: 0,
      releaseUrl: updateAssetUrl(candidate, source, candidate.installer, release),
      source,
      fallbackUsed,
      error: null,
    });
  }

  /** Answers which source it came from. When both fail, a wrong file is reported rather than an unreachable source. */
  async #fetchFromEither(
    candidate: UpdateCandidate,
    chosen: ChosenSource,
    sha256: string,
  ): Promise<ChosenSource> {
    const other = { source: alternateDesktopUpdateSource(chosen.source), fallbackUsed: true };
    let worst: unknown;
    for (const from of [chosen, other]) {
      // The second source starts from 0 again and shows its own address.
      if (from === other) this.#publishStart(candidate, other);
      try {
        await this.#fetch(candidate, from, sha256);
        return from;
      } catch (error) {
        const isWrong = (failure: unknown) =>
          failure instanceof UpdateChannelError && failure.code === "integrity_failed";
        // If the first source gives integrity_failed and the second download_failed, the first
        // error is thrown; in the opposite order it is the second. Of two failures of the same
        // kind, the later one wins.
        if (!isWrong(worst) || isWrong(error)) worst = error;
        this.#deps.log("update_manual_download_failed", {
          source: from.source,
          retrying: from === chosen,
          error: messageOf(error),
        });
      }
    }
    throw worst;
  }

  async #fetch(candidate: UpdateCandidate, { source }: ChosenSource, sha256: string): Promise<void> {
    const { installers, release, requests, state } = this.#deps;
    const failed = (message: string) => new UpdateChannelError("download_failed", message);
    const response = await requests
      .send(updateAssetUrl(candidate, source, candidate.installer, release), {
        accept: "application/octet-stream",
        timeoutMs: UPDATE_INSTALLER_DOWNLOAD_TIMEOUT_MS,
      })
      .catch((error) => {
        throw failed(`The installer download failed: ${messageOf(error)}`);
      });
    if (!response.ok) {
      discard(response);
      throw failed(`The installer returned HTTP ${response.status}.`);
    }
    // Starts as undefined, so that even a progress of null is published once.
    let shown: number | null | undefined;
    const options = {
      maxBytes: MAX_INSTALLER_BYTES,
      expectedSha256: sha256,
      onProgress: (received: number, total: number | null) => {
        // 50,000 of 200,000 bytes give 25. The cap matters for a body longer than its declared
        // length, which may be refused only after its last piece. A missing or zero total gives
        // null.
        const progress = total ? Math.min(100, Math.floor((received * 100) / total)) : null;
        // Many pieces fall into the same percent; without this each of them would publish the
        // state.
        if (progress === shown) return;
        shown = progress;
        state.setDesktopUpdateState({ status: "downloading", progress, error: null });
      },
    };
    const destination = join(installers.windowsUpdateDownloadDirectory, candidate.installer);
    await streamResponseToVerifiedFile(response, destination, options).catch((error) => {
      // Keeps the code integrity_failed, on which the choice of error in #fetchFromEither depends.
      // A full disk, say, becomes download_failed.
      if (error instanceof UpdateChannelError) throw error;
      throw failed(`The installer download could not be saved: ${messageOf(error)}`);
    });
  }
}
