import type { StartupFailureCode } from "../core/boot-state.ts";
import type { Clock } from "../core/clock.ts";
import { messageOf } from "../core/message-of.ts";
import { startupFailureCode } from "../core/startup-error.ts";
import type { DesktopAppStartResultInput, DesktopGatewayStartResultInput } from "./reports.ts";
import type {
  AppStartErrorCode,
  AppStartStage,
  GatewayFailureStage,
  GatewayStartErrorCode,
  GatewayStartupMode,
} from "./telemetry-words.ts";

/** What the caller knows of a failed start. It counts more than the error. */
export interface AppStartFailure {
  readonly stage: AppStartStage;
  readonly errorCode: AppStartErrorCode;
}

/** One start of a gateway, over all its tries. */
export interface GatewayStartTelemetryAttempt {
  startedAt: number | null;
  mode: GatewayStartupMode | null;
  stage: GatewayFailureStage;
  /** What the last try is known to have failed with. */
  errorCodeHint: GatewayStartErrorCode | null;
  finished: boolean;
}

export interface StartReportsDeps {
  readonly clock: Pick<Clock, "wall">;
  readonly processStartedAtMs: number;
  readonly reliability: {
    observeAppStartStage(stage: AppStartStage): void;
    recordAppStartResult(result: DesktopAppStartResultInput): void;
    recordGatewayStartResult(result: DesktopGatewayStartResultInput): void;
  };
  readonly growth: { recordFirstAppReady(): void };
}

interface FailureKind {
  readonly outcome: "fail" | "timeout" | "cancel";
  readonly app: AppStartErrorCode;
  readonly gateway: GatewayStartErrorCode;
}

function kind(
  outcome: FailureKind["outcome"],
  gateway: GatewayStartErrorCode,
  app: AppStartErrorCode = gateway,
) {
  return { outcome, app, gateway };
}

/** Failures that have a code are told by it. Their words are for people, and may change. */
const BY_CODE: Readonly<Partial<Record<StartupFailureCode, FailureKind>>> = {
  keychain_unavailable: kind("fail", "internal_error", "keychain_unavailable"),
  profile_in_use: kind("fail", "spawn_failed", "profile_in_use"),
  gateway_not_ready: kind("timeout", "health_timeout"),
  gateway_port_lost: kind("fail", "spawn_failed"),
  runtime_missing: kind("fail", "runtime_unavailable"),
  profile_timed_out: kind("timeout", "internal_error"),
  application_moved: kind("fail", "internal_error"),
};

const CANCELLED = /superseded|cancelled/i;
const BY_WORDS: readonly (readonly [RegExp, FailureKind])[] = [
  [CANCELLED, kind("cancel", "startup_cancelled")],
  [/ownership|unverified listener/i, kind("fail", "ownership_unverified")],
  [/did not become healthy|is not healthy/i, kind("timeout", "health_timeout")],
  [/control ui did not become reachable/i, kind("timeout", "control_ui_timeout")],
  [/gateway failed to start|gateway exited|port is already in use/i, kind("fail", "spawn_failed")],
];

function kindOf(failure: unknown): FailureKind | undefined {
  const code = startupFailureCode(failure);
  if (code) return BY_CODE[code] ?? kind("fail", "internal_error");
  const words = messageOf(failure);
  return BY_WORDS.find(([pattern]) => pattern.test(words))?.[1];
}

/** Turns what the start of the application and of its gateways tell into the closed words of their events. */
export class StartReports {
  readonly #deps: StartReportsDeps;
  #stage: AppStartStage = "profile";
  #isAppStartRecorded = false;
  /** The gateway start that is under way. */
  gatewayStartTelemetryAttempt: GatewayStartTelemetryAttempt | null = null;

  constructor(deps: StartReportsDeps) {
    this.#deps = deps;
  }

  observeAppStartStage(stage: AppStartStage): void {
    this.#stage = stage;
    this.#deps.reliability.observeAppStartStage(stage);
  }

  /** Called each time that the application becomes ready. Only the first result counts as that of the process's start. */
  finishAppStartSuccess(): void {
    this.#deps.growth.recordFirstAppReady();
    this.#recordAppStart({ outcome: "success", failureStage: null, errorCode: null });
  }

  finishAppStartFailure(failure: unknown, override?: AppStartFailure): void {
    const { outcome, app } = kindOf(failure) ?? this.#kindOfStage();
    this.#recordAppStart({
      outcome: override ? "fail" : outcome,
      failureStage: override?.stage ?? this.#stage,
      errorCode: override?.errorCode ?? app,
    });
  }

  #kindOfStage(): FailureKind {
    if (this.#stage === "gateway_start") return kind("fail", "runtime_unavailable");
    return kind("fail", "internal_error", this.#stage === "control_ui" ? "renderer_load_failed" : undefined);
  }

  #recordAppStart(result: Omit<DesktopAppStartResultInput, "durationMs">): void {
    if (this.#isAppStartRecorded) return;
    this.#isAppStartRecorded = true;
    const { processStartedAtMs, reliability } = this.#deps;
    reliability.recordAppStartResult({ ...result, durationMs: this.#since(processStartedAtMs) });
  }

  createGatewayStartTelemetryAttempt(): GatewayStartTelemetryAttempt {
    return { startedAt: null, mode: null, stage: "spawn", errorCodeHint: null, finished: false };
  }

  /** At each try. The time counts from the first. */
  beginGatewayStartTelemetry(mode: GatewayStartupMode, stage: GatewayFailureStage): void {
    const attempt = this.gatewayStartTelemetryAttempt;
    if (!attempt || attempt.finished) return;
    attempt.startedAt ??= this.#deps.clock.wall();
    Object.assign(attempt, { mode, stage, errorCodeHint: null });
  }

  advanceGatewayStartTelemetry(stage: GatewayFailureStage, hint?: GatewayStartErrorCode): void {
    const attempt = this.gatewayStartTelemetryAttempt;
    if (!attempt || attempt.finished || attempt.startedAt === null) return;
    attempt.stage = stage;
    if (hint) attempt.errorCodeHint = hint;
  }

  /** Without a failure it was a success. */
  finishGatewayStartTelemetry(attempt: GatewayStartTelemetryAttempt, failure?: unknown): void {
    const { finished, mode, stage, startedAt } = attempt;
    if (finished || startedAt === null || mode === null) return;
    attempt.finished = true;
    const failed = failure === undefined ? null : classifyGatewayStartFailure(attempt, failure);
    this.#deps.reliability.recordGatewayStartResult({
      outcome: failed?.outcome ?? "success",
      durationMs: this.#since(startedAt),
      failureStage: failed && stage,
      errorCode: failed?.gateway ?? null,
      startupMode: mode,
    });
  }

  #since(time: number): number {
    return Math.max(0, this.#deps.clock.wall() - time);
  }
}

/**
 * A start that was cancelled is no failure, whatever went wrong on the way. Otherwise the hint counts more than the error's
 * words.
 */
function classifyGatewayStartFailure(
  { errorCodeHint }: GatewayStartTelemetryAttempt,
  failure: unknown,
): Pick<FailureKind, "outcome" | "gateway"> {
  if (errorCodeHint && !CANCELLED.test(messageOf(failure))) {
    const isTimeout = errorCodeHint === "health_timeout" || errorCodeHint === "control_ui_timeout";
    return { outcome: isTimeout ? "timeout" : "fail", gateway: errorCodeHint };
  }
  return kindOf(failure) ?? kind("fail", "internal_error");
}
