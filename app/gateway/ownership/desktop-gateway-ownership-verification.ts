import { resolve } from "node:path";
import { type Clock, sleep, systemClock } from "../../core/clock.ts";
import { isProcessAlive } from "../../core/process-alive.ts";
import {
  type DesktopGatewayOwnershipDiagnostic,
  type DesktopGatewayOwnershipLoadResult,
  type DesktopGatewayOwnershipRecord,
  loadDesktopGatewayOwnershipRecord,
  verifyDesktopGatewayOwnershipDetailed,
} from "./desktop-gateway-ownership.ts";
import {
  desktopGatewayStartIdentityConflict,
  desktopProcessStartIdentity,
} from "./process-start-identity.ts";

const IDENTITY_READY_TIMEOUT_MS = 45_000;
const POLL_INTERVAL_MS = 250;
const CHALLENGE_TIMEOUT_MS = 750;
const RECORD_BUDGETS_PER_DIRECTORY = 8;

export type UnprovenReason =
  "record_missing" | "record_invalid" | "record_replaced" | "process_exited" | "pid_recycled" | "deadline";

export interface OwnershipVerificationOptions {
  readonly clock?: Clock;
  onPidRecycled?(record: DesktopGatewayOwnershipRecord): void;
  /** Once for every poll that ends unproven. */
  onVerificationFailed?(
    record: DesktopGatewayOwnershipRecord,
    diagnostic: DesktopGatewayOwnershipDiagnostic,
    reason: UnprovenReason,
  ): void;
  verify?(record: DesktopGatewayOwnershipRecord): Promise<DesktopGatewayOwnershipDiagnostic>;
  load?(ownershipDir: string): Promise<DesktopGatewayOwnershipLoadResult>;
  processMayStillBeAlive?(pid: number): boolean;
  processStartIdentity?(pid: number): Promise<string | null>;
}

/** The time in which one exact record can be proven, for all callers together. It never gets more while the application runs. */
interface RecordBudget {
  readonly deadline: number;
  poll: Promise<boolean> | null;
}

interface Recovery {
  readonly recordKey: string;
  readonly completion: Promise<void>;
}

function directoryKey(ownershipDir: string): string {
  const path = resolve(ownershipDir);
  return process.platform === "win32" ? path.toLowerCase() : path;
}

/** Every field counts: a record that replaced another is a new one, even when it reuses the process id or the port. */
function keyOf(ownershipDir: string, record: DesktopGatewayOwnershipRecord): string {
  const fields = Object.entries(record).sort(([one], [other]) => (one < other ? -1 : 1));
  return JSON.stringify([directoryKey(ownershipDir), fields]);
}

/**
 * Finds out whether the gateway that a record describes still lives and is ready, with one poll at a time for each exact
 * record, and runs at most one recovery in each ownership directory. No earlier result is ever used as authority.
 */
export class DesktopGatewayOwnershipVerificationCoordinator {
  readonly #options: OwnershipVerificationOptions;
  readonly #clock: Clock;
  readonly #load: (ownershipDir: string) => Promise<DesktopGatewayOwnershipLoadResult>;
  readonly #budgets = new Map<string, RecordBudget>();
  readonly #budgetCounts = new Map<string, number>();
  readonly #recoveries = new Map<string, Recovery>();

  constructor(options: OwnershipVerificationOptions = {}) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
    this.#load = options.load ?? loadDesktopGatewayOwnershipRecord;
  }

  /** True when the record's instance was proven within the record's time. Callers at the same time share one poll. */
  verifyWhenReady(ownershipDir: string, record: DesktopGatewayOwnershipRecord): Promise<boolean> {
    const budget = this.#budgetOf(ownershipDir, record);
    budget.poll ??= this.#pollUntilReady(ownershipDir, record, budget.deadline).finally(() => {
      budget.poll = null;
    });
    return budget.poll;
  }

  /**
   * Runs the operation if the record still lies on disk when its turn comes. A second call for the same record joins the first.
   */
  async runRecovery(
    ownershipDir: string,
    target: DesktopGatewayOwnershipRecord,
    operation: (record: DesktopGatewayOwnershipRecord) => Promise<void>,
  ): Promise<void> {
    const directory = directoryKey(ownershipDir);
    const recordKey = keyOf(ownershipDir, target);
    for (;;) {
      const running = this.#recoveries.get(directory);
      if (!running) break;
      if (running.recordKey === recordKey) return running.completion;
      // Its failure belongs to the other record.
      await running.completion.catch(() => {});
    }
    const recover = async () => {
      const { record } = await this.#load(ownershipDir);
      if (record && keyOf(ownershipDir, record) === recordKey) await operation(record);
    };
    const completion = recover().finally(() => this.#recoveries.delete(directory));
    this.#recoveries.set(directory, { recordKey, completion });
    return completion;
  }

  #budgetOf(ownershipDir: string, record: DesktopGatewayOwnershipRecord): RecordBudget {
    const key = keyOf(ownershipDir, record);
    const known = this.#budgets.get(key);
    if (known) return known;
    const directory = directoryKey(ownershipDir);
    const count = this.#budgetCounts.get(directory) ?? 0;
    // Records that keep replacing each other get one challenge each, but no more memory and no fresh wait.
    if (count >= RECORD_BUDGETS_PER_DIRECTORY) return { deadline: this.#clock.monotonic(), poll: null };
    const budget = { deadline: this.#clock.monotonic() + IDENTITY_READY_TIMEOUT_MS, poll: null };
    this.#budgets.set(key, budget);
    this.#budgetCounts.set(directory, count + 1);
    return budget;
  }

  /** The challenge comes first, also when the time is over: an orphan may have become ready since an earlier poll gave up. */
  async #pollUntilReady(
    ownershipDir: string,
    record: DesktopGatewayOwnershipRecord,
    deadline: number,
  ): Promise<boolean> {
    const verify =
      this.#options.verify ??
      ((candidate) => verifyDesktopGatewayOwnershipDetailed(candidate, CHALLENGE_TIMEOUT_MS));
    for (let isFirst = true; ; isFirst = false) {
      const diagnostic = await verify(record);
      if (diagnostic.ok) return true;
      const reason = await this.#reasonToGiveUp(ownershipDir, record, deadline, isFirst);
      if (reason) {
        if (reason === "pid_recycled") this.#options.onPidRecycled?.(record);
        this.#options.onVerificationFailed?.(record, diagnostic, reason);
        return false;
      }
      await sleep(this.#clock, Math.min(POLL_INTERVAL_MS, deadline - this.#clock.monotonic()));
    }
  }

  async #reasonToGiveUp(
    ownershipDir: string,
    record: DesktopGatewayOwnershipRecord,
    deadline: number,
    probesStartIdentity: boolean,
  ): Promise<UnprovenReason | null> {
    const found = await this.#load(ownershipDir);
    if (!found.record) return `record_${found.status}`;
    if (keyOf(ownershipDir, found.record) !== keyOf(ownershipDir, record)) return "record_replaced";
    if (!(this.#options.processMayStillBeAlive ?? isProcessAlive)(record.pid)) return "process_exited";
    if (probesStartIdentity) {
      const live = await (this.#options.processStartIdentity ?? desktopProcessStartIdentity)(record.pid);
      if (desktopGatewayStartIdentityConflict(record.start_identity, live)) return "pid_recycled";
    }
    return this.#clock.monotonic() >= deadline ? "deadline" : null;
  }
}
