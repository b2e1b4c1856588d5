import { randomUUID } from "node:crypto";
import type { Clock } from "../core/clock.ts";
import { resolveMirroredConsent } from "./consent-mirror.ts";
import type { TelemetryPaths } from "./consent-sync.ts";
import { PerformanceAccumulator } from "./performance-accumulator.ts";
import { ReliabilityFiles, type ReliabilityFilesDeps } from "./reliability-files.ts";
import type {
  DesktopAppStartResultInput,
  DesktopCrashInput,
  DesktopGatewayStartResultInput,
  DesktopUpdateResultInput,
} from "./reports.ts";
import {
  crashFingerprint,
  type DesktopReliabilitySessionMarker,
  emptyPerformanceSnapshot,
  utcTimestampFromMs,
} from "./session-marker.ts";
import { emitAppStartResult, reportEarlierSessions, reportSession } from "./session-report.ts";
import type { AppStartStage } from "./telemetry-words.ts";
import { UpdateTransition } from "./update-transition.ts";
import { boundedDuration } from "./value-forms.ts";

const REQUESTS_PER_CHECKPOINT = 32;

export interface DesktopReliabilityDeps
  extends Pick<ReliabilityFilesDeps, "environment" | "platform" | "runtimeGate"> {
  readonly clock: Clock;
  readonly appVersion: string;
  /** The version that events carry; in development it names the source. */
  readonly telemetryAppVersion: string;
  readonly processStartedAtMs: number;
  deviceId(): string | null;
}

/**
 * The diagnostics session of this process: how it starts, runs, crashes and ends. It lives in a marker on the disk, from which
 * the next start reports whatever this one could not. A check of the consent can end the session, so every step looks again
 * whether there is one.
 */
export class DesktopReliabilityTelemetry {
  readonly #deps: DesktopReliabilityDeps;
  readonly #performance: PerformanceAccumulator;
  readonly #updates: UpdateTransition;
  #paths: TelemetryPaths | null = null;
  #files: ReliabilityFiles | null = null;
  #session: DesktopReliabilitySessionMarker | null = null;
  #sessionId = randomUUID();
  /** The grant under which the session runs. */
  #generation: string | null = null;
  #isFinished = false;
  #startStage: AppStartStage = "profile";
  /** The start of this process is told once, by the session that runs then. */
  #isStartDecided = false;
  #isForeground = false;
  #requestsSinceCheckpoint = 0;

  constructor(deps: DesktopReliabilityDeps) {
    this.#deps = deps;
    this.#performance = new PerformanceAccumulator(deps.clock);
    this.#updates = new UpdateTransition(deps);
  }

  /** Called when the consent of this profile has been mirrored to these paths. */
  synchronize(paths: TelemetryPaths): void {
    if (this.#paths?.spoolRoot !== paths.spoolRoot) {
      this.#leave(paths);
      this.#generation = null;
      this.#paths = paths;
      this.#files = new ReliabilityFiles({ ...this.#deps, ...paths, isAllowed: () => this.#isAllowed() });
    }
    this.#ensureSession();
  }

