import type { Clock } from "../core/clock.ts";
import type { UpdateCandidate } from "./finding/update-channel.ts";
import type { UpdateGates } from "./update-gates.ts";
import type { UpdatePersistence } from "./update-persistence.ts";
import type { DesktopUpdateSnapshot } from "./update-snapshot.ts";

/** The part of the snapshot that checks, downloads and hand-offs change. */
type Facts = Pick<
  DesktopUpdateSnapshot,
  | "status"
  | "latestVersion"
  | "progress"
  | "checkedAt"
  | "error"
  | "errorCode"
  | "releaseUrl"
  | "source"
  | "fallbackUsed"
>;

/** How updates stood at some moment, to go back to. */
export interface UpdateMoment {
  readonly facts: Facts;
  readonly candidate: UpdateCandidate | null;
}

export type DesktopUpdateDownloadOrigin = "user" | "automatic";

export interface UpdateStateDeps {
  readonly application: { readonly version: string };
  readonly clock: Clock;
  readonly gates: UpdateGates;
  readonly persistence: UpdatePersistence;
  /** Tells every window. */
  send(snapshot: DesktopUpdateSnapshot): void;
  /** The menu offers to install what is downloaded. */
  createApplicationMenu(): void;
}

/** The one state of updates, which every window sees. Each change is published, in the order of the changes. */
export class UpdateState {
  readonly #deps: UpdateStateDeps;
  #facts: Facts = {
    status: "idle",
    latestVersion: null,
    progress: null,
    checkedAt: null,
    error: null,
    errorCode: null,
    releaseUrl: null,
    source: null,
    fallbackUsed: false,
  };
  #downloadedVersion: string | null = null;
  /** The release that was found. */
  candidate: UpdateCandidate | null = null;
  /** A download was asked for, by the user or by a check, and has not ended yet. */
  isDownloadWanted = false;
  /** Bytes arrive, or are about to. */
  updateDownloadInProgress = false;
  /** A Windows installer is being fetched, checked or shown. */
  manualInstallerActionInProgress = false;

  constructor(deps: UpdateStateDeps) {
    this.#deps = deps;
  }

  get facts(): Facts {
    return this.#facts;
  }

  /** What the native updater has ready. */
  get downloadedUpdateVersion(): string | null {
    return this.#downloadedVersion;
  }

  set downloadedUpdateVersion(version: string | null) {
    this.#downloadedVersion = version;
    this.#deps.createApplicationMenu();
  }

  /** For `checkedAt`. */
  now(): string {
    return new Date(this.#deps.clock.wall()).toISOString();
  }

  /** The only way to change the state. A change that clears the error clears its code, too. */
  setDesktopUpdateState(patch: Partial<Facts>): DesktopUpdateSnapshot {
    this.#facts = { ...this.#facts, ...(patch.error === null && { errorCode: null }), ...patch };
    this.#deps.persistence.clearDesktopUpdateSnoozeIfVersionChanged(this.#shownVersion);
    return this.#publish();
  }

  get moment(): UpdateMoment {
    return { facts: this.#facts, candidate: this.candidate };
  }

  returnTo({ facts, candidate }: UpdateMoment): void {
    this.candidate = candidate;
    this.setDesktopUpdateState(facts);
  }

  /** Nothing is known, or only what the native updater has ready. */
  rest(): void {
    const latestVersion = this.#downloadedVersion;
    this.setDesktopUpdateState({
      status: latestVersion ? "downloaded" : "idle",
      latestVersion,
      progress: latestVersion ? 100 : null,
      checkedAt: this.now(),
      error: null,
    });
  }

  /** The user has read a failure, or puts the version off until tomorrow. */
  async dismissDesktopUpdate(): Promise<DesktopUpdateSnapshot> {
    const version = this.#shownVersion;
    if (!version && this.#facts.status === "error") {
      return this.setDesktopUpdateState({
        status: "idle",
        progress: null,
        error: null,
        releaseUrl: null,
        source: null,
        fallbackUsed: false,
      });
    }
    if (version) await this.#deps.persistence.snooze(version);
    return this.#publish();
  }

  desktopUpdateSnapshot(): DesktopUpdateSnapshot {
    const { application, gates, persistence } = this.#deps;
    const { status, progress, checkedAt, error, errorCode, releaseUrl, source, fallbackUsed } = this.#facts;
    const latestVersion = this.#shownVersion;
    const installMode = gates.desktopUpdateInstallMode;
    return {
      status,
      currentVersion: application.version,
      latestVersion,
      progress,
      checkedAt,
      error,
      errorCode,
      snoozedUntil: persistence.activeDesktopUpdateSnoozeFor(latestVersion),
      canCheck: gates.desktopUpdateMenuEnabled,
      canNativeInstall: installMode === "native",
      canInstall: installMode === "native" || gates.windowsInstallerActionsSupported,
      canAutoDownload: gates.desktopUpdateAutomaticDownloadSupported,
      installMode,
      releaseUrl,
      // Never the page of another release.
      releaseNotesUrl:
        this.candidate?.version === latestVersion ? (this.candidate?.releaseUrl ?? null) : null,
      source,
      fallbackUsed,
    };
  }

  get #shownVersion(): string | null {
    return this.#facts.latestVersion || this.#downloadedVersion || null;
  }

  #publish(): DesktopUpdateSnapshot {
    const snapshot = this.desktopUpdateSnapshot();
    this.#deps.send(snapshot);
    return snapshot;
  }
}
