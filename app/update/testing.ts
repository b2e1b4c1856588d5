import type { ChildProcess } from "node:child_process";
import { EventEmitter } from "node:events";
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { Control, ControlDirectory } from "../../companions/common/control.ts";
import { respond } from "../../companions/common/http.ts";
import type { Release } from "../../companions/services/releases/packages.ts";
import { releaseRoutes } from "../../companions/services/releases/releases.ts";
import { createMemoryPlatform, type MemoryHost, type MemoryOptions } from "../../hosts/memory/host.ts";
import { type Clock, systemClock } from "../core/clock.ts";
import type { DesktopExitPhase } from "../core/exit-state.ts";
import { createGround, type Ground } from "../core/ground.ts";
import { WindowsSessionEnd } from "../shell/quit/windows-session-end.ts";
import type { DesktopUpdateResultInput } from "../telemetry/reports.ts";
import type { ReleaseSettings } from "./release-settings.ts";
import type { DesktopUpdateSnapshot, DesktopUpdateStatus } from "./update-snapshot.ts";
import { createUpdates, type UpdateOutside, type UpdateRooms, type Updates } from "./updates.ts";
import type { RunWindowsPowerShellJson } from "./windows/windows-powershell.ts";

/** The release mirror and the code host of the companions, on a port of their own. */
export class ReleaseServer {
  readonly control: ControlDirectory;
  readonly #listFile: string;
  readonly #server = createServer();
  address = "";

  constructor(folder: string) {
    this.control = new ControlDirectory(join(folder, "releases"));
    this.#listFile = join(folder, "releases.json");
  }

