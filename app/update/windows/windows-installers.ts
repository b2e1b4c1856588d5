import { join } from "node:path";
import type { DesktopLog } from "../../core/desktop-log.ts";
import type { ExitState } from "../../core/exit-state.ts";
import { messageOf } from "../../core/message-of.ts";
import { type UpdateCandidate, windowsCandidate } from "../finding/update-channel.ts";
import { updateAssetUrl } from "../finding/update-sources.ts";
import type { ReleaseSettings } from "../release-settings.ts";
import { classifyDesktopUpdateError, UpdateChannelError } from "../update-errors.ts";
import type { UpdateGates } from "../update-gates.ts";
import type { UpdatePersistence } from "../update-persistence.ts";
import type { UpdateSource } from "../update-snapshot.ts";
import type { UpdateState } from "../update-state.ts";
import type { RunWindowsPowerShellJson } from "./windows-powershell.ts";
import { verifyWindowsInstaller } from "./windows-signature.ts";
import {
  loadWindowsUpdateCache,
  saveWindowsUpdateCache,
  type VerifiedWindowsInstaller,
  verifyCachedInstaller,
  type WindowsUpdateCacheDescriptor,
} from "./windows-update-cache.ts";

export interface WindowsInstallersDeps {
  readonly application: { readonly userDataDir: string; readonly version: string };
  readonly exit: Pick<ExitState, "isQuitting" | "updateApplying">;
  readonly writers: { readonly closed: boolean };
  readonly log: DesktopLog;
  readonly release: ReleaseSettings;
  readonly gates: UpdateGates;
  readonly persistence: UpdatePersistence;
  readonly state: UpdateState;
  runPowerShell: RunWindowsPowerShellJson;
}

/**
 * The Windows installer that was fetched, and outlives the process. It is offered, shown and started only after it was
 * looked at from the beginning; what the disk says about it counts for nothing. No installer is ever deleted.
 */
export class WindowsInstallers {
  readonly #deps: WindowsInstallersDeps;
  #descriptor: WindowsUpdateCacheDescriptor | null = null;
  #restore: Promise<void> | null = null;
  #isRestored = false;
  /** The installer that the user can start; null when there is none. */
  verifiedManualInstallerPath: string | null = null;

  constructor(deps: WindowsInstallersDeps) {
    this.#deps = deps;
  }

  get windowsUpdateDownloadDirectory(): string {
    return join(this.#deps.application.userDataDir, "update-downloads");
  }

  get isRestoring(): boolean {
    return this.#restore !== null;
  }

  /**
   * Offers what an earlier process has fetched. Happens once, unless a forced call makes another try. Only a forced call can
   * fail.
   */
  restoreWindowsUpdateCache(isForced = false): Promise<void> {
    if (this.#restore) return isForced ? this.#restore : this.#restore.catch(() => {});
    if (isForced && !this.verifiedManualInstallerPath) this.#isRestored = false;
    const isManual = this.#deps.gates.desktopUpdateInstallMode === "manual";
    if (this.#isRestored || !isManual || this.#isHeld) return Promise.resolve();
    this.#isRestored = true;
    this.#restore = this.#restoreOnce(isForced);
    return this.#restore;
  }

  async #restoreOnce(isForced: boolean): Promise<void> {
    const { log, persistence } = this.#deps;
    try {
      this.#descriptor = await loadWindowsUpdateCache(this.windowsUpdateDownloadDirectory);
      if (!this.#descriptor) return;
      const installer = await this.verify(null);
      if (!installer) return await this.clearWindowsUpdateCache();
      if (this.#isHeld) {
        this.#isRestored = false;
        return;
      }
      this.publishVerifiedWindowsInstaller(installer, persistence.lastSuccessfulUpdateSource ?? "oss");
      log("update_windows_cache_restored", { version: installer.descriptor.version });
    } catch (error) {
      await this.clearAfter(error);
      log("update_windows_cache_unavailable", { error: messageOf(error) });
      if (isForced) throw error;
    } finally {
      // Before the callers go on: they ask whether a restore runs.
      this.#restore = null;
    }
  }

  /** Null when the installer isn't what it was, or not the one of this release. */
  verify(expected: UpdateCandidate | null): Promise<VerifiedWindowsInstaller | null> {
    return verifyCachedInstaller(
      {
        folder: this.windowsUpdateDownloadDirectory,
        version: this.#deps.application.version,
        verifySignature: (path) => this.verifySignature(path),
      },
      this.#descriptor,
      expected,
    );
  }

  /** Fails unless the installer is ours, and newer than this application. */
  verifySignature(path: string): Promise<void> {
    const { application, release, runPowerShell } = this.#deps;
    const { windowsUpdateSigningPolicy } = release;
    return verifyWindowsInstaller(path, application.version, windowsUpdateSigningPolicy, runPowerShell);
  }

  /** Remembers what was fetched. That alone makes nothing installable. */
  async keep(descriptor: WindowsUpdateCacheDescriptor): Promise<void> {
    this.#descriptor = descriptor;
    await saveWindowsUpdateCache(this.windowsUpdateDownloadDirectory, descriptor);
  }

  publishVerifiedWindowsInstaller(
    { path, descriptor }: VerifiedWindowsInstaller,
    source: UpdateSource,
    fallbackUsed = false,
  ): void {
    const { release, state } = this.#deps;
    const candidate = windowsCandidate(descriptor, release);
    this.#descriptor = descriptor;
    this.verifiedManualInstallerPath = path;
    state.candidate = candidate;
    state.setDesktopUpdateState({
      status: "downloaded",
      latestVersion: candidate.version,
      progress: 100,
      releaseUrl: updateAssetUrl(candidate, source, candidate.installer, release),
      source,
      fallbackUsed,
      error: null,
    });
  }

  /**
   * The path of the offered installer. Fails when the file has changed since it was fetched. Asked before it is shown or started.
   */
  async revalidateReadyWindowsInstaller(): Promise<string> {
    const installer = await this.verify(this.#deps.state.candidate);
    if (!installer || installer.path !== this.verifiedManualInstallerPath) {
      throw new UpdateChannelError(
        "integrity_failed",
        "The downloaded Windows installer is no longer valid.",
      );
    }
    return installer.path;
  }

  /** Takes the offer back. */
  withdraw(): void {
    this.verifiedManualInstallerPath = null;
  }

  async clearWindowsUpdateCache(): Promise<void> {
    this.#descriptor = null;
    this.withdraw();
    await saveWindowsUpdateCache(this.windowsUpdateDownloadDirectory, null);
  }

  /** Forgets an installer that has turned out to be wrong. One that could not be checked stays, for another try. */
  async clearAfter(error: unknown): Promise<void> {
    const code = classifyDesktopUpdateError(error, "source_unreachable");
    if (code !== "integrity_failed" && code !== "signature_invalid") return;
    await this.clearWindowsUpdateCache().catch(() => {});
  }

  /** Whether another operation needs the application for itself. */
  get #isHeld(): boolean {
    const { exit, writers } = this.#deps;
    return exit.isQuitting || exit.updateApplying || writers.closed;
  }
}
