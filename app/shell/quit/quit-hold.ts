import type { ChildProcess } from "node:child_process";
import type { DesktopExitPhase } from "../../core/exit-state.ts";
import { messageOf } from "../../core/message-of.ts";
import type { CloseToken } from "../../core/writer-admission.ts";
import { hasGatewayProcessExited } from "../../gateway/gateway-children.ts";
import {
  loadLaunchedGatewayRecord,
  readVerifiedDesktopGatewayActivity,
} from "../../gateway/ownership/desktop-gateway-ownership.ts";
import { DesktopQuitConfirmation, type QuitActivityState } from "../../gateway/stop/quit-budget.ts";
import type { Refusable } from "../../platform/events.ts";
import type { AppWindow } from "../../platform/windows.ts";
import type { DesktopQuitDeps } from "./quit-deps.ts";
import type { DesktopQuitDialogDecision } from "./quit-dialog.ts";

const ACTIVITY_TIMEOUT_MS = 1000;
/** A terminal that closes, or a signal to a whole group, may arrive twice at once. */
const REPEATED_SIGNAL_MS = 1000;

/** What one held quit, or one held close of the main window, has done so far. */
interface Held {
  readonly closeWindow: AppWindow | null;
  /** The lock on the writers, but only when this quit or close has taken it itself. */
  admission: CloseToken | null;
  waitedForWriters: boolean;
  retryQuit: boolean;
  /** When the user was asked. */
  askedAt: number;
  decision: DesktopQuitDialogDecision | null;
  /** Aborts when the answer is "Quit" to this question and all that follow. */
  readonly insisted: AbortController;
}

/**
 * Holds a quit until the user has agreed to what it would interrupt: one question for running tasks and open pages
 * together. Only then the writers are locked out and awaited, and the pages closed. Declined, everything is as before.
 */
export class QuitHold {
  readonly #deps: DesktopQuitDeps;
  readonly #setAppExitPhase: (phase: DesktopExitPhase, reason: string) => void;
  readonly #confirmation = new DesktopQuitConfirmation();
  #held: Held | null = null;
  #wantsExit = false;
  /** The user agreed: the next quit passes. */
  quitConfirmed = false;
  quitConfirmationPromise: Promise<void> | null = null;
  /** A signal asked for the quit: tasks drain as they always did, and only open pages need consent. */
  quitFromSignal = false;
  /** The user wants the application to come back after this quit. */
  startsAgain = false;
  /** The quit's lock on the profile's writers. */
  quitWriterAdmission: CloseToken | null = null;

  constructor(deps: DesktopQuitDeps, setAppExitPhase: (phase: DesktopExitPhase, reason: string) => void) {
    this.#deps = deps;
    this.#setAppExitPhase = setAppExitPhase;
  }

  /** A signal that comes while the user has the question says "Quit" to it; the first one does when nobody can answer. */
  hearSignal(): void {
    this.quitFromSignal = true;
    const sinceQuestion = this.#deps.clock.monotonic() - (this.#held?.askedAt ?? Number.POSITIVE_INFINITY);
    if (this.#deps.isUnattended || sinceQuestion >= REPEATED_SIGNAL_MS) this.#held?.insisted.abort();
  }

  /** Every child that lives, or may have left task processes behind. */
  ownedChildren(): ChildProcess[] {
    const { cleanup, stop } = this.#deps.gateway;
    return [
      ...new Set([
        ...stop.liveLifecycleOwnedGatewayProcesses(),
        ...cleanup.gatewayProcessCleanupContexts.keys(),
      ]),
    ];
  }

  /** Answers whether the quit has to wait; an accepted one is requested again. With a window, that window is closing. */
  holdQuitForTaskConfirmation(event: Refusable, closeWindow: AppWindow | null = null): boolean {
    const { isUnattended, surfaces, writers } = this.#deps;
    if (this.quitConfirmed) return false;
    if (this.quitConfirmationPromise) {
      event.refuse();
      if (!closeWindow) this.#wantsExit = true;
      return true;
    }
    const hasTasks = !this.quitFromSignal && this.ownedChildren().length > 0;
    if (!closeWindow && !hasTasks && !surfaces.hasBrowserTabs && writers.activeCount === 0) return false;

    event.refuse();
    this.#wantsExit = !closeWindow;
    const held = this.#hold(closeWindow, (own) => this.#confirm(own));
    if (this.quitFromSignal && isUnattended) held.insisted.abort();
    return true;
  }

  /**
   * Asks what a quit asks, for an update, which ends the application in another way. Answers whether it may; nothing is closed
   * here. A quit that comes meanwhile gets the same answer.
   */
  async askBeforeLeaving(): Promise<boolean> {
    const { application, surfaces } = this.#deps;
    if (this.quitConfirmationPromise || this.#isOvertaken()) return false;
    let isAgreed = false;
    this.#hold(null, async (held) => {
      await surfaces.closeBrowserTabs({
        confirm: async ({ tabCount }) => {
          isAgreed = (await this.#isAgreed(held, tabCount)) && !this.#isOvertaken();
          return false;
        },
        insisted: held.insisted.signal,
      });
      if (!isAgreed) this.#abandon(held);
      // By then the update is on its way: the quit waits for it, and comes back when the update fails.
      else if (this.#wantsExit) setImmediate(() => application.quit());
    });
    await this.quitConfirmationPromise;
    return isAgreed;
  }

  /** While this question is open, every other quit and close is refused. */
  #hold(closeWindow: AppWindow | null, question: (held: Held) => Promise<void>): Held {
    const { application, log } = this.#deps;
    const held: Held = {
      closeWindow,
      admission: null,
      waitedForWriters: false,
      retryQuit: false,
      askedAt: Number.POSITIVE_INFINITY,
      decision: null,
      insisted: new AbortController(),
    };
    this.#held = held;
    this.quitConfirmationPromise = question(held)
      .catch((error: Error) => {
        this.#abandon(held);
        log("quit_confirmation_failed", { error: error.message });
      })
      .finally(() => {
        this.quitConfirmationPromise = null;
        this.#held = null;
        this.#wantsExit = false;
        if (held.retryQuit) application.quit();
      });
    return held;
  }

  /** Another operation has decided about the exit in the meantime. */
  #isOvertaken(): boolean {
    const { exit } = this.#deps;
    return exit.systemSessionEnding || exit.updateApplying || exit.isQuitting;
  }