  async start(): Promise<void> {
    await new Promise<void>((resolve) => this.#server.listen(0, "127.0.0.1", resolve));
    this.address = `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
    const routes = releaseRoutes(this.address, this.#listFile);
    const control = new Control("releases", this.control.environment);
    this.#server.on("request", (request, response) => {
      this.asked.push(`${request.method} ${request.url}`);
      void respond(control, routes, request, response);
    });
  }

  /** What was asked for. */
  readonly asked: string[] = [];

  offer(...releases: readonly Release[]): void {
    writeFileSync(this.#listFile, JSON.stringify(releases));
  }

  end(): Promise<unknown> {
    this.#server.closeAllConnections();
    return new Promise((resolve) => this.#server.close(resolve));
  }

  get settings(): ReleaseSettings {
    const { address } = this;
    return {
      updateOssReleaseRoot: `${address}/mirror`,
      updateGithubReleaseRoot: `${address}/host/download`,
      updateGithubReleasePageRoot: `${address}/host/page`,
      legacyV1ReleasePageRoot: `${address}/old-host/page`,
      updateGithubReleasesApiUrl: `${address}/host/releases?per_page=100`,
      latestReleasePage: `${address}/host/page/latest`,
      windowsUpdateSigningPolicy: {
        certificateSha1: "a1".repeat(20),
        publisherSubjectContains: "Pellowmarsh Ltd",
      },
      windowsInstallRegistryKey: "Software\\pellowmarsh-test",
    };
  }
}

/** A Windows that signs, and notes installations, as a test wants. */
export class TestWindows {
  readonly executablePath = "C:\\Program Files\\Pellowmarsh\\pellowmarsh.exe";
  signature: unknown = {
    status: "Valid",
    thumbprint: "A1".repeat(20),
    subject: "CN=Pellowmarsh Ltd, C=GB",
    timestamped: true,
  };
  installations: unknown = [{ scope: "CurrentUser", path: "C:\\Program Files\\Pellowmarsh\\" }];

  readonly runPowerShell: RunWindowsPowerShellJson = async (script) => {
    const answer = script.includes("Get-AuthenticodeSignature") ? this.signature : this.installations;
    if (answer instanceof Error) throw answer;
    return answer;
  };
}

/** Short waits are over at once; time limits stay. */
const impatientClock: Clock = {
  ...systemClock,
  after: (milliseconds, action, options) =>
    systemClock.after(milliseconds <= 1000 ? 0 : milliseconds, action, options),
};

export interface TestUpdatesOptions extends MemoryOptions {
  readonly environment?: NodeJS.ProcessEnv;
  readonly clock?: Clock;
}

/** The room of updates on a desktop in memory, with real releases and a real disk. */
export class TestUpdates {
  readonly folder: string;
  readonly releases: ReleaseServer;
  readonly windows = new TestWindows();
  readonly published: DesktopUpdateSnapshot[] = [];
  readonly reports: DesktopUpdateResultInput[] = [];
  isNetworkReportingOff = false;
  host!: MemoryHost;
  ground!: Ground;
  updates!: Updates;
  /** Completes when the accounts have nothing to save any more. */
  saveAccounts = async () => {};
  gatewayStops = 0;
  /** Gateways that live on although they were stopped. */
  readonly livingGateways: ChildProcess[] = [];
  /** The watch of a gateway that takes long to start. */
  readonly lateReadiness = { isCurrent: () => true, resumeIfCurrent: () => void this.watchesResumed++ };
  watchesResumed = 0;
  /** The user is being asked whether to quit. */
  isQuestionOpen = false;
  /** The installers that were started. They do nothing. */
  readonly installers: string[] = [];
  readonly #started: Updates[] = [];

  constructor(folder = mkdtempSync(join(tmpdir(), "updates-"))) {
    this.folder = folder;
    this.releases = new ReleaseServer(folder);
  }

  async start(options: TestUpdatesOptions = {}): Promise<void> {
    if (!this.releases.address) await this.releases.start();
    this.restart(options);
  }

  /** As after the end of the process. */
  restart({ environment = {}, clock = impatientClock, ...options }: TestUpdatesOptions = {}): void {
    this.host = createMemoryPlatform({ platform: "win32", userDataDir: this.folder, ...options });
    this.ground = createGround(this.host.application, { clock, environment });
    const { exit } = this.ground;
    const setAppExitPhase = (phase: DesktopExitPhase) => {
      exit.phase = phase;
    };
    const tray = { createWindowsTray: () => {}, destroyWindowsTray: () => {} };
    const quit = {
      setAppExitPhase,
      isConfirmationPending: () => this.isQuestionOpen,
      askBeforeLeaving: async () => true,
    };
    const leaving = {
      quit,
      sessionEnd: new WindowsSessionEnd({
        clock,
        exit,
        tray,
        quit: () => quit,
        telemetry: { finishSession: () => {} },
        gateway: { stop: { stopGateway: () => {} } },
      }),
      tray,
    };
    const outside: Partial<UpdateOutside> = {
      release: this.releases.settings,
      executablePath: this.windows.executablePath,
      runPowerShell: this.windows.runPowerShell,
      startInstaller: (path) => {
        this.installers.push(path);
        const installer = Object.assign(new EventEmitter(), { unref: () => {} });
        queueMicrotask(() => installer.emit("spawn"));
        return installer;
      },
    };
    this.updates = createUpdates(this.ground, this.host, {
      outside,
      networkObservability: { desktopNetworkObservabilityDisabled: () => this.isNetworkReportingOff },
      telemetry: {
        desktopMonitoredFetch: fetch,
        recordUpdateResult: (report) => void this.reports.push(report),
        markUpdateHandoff: () => {},
        clearUpdateHandoff: () => {},
      },
      windows: {
        currentMainWindow: () => null,
        send: (_event, snapshot) => this.published.push(snapshot),
      },
      createApplicationMenu: () => {},
      openOrResumeDesktopApp: async () => {},
      accounts: { pauseForMaintenance: () => ({ wait: () => this.saveAccounts(), resume: () => {} }) },
      gateway: this.#gatewayThatStops(),
      leaving: () => leaving,
    });
    this.#started.push(this.updates);
  }

  #gatewayThatStops(): UpdateRooms["gateway"] {
    const pause = {
      stopOwnedGatewayAndWait: async () => void this.gatewayStops++,
      mustReturn: () => {},
      stayAway: () => {},
      [Symbol.dispose]: () => {},
    };
    return {
      cleanup: { confirmStoppedGatewayProcessScopes: async () => true },
      lateReadiness: { gatewayLateReadyObservation: this.lateReadiness },
      pause: () => pause,
      stop: {
        allowGracefulShutdownWhileQuitting: false,
        liveLifecycleOwnedGatewayProcesses: () => this.livingGateways,
      },
    };
  }

  /** What a page that may ask gets. */
  ask(
    operation: "checkForUpdates" | "downloadUpdate" | "dismissUpdate" | "relaunchToUpdate",
  ): Promise<DesktopUpdateSnapshot> {
    return Promise.resolve(this.updates.handlers[operation].handle());
  }

  get state(): DesktopUpdateSnapshot {
    return this.updates.handlers.checkForUpdates.refused();
  }

  /** Also notices a status that lasts only for a moment. Fails after a minute. */
  async until(status: DesktopUpdateStatus): Promise<void> {
    for (const deadline = performance.now() + 60_000; this.state.status !== status; await nextTurn()) {
      if (performance.now() > deadline) throw new Error(`Still ${this.state.status}, not ${status}.`);
    }
  }

  /** What the desktop's log says of this. */
  logged(event: string): readonly Readonly<Record<string, unknown>>[] {
    const text = readFileSync(join(this.folder, "logs", "desktop.log"), "utf8");
    const records = text.trim().split("\n");
    return records.map((line) => JSON.parse(line)).filter((record) => record.event === event);
  }

  async clear(): Promise<void> {
    // Completes after whatever else is being written.
    for (const { handlers } of this.#started) await handlers.dismissUpdate.handle();
    await this.releases.end();
    await rm(this.folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
  }
}
