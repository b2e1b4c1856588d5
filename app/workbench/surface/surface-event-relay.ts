import type { DesktopLog } from "../../core/desktop-log.ts";
import type { NativeWorkbenchSurfaceEvent } from "./surface-events.ts";

export interface SurfaceEventRelayDeps {
  readonly log: DesktopLog;
  readonly platform: NodeJS.Platform;
  readonly telemetry: { recordRendererCrash(reason: string): void };
  /** Sends to the main window while it shows the Control UI and no foreign gateway has taken the place of ours. */
  sendToControlUi(event: NativeWorkbenchSurfaceEvent): void;
}

const FAILURE_REASONS = [
  "unresponsive",
  "owner-unresponsive",
  "clean-exit",
  "abnormal-exit",
  "killed",
  "crashed",
  "oom",
  "launch-failed",
  "integrity-failure",
];

/** Writes down how surfaces fail, and passes every event on to the Control UI. */
export function relaySurfaceEvent(event: NativeWorkbenchSurfaceEvent, deps: SurfaceEventRelayDeps): void {
  if (event.type === "error" || event.type === "crashed") {
    const { platform } = deps;
    deps.log("native_workbench_surface_failed", {
      platform,
      type: event.type,
      reason: nativeWorkbenchFailureReason(event),
    });
  }
  // When the main window hangs, its surfaces only look crashed: the Control UI has to make them anew.
  if (event.type === "crashed" && event.detail.reason !== "owner-unresponsive") {
    deps.telemetry.recordRendererCrash(event.detail.reason);
  }
  deps.sendToControlUi(event);
}

/** One of a few fixed words, so that the log never repeats what a page or the engine said. */
function nativeWorkbenchFailureReason(event: NativeWorkbenchSurfaceEvent): string {
  if (event.type === "error") return "load-failed";
  const reason = event.type === "crashed" ? event.detail.reason : "";
  return FAILURE_REASONS.includes(reason) ? reason : "unknown";
}