  async #confirm(held: Held): Promise<void> {
    const { application, exit, log, surfaces } = this.#deps;
    const isClosed = await surfaces.closeBrowserTabs({
      confirm: ({ tabCount }) => this.#decide(held, tabCount),
      insisted: held.insisted.signal,
    });
    if (!isClosed) {
      this.#abandon(held);
      log("quit_cancelled_by_user");
    } else if (exit.systemSessionEnding || exit.updateApplying) {
      this.#abandon(held);
    } else {
      this.quitConfirmed = true;
      log("quit_confirmed");
      application.quit();
    }
  }

  /** Whether the pages may be closed, and the application with them. */
  async #decide(held: Held, tabCount: number): Promise<boolean> {
    const { departure, writers } = this.#deps;
    const { closeWindow } = held;
    if (this.#isOvertaken()) return false;
    // A launch that hands over from now on would soon find nothing there, so it is told to wait.
    departure.note("quitting");
    const isAccepted = await this.#isAgreed(held, tabCount);
    const mayGoOn = () => !this.#isOvertaken() && !closeWindow?.isDestroyed;
    if (!mayGoOn()) return false;
    const { decision } = held;
    if (decision?.remember && decision.response !== "cancel") {
      await this.#rememberCloseBehavior(decision.response === "background" ? "background" : "quit");
      if (!mayGoOn()) return false;
    }
    if (decision?.response === "background") {
      this.#stayInBackground(held);
      return false;
    }
    if (!isAccepted) return false;
    departure.note("quitting");
    this.#lockWritersOut(held);
    if (writers.activeCount > 0) await this.#awaitWriters(held);
    return !this.#isOvertaken();
  }

  #stayInBackground(held: Held): void {
    const { exit, mainWindowClose } = this.#deps;
    const { closeWindow } = held;
    // A quit was requested meanwhile, and hiding the window is no answer to that.
    if (this.#wantsExit) held.retryQuit = true;
    else if (closeWindow && exit.phase === "running") mainWindowClose.hideMainWindow(closeWindow);
  }

  #lockWritersOut(held: Held): void {
    if (this.quitWriterAdmission) return;
    held.admission = this.#deps.writers.close("quit");
    this.quitWriterAdmission = held.admission;
  }

  #awaitWriters(held: Held): Promise<void> {
    const { log, writers } = this.#deps;
    held.waitedForWriters = true;
    this.#setAppExitPhase("deferred", "waiting for desktop writers");
    log("quit_deferred_for_profile_writer", { activeWriters: writers.activeCount });
    return writers.waitForAtMost(0);
  }

  /**
   * Whether the user agrees to the end of what runs. When nothing runs, the question is only about open tabs, or the close of the
   * main window.
   */
  #isAgreed(held: Held, tabCount: number): Promise<boolean> {
    const { clock, departure, exit, log } = this.#deps;
    return this.#confirmation.request({
      check: () => this.#checkActivity(),
      confirmWhenIdle: held.closeWindow !== null || tabCount > 0,
      confirm: async (activity) => {
        if (exit.systemSessionEnding || exit.updateApplying) return false;
        if (held.insisted.signal.aborted) return true;
        log("quit_confirmation_required", { activity });
        // The user may take long to answer. So a launch no longer waits, but shows them the question.
        departure.forget();
        held.askedAt = clock.monotonic();
        held.decision = await this.#ask(held, activity, tabCount);
        return held.decision.response === "confirm";
      },
    });
  }

  async #rememberCloseBehavior(mainWindowCloseBehavior: "background" | "quit"): Promise<void> {
    try {
      await this.#deps.preferences.save({ mainWindowCloseBehavior });
    } catch (error) {
      this.#deps.log("desktop_preferences_save_failed", {
        error: messageOf(error),
      });
    }
  }

  #ask(
    { closeWindow, insisted: { signal: insisted } }: Held,
    activity: QuitActivityState,
    tabCount: number,
  ): Promise<DesktopQuitDialogDecision> {
    const { dialog, mainWindowClose, text, windows } = this.#deps;
    const parent = closeWindow ?? windows.currentMainWindow() ?? windows.currentOnboardingWindow();
    if (parent?.isMinimized) parent.restore();
    parent?.show();
    if (closeWindow)
      return mainWindowClose.promptForMainWindowClose(closeWindow, activity, tabCount, insisted);
    const pages = tabCount > 0 ? text("quit.pagesDetail").replace("{count}", String(tabCount)) : "";
    return dialog.showDesktopQuitConfirmation({
      parent,
      insisted,
      title: text("quit.title"),
      ...(activity === "idle"
        ? { message: pages, detail: "" }
        : { message: text(`quit.${activity}`), detail: pages }),
      keepRunning: text("quit.keepRunning"),
      confirm: text("quit.confirm"),
    });
  }

  async #checkActivity(): Promise<QuitActivityState> {
    if (this.quitFromSignal) return "idle";
    const answers = await Promise.all(this.ownedChildren().map((child) => this.#activityOf(child)));
    if (answers.some((activeCount) => activeCount !== null && activeCount > 0)) return "active";
    return answers.every((activeCount) => activeCount === 0) ? "idle" : "unknown";
  }

  /** How many tasks the child runs; null when that is unknown. */
  async #activityOf(child: ChildProcess): Promise<number | null> {
    const { children, cleanup, connection } = this.#deps.gateway;
    const exited = hasGatewayProcessExited(child);
    if (exited) await cleanup.joinRunningCleanup(child);
    const retainedScope = cleanup.gatewayProcessCleanupContexts.has(child);
    const record = exited ? null : await loadLaunchedGatewayRecord(children.ownershipContexts.get(child));
    const isAtRest = exited && !retainedScope;
    const answer = record
      ? await readVerifiedDesktopGatewayActivity(record, ACTIVITY_TIMEOUT_MS)
      : isAtRest
        ? ({ kind: "ok", activeCount: 0 } as const)
        : ({ kind: "unreachable" } as const);
    const activeCount = answer.kind === "ok" ? answer.activeCount : null;
    this.#deps.log("quit_gateway_activity_checked", {
      pid: child.pid ?? null,
      kind: answer.kind,
      activeCount,
      ownershipMatched: exited ? null : record !== null,
      retainedScope,
      exited,
      gatewayStatus: connection.gatewayState.status,
    });
    return activeCount;
  }

  /** Takes back what this confirmation did, and nothing that another operation did meanwhile. */
  #abandon(held: Held): void {
    const { departure, exit, writers } = this.#deps;
    departure.forget();
    if (held.admission && held.admission === this.quitWriterAdmission) {
      const isHeldElsewhere = writers.hasOtherOwner(held.admission);
      writers.reopen(held.admission);
      this.quitWriterAdmission = null;
      if (!isHeldElsewhere && !exit.isQuitting && !exit.updateApplying) {
        if (held.waitedForWriters) this.#endWriterWait();
      }
    }
    // Windows may go on after all, and then no quit is wanted any more.
    if (exit.systemSessionEnding || (!this.#isOvertaken() && exit.phase === "running")) {
      this.quitConfirmed = false;
      this.quitFromSignal = false;
      this.startsAgain = false;
    }
  }

  #endWriterWait(): void {
    const { exit, sessionEnd } = this.#deps;
    if (exit.systemSessionEnding) {
      // If Windows goes on after all, the quit that waited is not there any more.
      if (sessionEnd.windowsSessionEndPreviousPhase === "deferred") {
        sessionEnd.windowsSessionEndPreviousPhase = "running";
      }
    } else if (exit.phase === "deferred") {
      this.#setAppExitPhase("running", "quit page snapshot changed while waiting for writers");
    }
  }
}