  /** The last report of this process. The gateway has added its turns before. */
  finishSession(): void {
    if (this.#isFinished) return;
    this.#isFinished = true;
    const files = this.#files;
    if (!files) return;
    if (this.#isAllowed()) this.#updates.finishRestart(files, this.#isStartSuccess);
    const session = this.#session;
    this.#session = null;
    if (!session) return;
    const ended = { ...session, ...this.#observe(session), clean_exit: true };
    if (files.writeSession(ended)) reportSession(files, ended, { leavesCrash: true });
    else this.#forget(session);
  }

  /** Ends without a report: the folders of the profile must not come back. */
  abandonSession(): void {
    this.#isFinished = true;
    this.#session = null;
    this.#files = null;
  }

  observeAppStartStage(stage: AppStartStage): void {
    if (this.#isStartDecided || stage === this.#startStage) return;
    this.#startStage = stage;
    this.#save({ app_start_stage: stage });
  }

  recordAppStartResult(input: DesktopAppStartResultInput): void {
    if (this.#isStartDecided) return;
    // A session that begins only now still has to report the start.
    this.#ensureSession();
    this.#isStartDecided = true;
    const session = this.#session;
    if (!session || !this.#files) return;
    const app_start_result = {
      outcome: input.outcome,
      error_code: input.errorCode,
      failure_stage: input.failureStage,
      duration_ms: boundedDuration(input.durationMs),
      completed_at_ms: this.#observe(session).last_observed_at_ms,
    };
    if (this.#save({ app_start_result })) this.#reportStart();
    this.#updates.finishRestart(this.#files, this.#isStartSuccess);
  }

  recordGatewayStartResult(input: DesktopGatewayStartResultInput): void {
    this.#emit("gateway_start_result", "desktop", (app_session_id) => ({
      outcome: input.outcome,
      error_code: input.errorCode,
      duration_ms: boundedDuration(input.durationMs),
      app_session_id,
      failure_stage: input.failureStage,
      startup_mode: input.startupMode,
    }));
    this.#save();
  }

  /** The crash is on the disk when this returns. The next start reports it: this process may have no time left. */
  recordCrash({ component, errorCode, reason, signature = "unknown" }: DesktopCrashInput): void {
    const session = this.#activeSession();
    if (!session || session.crash) return;
    const time = this.#observe(session).last_observed_at_ms;
    const { telemetryAppVersion } = this.#deps;
    this.#save({
      crash: {
        component,
        error_code: errorCode,
        error_fingerprint: crashFingerprint(component, errorCode, reason, signature, telemetryAppVersion),
        occurred_at_utc: utcTimestampFromMs(time),
        runtime_ms: boundedDuration(time - session.started_at_ms),
      },
    });
  }

  recordUpdateResult(input: DesktopUpdateResultInput): void {
    this.#emit("update_result", "updater", (app_session_id) => ({
      outcome: input.outcome,
      error_code: input.errorCode,
      duration_ms: boundedDuration(input.durationMs),
      app_session_id,
      update_stage: input.updateStage,
      old_version: input.oldVersion,
      new_version: input.newVersion,
      result: input.result,
    }));
  }

  markUpdateHandoff(newVersion: string): void {
    const session = this.#activeSession();
    if (session && this.#files) this.#updates.markHandoff(this.#files, session, newVersion);
  }

  clearUpdateHandoff(): void {
    this.#files?.removeUpdate();
  }

  setForeground(isForeground: boolean): void {
    this.#isForeground = isForeground;
    if (this.#activeSession() && this.#performance.setForeground(isForeground)) this.#save();
  }

  beginStall(): void {
    if (this.#activeSession() && this.#performance.beginStall()) this.#save();
  }

  endStall(): void {
    if (!this.#activeSession()) return;
    this.#performance.endStall();
    this.#save();
  }

  recordMonitoredRequest(durationMs: number): void {
    if (!this.#activeSession()) return;
    const isSlow = this.#performance.recordMonitoredRequest(durationMs);
    this.#requestsSinceCheckpoint += 1;
    if (!isSlow && this.#requestsSinceCheckpoint < REQUESTS_PER_CHECKPOINT) return;
    this.#requestsSinceCheckpoint = 0;
    this.#save();
  }

  get #isStartSuccess(): boolean {
    return this.#session?.app_start_result?.outcome === "success";
  }

  /** Whether a write may go on. Not when the session that it belongs to has just been ended. */
  #isAllowed(): boolean {
    const { isAllowed, isNew } = this.#checkConsent();
    return isAllowed && !isNew;
  }

  /** Asks what the user allows right now. A new grant ends the session of the last one. */
  #checkConsent(): { readonly isAllowed: boolean; readonly isNew: boolean } {
    const paths = this.#deps.runtimeGate.isOpen ? this.#paths : null;
    const consent = paths && this.#resolve(paths);
    if (!consent?.enabled) {
      this.#performance.pause();
      return { isAllowed: false, isNew: false };
    }
    const generation = `${consent.noticeVersion}\n${consent.consentedAtUtc ?? "unified"}`;
    const isNew = this.#generation !== null && this.#generation !== generation;
    // First, so that the old session may still write its end.
    this.#generation = generation;
    if (isNew) this.#endSession();
    this.#performance.resume(this.#isForeground);
    return { isAllowed: true, isNew };
  }

  #resolve({ consentMirrorPath }: TelemetryPaths) {
    return resolveMirroredConsent(consentMirrorPath, "reliability", this.#deps.environment);
  }

  /**
   * Ends the session before the profile's telemetry moves. It is reported only when the user allows that in the old and in the
   * new place.
   */
  #leave(next: TelemetryPaths): void {
    if (this.#session && this.#resolve(next).enabled && this.#isAllowed()) this.#endSession();
    if (!this.#session) return;
    this.#forget(this.#session);
    this.#session = null;
    this.#sessionId = randomUUID();
  }

  /** Ends the session in order, though the application goes on. What cannot be told now waits for a later start. */
  #endSession(): void {
    const session = this.#session;
    const files = this.#files;
    this.#session = null;
    this.#sessionId = randomUUID();
    if (!session || !files) return;
    const ended: DesktopReliabilitySessionMarker = {
      ...session,
      ...this.#observe(session),
      clean_exit: true,
      // A start that is still under way is told by the next session.
      app_start_result_emitted: session.app_start_result_emitted || !session.app_start_result,
    };
    if (!files.writeSession(ended)) return this.#forget(session);
    const name = files.setAside(ended);
    if (name) reportSession(files, ended, { name });
  }

  /** Removes the marker when the end could not be written: the next start would take that for a crash. A real crash stays. */
  #forget({ app_session_id, crash }: DesktopReliabilitySessionMarker): void {
    const isOurs = this.#files?.readSession()?.app_session_id === app_session_id;
    if (isOurs && !crash) this.#files?.removeSession();
  }

  #activeSession(): DesktopReliabilitySessionMarker | null {
    if (this.#isFinished || !this.#checkConsent().isAllowed) return null;
    if (!this.#session) this.#ensureSession();
    return this.#session;
  }

  /** Reports what earlier sessions have left, and begins one unless it runs. */
  #ensureSession(): void {
    const files = this.#files;
    if (this.#isFinished || !files || !this.#checkConsent().isAllowed) return;
    reportEarlierSessions(files, this.#sessionId);
    if (this.#session) {
      this.#save();
      this.#reportStart();
      this.#updates.recover(files, this.#sessionId);
      return;
    }
    const earlier = files.readSession();
    if (earlier && earlier.app_session_id !== this.#sessionId) {
      const name = files.setAside(earlier);
      // The marker is the only copy of that session, and must not be overwritten.
      if (!name) return;
      reportSession(files, earlier, { name });
    }
    this.#updates.recover(files, this.#sessionId, earlier);
    this.#begin(files);
  }

  #begin(files: ReliabilityFiles): void {
    const { clock, deviceId, processStartedAtMs, telemetryAppVersion } = this.#deps;
    const now = clock.wall();
    this.#performance.reset(this.#isForeground);
    this.#requestsSinceCheckpoint = 0;
    const session: DesktopReliabilitySessionMarker = {
      schema_version: 4,
      device_id: deviceId(),
      marker_kind: "desktop_reliability_session",
      app_session_id: this.#sessionId,
      app_version: telemetryAppVersion,
      started_at_ms: now,
      last_observed_at_ms: now,
      crash_event_id: randomUUID(),
      recovered_performance_event_id: randomUUID(),
      app_start_event_id: randomUUID(),
      app_start_started_at_ms: Math.min(processStartedAtMs, now),
      app_start_stage: this.#startStage,
      app_start_result: null,
      app_start_result_emitted: this.#isStartDecided,
      crash: null,
      crash_detected_emitted: false,
      clean_exit: false,
      performance_summary_emitted: false,
      consent_generation: this.#generation,
      gateway_turn_counts_applied: false,
      performance: emptyPerformanceSnapshot(),
    };
    if (files.writeSession(session)) this.#session = session;
  }

  /** Time without consent is not observed. */
  #observe({ last_observed_at_ms }: DesktopReliabilitySessionMarker) {
    const now = this.#performance.isPaused ? 0 : this.#deps.clock.wall();
    return {
      last_observed_at_ms: Math.max(last_observed_at_ms, now),
      performance: this.#performance.snapshot(),
    };
  }

  /**
   * Keeps what has changed of the session, with the time and the counts of now. When the disk refuses, it is kept in memory only.
   */
  #save(change: Partial<DesktopReliabilitySessionMarker> = {}): boolean {
    if (!this.#session || !this.#files) return false;
    this.#session = { ...this.#session, ...this.#observe(this.#session), ...change };
    return this.#files.writeSession(this.#session);
  }

  #reportStart(): void {
    const session = this.#session;
    if (!session?.app_start_result || session.app_start_result_emitted || !this.#files) return;
    const isTold = emitAppStartResult(this.#files, session);
    if (isTold && this.#session === session) this.#save({ app_start_result_emitted: true });
  }

  /** An event that is told now or never. */
  #emit(
    event_name: string,
    source: "desktop" | "updater",
    fields: (sessionId: string) => Readonly<Record<string, unknown>>,
  ): void {
    const session = this.#activeSession();
    if (!session) return;
    const { clock, telemetryAppVersion } = this.#deps;
    const head = {
      event_name,
      event_id: randomUUID(),
      occurred_at_utc: utcTimestampFromMs(clock.wall()),
      source,
      app_version: telemetryAppVersion,
      device_id: session.device_id,
    };
    this.#files?.emit(head, fields(session.app_session_id));
  }
}
