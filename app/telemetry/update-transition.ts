import { randomUUID } from "node:crypto";
import type { Clock } from "../core/clock.ts";
import type { ReliabilityFiles } from "./reliability-files.ts";
import { type DesktopReliabilitySessionMarker, utcTimestampFromMs } from "./session-marker.ts";
import type { DesktopUpdateTransitionMarker, PersistedUpdateResult } from "./update-marker.ts";
import { boundedDuration, isSafeTelemetryVersion } from "./value-forms.ts";

export interface UpdateTransitionDeps {
  readonly clock: Pick<Clock, "wall">;
  readonly appVersion: string;
  readonly processStartedAtMs: number;
}

/**
 * Follows an update over the restart that it brings: one process hands over, and a later one tells whether the new version
 * runs, and whether it became ready.
 */
export class UpdateTransition {
  readonly #deps: UpdateTransitionDeps;
  /** A process can have several sessions. What any of them began is still under way. */
  readonly #ownSessions = new Set<string | null>();

  constructor(deps: UpdateTransitionDeps) {
    this.#deps = deps;
  }

  markHandoff(files: ReliabilityFiles, session: DesktopReliabilitySessionMarker, newVersion: string): void {
    if (!isSafeTelemetryVersion(newVersion)) return;
    files.writeUpdate({
      schema_version: 2,
      device_id: session.device_id,
      marker_kind: "desktop_update_transition",
      status: "handoff",
      source_app_session_id: session.app_session_id,
      restart_app_session_id: null,
      install_event_id: randomUUID(),
      restart_event_id: randomUUID(),
      old_version: this.#deps.appVersion,
      new_version: newVersion,
      handoff_at_ms: this.#deps.clock.wall(),
      restart_started_at_ms: null,
      install_result: null,
      install_result_emitted: false,
      restart_result: null,
      restart_result_emitted: false,
    });
  }

  /** Takes up what an earlier process has left. `previous` is the session that ended before this one. */
  recover(
    files: ReliabilityFiles,
    sessionId: string,
    previous: DesktopReliabilitySessionMarker | null = null,
  ): void {
    this.#ownSessions.add(sessionId);
    const marker = files.readUpdate();
    if (!marker) return;
    const { install_result, restart_app_session_id, restart_result, status } = marker;
    if (!install_result) {
      if (this.#ownSessions.has(marker.source_app_session_id)) return;
      this.#keep(files, this.#judgeInstallation(marker, sessionId));
    } else if (status === "installed" && !restart_result && !this.#ownSessions.has(restart_app_session_id)) {
      const isKnown = previous?.app_session_id === restart_app_session_id;
      const endedAt = isKnown ? previous?.last_observed_at_ms : marker.restart_started_at_ms;
      this.#keep(files, {
        ...marker,
        restart_result: {
          outcome: "fail",
          error_code: "restart_not_ready",
          completed_at_ms: endedAt ?? install_result.completed_at_ms,
          app_session_id: restart_app_session_id ?? sessionId,
        },
      });
    } else this.#report(files, marker);
  }

  /** The restarted application has become ready, or never will. */
  finishRestart(files: ReliabilityFiles, isReady: boolean): void {
    const marker = files.readUpdate();
    const session = marker?.restart_app_session_id;
    if (!session || marker.status !== "installed" || marker.restart_result) return;
    if (!this.#ownSessions.has(session)) return;
    this.#keep(files, {
      ...marker,
      restart_result: {
        outcome: isReady ? "success" : "fail",
        error_code: isReady ? null : "restart_not_ready",
        completed_at_ms: this.#deps.clock.wall(),
        app_session_id: session,
      },
    });
  }

  #judgeInstallation(
    marker: DesktopUpdateTransitionMarker,
    sessionId: string,
  ): DesktopUpdateTransitionMarker {
    const { appVersion, processStartedAtMs } = this.#deps;
    const isInstalled = appVersion === marker.new_version;
    const result: Omit<PersistedUpdateResult, "app_session_id"> = {
      outcome: isInstalled ? "success" : "fail",
      error_code: isInstalled ? null : "version_unchanged",
      completed_at_ms: processStartedAtMs,
    };
    return {
      ...marker,
      status: isInstalled ? "installed" : "handoff",
      restart_app_session_id: sessionId,
      restart_started_at_ms: processStartedAtMs,
      install_result: { ...result, app_session_id: marker.source_app_session_id },
      restart_result: isInstalled ? null : { ...result, app_session_id: sessionId },
    };
  }

  #keep(files: ReliabilityFiles, marker: DesktopUpdateTransitionMarker): void {
    if (files.writeUpdate(marker)) this.#report(files, marker);
  }

  /** Tells what is known and was not told. The marker goes when nothing is left to tell. */
  #report(files: ReliabilityFiles, found: DesktopUpdateTransitionMarker): void {
    let marker = found;
    const keep = (change: Partial<DesktopUpdateTransitionMarker>) => {
      marker = { ...marker, ...change };
      return files.writeUpdate(marker);
    };
    const { handoff_at_ms, install_result, restart_result, restart_started_at_ms } = marker;
    if (install_result && !marker.install_result_emitted) {
      const told = emitUpdateResult(files, marker, "install", install_result, handoff_at_ms);
      if (!told || !keep({ install_result_emitted: true })) return;
    }
    if (restart_result && !marker.restart_result_emitted) {
      const told = emitUpdateResult(files, marker, "restart", restart_result, restart_started_at_ms);
      if (!told || !keep({ restart_result_emitted: true })) return;
    }
    if (marker.install_result_emitted && marker.restart_result_emitted) files.removeUpdate();
  }
}

function emitUpdateResult(
  files: ReliabilityFiles,
  marker: DesktopUpdateTransitionMarker,
  update_stage: "install" | "restart",
  { app_session_id, completed_at_ms, error_code, outcome }: PersistedUpdateResult,
  startedAt: number | null,
): boolean {
  const { device_id, new_version, old_version, status } = marker;
  const head = {
    event_name: "update_result",
    event_id: update_stage === "install" ? marker.install_event_id : marker.restart_event_id,
    occurred_at_utc: utcTimestampFromMs(completed_at_ms),
    source: "updater",
    // Not the version of this process: a later one, perhaps of another version, may have to tell it again.
    app_version: status === "installed" ? new_version : old_version,
    device_id,
  } as const;
  return files.emit(head, {
    outcome,
    error_code,
    duration_ms: boundedDuration(completed_at_ms - (startedAt ?? completed_at_ms)),
    app_session_id,
    update_stage,
    old_version,
    new_version,
    result: null,
  });
}
