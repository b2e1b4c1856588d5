import { mkdirSync } from "node:fs";
import type { Clock } from "../../core/clock.ts";
import type { Departure } from "../../core/departure.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import type { DesktopLocale } from "../../core/locale.ts";
import type { Platform } from "../../platform/platform.ts";
import {
  createDesktopActivationRequest,
  type DesktopActivationRequest,
  disposeDesktopActivationRequest,
  hasDesktopActivationAcknowledgement,
} from "./activation-receipts.ts";

const LOCK_DEADLINE_MS = 5000;
/** Longer than a quit takes, also when it has to kill what does not end by itself. */
const DEPARTURE_DEADLINE_MS = 20_000;
/** The holder hears of each failed request; looking for the receipt costs it nothing. */
const REQUEST_SPACING_MS = 400;
const POLL_SPACING_MS = 50;

export interface InstanceLockDeps {
  readonly platform: Pick<Platform, "application" | "instance" | "dialogs">;
  readonly clock: Clock;
  readonly log: DesktopLog;
  readonly startupLog: DesktopLog;
  readonly locale: DesktopLocale;
  readonly departure: Departure;
  /** The links that this launch was started with. */
  readonly deepLinkArguments: readonly string[];
  /** Stands still without an event loop: before the application is ready, no promise would settle. */
  sleepBlocking(milliseconds: number): void;
  handedOver(): void;
}

/** Makes this the one running application, or hands over to the one that runs. */
export class InstanceLock {
  readonly #deps: InstanceLockDeps;
  #isAcknowledged = false;
  #hasHandedLinksOver = false;

  constructor(deps: InstanceLockDeps) {
    this.#deps = deps;
  }

  /**
   * Blocks for five seconds, and for twenty when the running instance says that it is leaving; and for longer when the
   * platform waits for one that does not answer.
   */
  acquireSingleInstanceLockWithRetry(): boolean {
    const { clock, deepLinkArguments, platform } = this.#deps;
    const request = deepLinkArguments.length === 0 ? createDesktopActivationRequest(clock) : null;
    try {
      return this.#acquire(request);
    } finally {
      if (request) disposeDesktopActivationRequest(platform.application.userDataDir, request);
    }
  }

  #acquire(request: DesktopActivationRequest | null): boolean {
    const { platform, clock, departure, log, startupLog } = this.#deps;
    const data = request ? { desktopActivation: { ...request } } : undefined;
    const startedAt = clock.monotonic();
    let wasLeaving = false;
    for (let attempt = 1; ; attempt++) {
      if (attempt > 1 && this.#sawReceipt(request, attempt)) return false;
      this.#letFolderGo(startedAt + DEPARTURE_DEADLINE_MS);
      if (platform.instance.requestInstanceLock(data)) {
        departure.holdsInstance();
        startupLog("single_instance_lock_acquired", { attempt });
        return true;
      }
      const isLeaving = departure.read() !== null;
      // An instance that is leaving would lose the link.
      if (!request && !isLeaving) {
        // The failed request has already handed the links over.
        this.#hasHandedLinksOver = true;
        log("single_instance_deep_link_forwarded", { attempt });
        return false;
      }
      // The running instance stays after all, or another launch was faster: there is a window again that can be shown.
      if (wasLeaving && !isLeaving) return this.acquireSingleInstanceLockWithRetry();
      wasLeaving = isLeaving;
      const deadline = startedAt + (isLeaving ? DEPARTURE_DEADLINE_MS : LOCK_DEADLINE_MS);
      if (clock.monotonic() >= deadline) {
        log("single_instance_lock_unavailable", { attempt });
        return false;
      }
      const next = Math.min(clock.monotonic() + REQUEST_SPACING_MS, deadline);
      if (this.#seesReceiptBefore(next, request, attempt)) return false;
    }
  }

  #seesReceiptBefore(end: number, request: DesktopActivationRequest | null, attempt: number): boolean {
    const { clock } = this.#deps;
    while (clock.monotonic() < end) {
      if (this.#sawReceipt(request, attempt)) return true;
      this.#deps.sleepBlocking(Math.min(POLL_SPACING_MS, Math.max(1, end - clock.monotonic())));
    }
    return false;
  }

  /**
   * The lock of a folder that is about to be deleted would go with it, and so would everything that this launch writes
   * there.
   */
  #letFolderGo(deadline: number): void {
    const { clock, departure, platform } = this.#deps;
    if (!departure.isFolderGoing) return;
    while (departure.isFolderGoing && clock.monotonic() < deadline) {
      this.#deps.sleepBlocking(POLL_SPACING_MS);
    }
    mkdirSync(platform.application.userDataDir, { recursive: true, mode: 0o700 });
  }

  #sawReceipt(request: DesktopActivationRequest | null, attempt: number): boolean {
    const { platform, clock, log } = this.#deps;
    const { userDataDir } = platform.application;
    if (!request || !hasDesktopActivationAcknowledgement(userDataDir, request, clock)) return false;
    this.#isAcknowledged = true;
    log("single_instance_activation_accepted", { attempt });
    return true;
  }

  /** Ends this launch: the running application has taken over, or the user learns that it could not be shown. */
  async leaveToExistingInstance(): Promise<void> {
    const { platform, log, locale, deepLinkArguments } = this.#deps;
    const deepLinkHandoff = deepLinkArguments.length > 0;
    const event = this.#isAcknowledged ? "launch_forwarded_to_existing_instance" : "launch_aborted_lock_held";
    log(event, { deepLinkHandoff });
    if (this.#hasHandedLinksOver || this.#isAcknowledged) this.#deps.handedOver();
    else {
      locale.settleBeforeReady();
      try {
        const title = locale.text("launch.alreadyRunningTitle");
        await platform.dialogs.showErrorBox(title, locale.text("launch.alreadyRunningMessage"));
      } catch {
        // The log says what happened.
      }
    }
    platform.application.quit();
  }
}

/** Stops the thread, and with it everything else of this process. */
export function sleepBlocking(milliseconds: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds);
}
