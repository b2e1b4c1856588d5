import type { Clock } from "../core/clock.ts";
import type { DesktopUpdateResultInput } from "../telemetry/reports.ts";

export interface UpdateReportsDeps {
  readonly application: { readonly version: string };
  readonly clock: Clock;
  readonly telemetry: { recordUpdateResult(result: DesktopUpdateResultInput): void };
}

type End = Partial<Pick<DesktopUpdateResultInput, "errorCode" | "newVersion" | "result">>;

export type UpdateReport = (outcome: DesktopUpdateResultInput["outcome"], end: End) => void;

/** Times a check, a download or an installation. Answers a function that reports how it ended; only the first report counts. */
export function beginUpdateReport(
  { application, clock, telemetry }: UpdateReportsDeps,
  updateStage: DesktopUpdateResultInput["updateStage"],
): UpdateReport {
  const startedAt = clock.wall();
  let isReported = false;
  return (outcome, { errorCode = null, newVersion = null, result = null }) => {
    if (isReported) return;
    isReported = true;
    const durationMs = Math.max(0, clock.wall() - startedAt);
    const oldVersion = application.version;
    telemetry.recordUpdateResult({
      outcome,
      durationMs,
      updateStage,
      errorCode,
      oldVersion,
      newVersion,
      result,
    });
  };
}
