import { type Clock, systemClock } from "../../core/clock.ts";
import type { DesktopGatewayQuitResult } from "../ownership/desktop-gateway-ownership.ts";

const DESKTOP_QUIT_CLEANUP_MS = 10_000;
export const DESKTOP_QUIT_TERMINATION_MS = 5000;

export type BudgetWait<T> = { readonly completed: true; readonly value: T } | { readonly completed: false };

/** These timers keep the process alive: a quit must reach its end also when nothing else does. */
const LASTING = { keepsProcessAlive: true } as const;

/**
 * The time of one quit, shared by all that take part in it: until the clean-up deadline they are asked to finish, until
 * the total deadline they are terminated. The deadlines only ever move earlier, and every wait moves with them.
 */
export class DesktopQuitBudget {
  readonly #clock: Clock;
  readonly #cleanupEnded = new AbortController();
  readonly #disposal = new AbortController();
  readonly #rearmings = new Set<() => void>();
  #cancelTimer: () => void = () => {};
  readonly terminationMs: number;
  readonly startedAt: number;
  cleanupDeadline: number;
  totalDeadline: number;

  constructor(
    cleanupMs = DESKTOP_QUIT_CLEANUP_MS,
    terminationMs = DESKTOP_QUIT_TERMINATION_MS,
    clock: Clock = systemClock,
  ) {
    this.#clock = clock;
    this.terminationMs = terminationMs;
    this.startedAt = clock.monotonic();
    this.cleanupDeadline = this.startedAt + cleanupMs;
    this.totalDeadline = this.cleanupDeadline + terminationMs;
    this.#armTimer();
  }

  /** Aborts at the clean-up deadline. */
  get signal(): AbortSignal {
    return this.#cleanupEnded.signal;
  }

  /** Aborts only on disposal. */
  get disposalSignal(): AbortSignal {
    return this.#disposal.signal;
  }

  get elapsedMs(): number {
    return Math.max(0, this.#clock.monotonic() - this.startedAt);
  }

  get remainingCleanupMs(): number {
    return Math.max(0, Math.floor(this.cleanupDeadline - this.#clock.monotonic()));
  }

  get remainingTotalMs(): number {
    return Math.max(0, Math.floor(this.totalDeadline - this.#clock.monotonic()));
  }

  tighten(cleanupMs: number, totalMs = cleanupMs + this.terminationMs): void {
    const now = this.#clock.monotonic();
    this.totalDeadline = Math.min(this.totalDeadline, now + Math.max(0, totalMs));
    this.cleanupDeadline = Math.min(this.cleanupDeadline, this.totalDeadline, now + Math.max(0, cleanupMs));
    if (this.remainingCleanupMs === 0) this.#cleanupEnded.abort();
    this.#armTimer();
    for (const rearm of [...this.#rearmings]) rearm();
  }

  cleanup<T>(work: T | Promise<T>): Promise<BudgetWait<T>> {
    return this.wait(work, () => this.remainingCleanupMs);
  }

  termination<T>(work: T | Promise<T>): Promise<BudgetWait<T>> {
    return this.wait(work, () => this.remainingTotalMs);
  }

  /** Work that has already finished wins, also after the deadline. When the work fails, so does this. */
  wait<T>(work: T | Promise<T>, remaining: () => number): Promise<BudgetWait<T>> {
    return new Promise((resolve, reject) => {
      let cancel = () => {};
      const end = () => {
        cancel();
        this.#rearmings.delete(arm);
      };
      const arm = () => {
        cancel();
        const onDeadline = () => {
          end();
          resolve({ completed: false });
        };
        cancel = this.#clock.after(remaining(), onDeadline, LASTING);
      };
      this.#rearmings.add(arm);
      arm();
      Promise.resolve(work).then(
        (value) => {
          end();
          resolve({ completed: true, value });
        },
        (error) => {
          end();
          reject(error);
        },
      );
    });
  }

  /** Ends the budget, and with it all work that listens to the disposal. */
  dispose(): void {
    this.#cancelTimer();
    this.#cleanupEnded.abort();
    this.#disposal.abort();
  }

  #armTimer(): void {
    this.#cancelTimer();
    if (this.#disposal.signal.aborted) return;
    this.#cancelTimer = this.#clock.after(this.remainingCleanupMs, () => this.#cleanupEnded.abort(), LASTING);
  }
}

export interface QuitGatewayOptions {
  readonly budget: DesktopQuitBudget;
  hasExited(): boolean;
  requestQuit(remainingCleanupMs: number): Promise<DesktopGatewayQuitResult>;
  /** How an older runtime, which knows no quit request, is drained. */
  legacyDrain(): Promise<boolean>;
  waitForExit(remainingMs: number): Promise<boolean>;
  terminate(remainingTotalMs: number): Promise<boolean>;
  /** Whether everything that the gateway had started has gone with it. */
  confirmExit?(remainingTotalMs: number): Promise<boolean>;
  onLegacyDrain(): void;
  onTerminating(): void;
}

/** Asks one gateway to quit, waits as long as it announced, then terminates it. True only when it is provably gone. */
export async function quitGatewayWithinBudget(options: QuitGatewayOptions): Promise<boolean> {
  const { budget, hasExited } = options;
  const isConfirmed = async () => {
    if (!options.confirmExit) return true;
    const confirmation = await budget.termination(options.confirmExit(budget.remainingTotalMs));
    return confirmation.completed && confirmation.value && hasExited();
  };
  if (hasExited()) return isConfirmed();

  const askedAt = budget.elapsedMs;
  const request = await budget.cleanup(options.requestQuit(budget.remainingCleanupMs));
  const answer = request.completed ? request.value : null;
  if (answer?.kind === "rejected") return false;
  if (answer?.kind === "unsupported") {
    options.onLegacyDrain();
    return options.legacyDrain();
  }
  if (answer?.kind === "quit_accepted") {
    // The gateway's clock has run since it answered, at most for the whole round trip.
    const roundTripMs = budget.elapsedMs - askedAt;
    budget.tighten(answer.remainingMs - roundTripMs, answer.totalRemainingMs - roundTripMs);
  }
  if (hasExited()) return isConfirmed();
  const exit = await budget.cleanup(options.waitForExit(budget.remainingCleanupMs));
  if ((exit.completed && exit.value) || hasExited()) return isConfirmed();

  options.onTerminating();
  const termination = await budget.termination(options.terminate(budget.remainingTotalMs));
  return termination.completed && termination.value && hasExited() && (await isConfirmed());
}

export type QuitActivityState = "active" | "idle" | "unknown";

export interface QuitConfirmationRequest {
  check(): Promise<QuitActivityState>;
  readonly confirmWhenIdle: boolean;
  confirm(state: QuitActivityState): Promise<boolean>;
}

/** Lets one question stand at a time: a request that comes meanwhile gets the same answer. */
export class DesktopQuitConfirmation {
  #pending: Promise<boolean> | null = null;

  request(options: QuitConfirmationRequest): Promise<boolean> {
    this.#pending ??= this.#ask(options).finally(() => {
      this.#pending = null;
    });
    return this.#pending;
  }

  async #ask({ check, confirmWhenIdle, confirm }: QuitConfirmationRequest): Promise<boolean> {
    await Promise.resolve();
    const state = await check();
    return state === "idle" && !confirmWhenIdle ? true : confirm(state);
  }
}
