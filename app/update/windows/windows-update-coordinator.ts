import type { Clock } from "../../core/clock.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import { messageOf } from "../../core/message-of.ts";
import type { MessageKey } from "../../core/messages/en.ts";
import type { UpdateCandidate } from "../finding/update-channel.ts";
import type { ReleaseSettings } from "../release-settings.ts";
import {
  classifyDesktopUpdateError,
  desktopUpdateErrorMessage,
  updateTelemetryCode,
  WindowsUpdateHandoffError,
} from "../update-errors.ts";
import type { HoldForUpdate, UpdateHold } from "../update-hold.ts";
import { beginUpdateReport, type UpdateReport, type UpdateReportsDeps } from "../update-reports.ts";
import type { UpdateState } from "../update-state.ts";
import {
  assertUnambiguousWindowsInstallation,
  launchWindowsInstaller,
  type StartInstaller,
} from "./windows-installation.ts";
import type { WindowsInstallers } from "./windows-installers.ts";
import type { RunWindowsPowerShellJson } from "./windows-powershell.ts";

const WRITER_TIMEOUT_MS = 30_000;

/** Why the application could not be held still. */
class WindowsUpdatePreparationError extends Error {
  readonly reason: "writers_busy" | "gateway_busy";

  constructor(reason: "writers_busy" | "gateway_busy") {
    super(
      reason === "writers_busy"
        ? "Desktop writes did not finish before the deadline."
        : "The local runtime could not be stopped.",
    );
    this.reason = reason;
  }
}

export interface WindowsUpdateCoordinatorDeps extends UpdateReportsDeps {
  readonly application: UpdateReportsDeps["application"] & { quit(): void };
  readonly clock: Clock;
  readonly executablePath: string;
  readonly hold: HoldForUpdate;
  readonly installers: WindowsInstallers;
  readonly log: DesktopLog;
  readonly release: ReleaseSettings;
  readonly state: UpdateState;
  readonly telemetry: UpdateReportsDeps["telemetry"] & {
    markUpdateHandoff(newVersion: string): void;
    clearUpdateHandoff(): void;
  };
  runPowerShell: RunWindowsPowerShellJson;
  startInstaller: StartInstaller;
  text(key: MessageKey): string;
}

/**
 * Hands the application over to the Windows installer: only one that has just been looked at from the beginning, and only
 * when nobody writes and no gateway lives. Until its process exists, every failure leads back to a running application;
 * from then on nothing does.
 */
export class WindowsUpdateCoordinator {
  readonly #deps: WindowsUpdateCoordinatorDeps;
  /** An update is being applied. Stays true once an installer has begun. */
  #isActive = false;

  constructor(deps: WindowsUpdateCoordinatorDeps) {
    this.#deps = deps;
  }

  /** Begins the installer that is offered; null when there is none, or it is in use. */
  readyInstaller(): (() => Promise<void>) | null {
    const { installers, state } = this.#deps;
    const { candidate, facts, manualInstallerActionInProgress, updateDownloadInProgress } = state;
    const isOffered = facts.status === "downloaded" && installers.verifiedManualInstallerPath !== null;
    const isBusy = this.#isActive || updateDownloadInProgress || manualInstallerActionInProgress;
    return candidate && isOffered && !isBusy ? () => this.#applyWindowsInstaller(candidate) : null;
  }

  /** Completes when the installer runs, or the application does again. */
  async #applyWindowsInstaller(candidate: UpdateCandidate): Promise<void> {
    const { state } = this.#deps;
    this.#isActive = true;
    const hold = this.#deps.hold("windows-update", "verifying Windows update before installation");
    const report = beginUpdateReport(this.#deps, "install");
    try {
      state.setDesktopUpdateState({ status: "applying", error: null });
      await this.#handOver(candidate, hold);
    } catch (error) {
      await this.#recover(candidate, hold, error, report);
      this.#isActive = false;
      return;
    }
    hold.commit("Windows installer process started");
    const { tag, version } = candidate;
    this.#deps.log("update_windows_installer_handoff", { version, tag });
    this.#deps.application.quit();
  }

  async #handOver(candidate: UpdateCandidate, hold: UpdateHold): Promise<void> {
    const { clock, executablePath, installers, release, runPowerShell, state, telemetry } = this.#deps;
    await installers.revalidateReadyWindowsInstaller();
    await assertUnambiguousWindowsInstallation(
      executablePath,
      release.windowsInstallRegistryKey,
      runPowerShell,
    );
    if (hold.isSuperseded || state.candidate !== candidate) {
      throw new Error("Another desktop operation superseded the Windows update.");
    }
    hold.closeWriters("apply signed Windows installer");
    const deadline = new AbortController();
    const stopClock = clock.after(WRITER_TIMEOUT_MS, () =>
      deadline.abort(new WindowsUpdatePreparationError("writers_busy")),
    );
    await hold.waitForWriters(deadline.signal, deadline.signal).finally(stopClock);
    if (!(await hold.stopGateways("stopping Gateway for Windows installer"))) {
      throw new WindowsUpdatePreparationError("gateway_busy");
    }
    // Stopping can take long.
    const path = await installers.revalidateReadyWindowsInstaller();
    if (!hold.isStill) {
      throw new Error("The desktop is still busy; the Windows installer was not started.");
    }
    telemetry.markUpdateHandoff(candidate.version);
    await launchWindowsInstaller(path, this.#deps.startInstaller);
  }

  async #recover(
    { version }: UpdateCandidate,
    hold: UpdateHold,
    error: unknown,
    report: UpdateReport,
  ): Promise<void> {
    const { installers, log, state, telemetry, text } = this.#deps;
    telemetry.clearUpdateHandoff();
    const errorCode = classifyDesktopUpdateError(error, "install_failed");
    const isTimeout = error instanceof WindowsUpdatePreparationError;
    report(isTimeout ? "timeout" : "fail", {
      newVersion: version,
      errorCode:
        isTimeout && error.reason === "gateway_busy"
          ? "gateway_shutdown_timeout"
          : updateTelemetryCode(errorCode),
    });
    await installers.clearAfter(error);
    const isSuperseded = hold.isSuperseded;
    hold.release();
    const isOffered = installers.verifiedManualInstallerPath !== null;
    state.setDesktopUpdateState({
      status: isOffered ? "downloaded" : "error",
      latestVersion: version,
      progress: isOffered ? 100 : null,
      error: text(messageFor(error) ?? desktopUpdateErrorMessage(errorCode)),
      errorCode,
    });
    if (isSuperseded) log("update_windows_superseded", { version });
    else log("update_windows_installer_failed", { version, errorCode, error: messageOf(error) });
    hold.end();
  }
}

/** A message that helps more than that of the error's code; null when there is none. */
function messageFor(error: unknown): MessageKey | null {
  if (error instanceof WindowsUpdateHandoffError && error.code === "installation_ambiguous") {
    return "update.installationAmbiguous";
  }
  if (!(error instanceof WindowsUpdatePreparationError)) return null;
  return error.reason === "writers_busy" ? "update.writersBusy" : "update.gatewayShutdownTimeout";
}
