import type { ExitState } from "../core/exit-state.ts";
import type { Application } from "../platform/application.ts";
import {
  normalizedCrashFingerprintReason,
  normalizedCrashFingerprintSignature,
} from "../telemetry/crash-words.ts";
import type { ShellProcess } from "./shell-process.ts";
import type { ShellTelemetry } from "./shell-telemetry.ts";

export interface CrashMonitorsDeps {
  readonly process: Pick<ShellProcess, "onUncaughtFailure">;
  readonly application: Pick<Application, "engineProcessGone">;
  readonly exit: ExitState;
  readonly telemetry: Pick<ShellTelemetry, "recordCrash">;
}

/** Counts crashes of this process and of the engine's. It observes only: what follows a failure stays as it is. */
export function watchCrashes({ process, application, exit, telemetry }: CrashMonitorsDeps): void {
  process.onUncaughtFailure((failure) =>
    telemetry.recordCrash({
      component: "desktop_main",
      errorCode: "uncaught_exception",
      reason: "uncaught_exception",
      signature: normalizedCrashFingerprintSignature(failure),
    }),
  );
  application.engineProcessGone.listen(({ type, reason }) => {
    if (exit.isQuitting || exit.phase === "committed" || reason === "clean-exit") return;
    const component =
      (["gpu", "utility"] as const).find((known) => known === type.toLowerCase()) ?? "unknown";
    telemetry.recordCrash({
      component,
      errorCode: "child_process_crashed",
      reason: normalizedCrashFingerprintReason(reason),
    });
  });
}
