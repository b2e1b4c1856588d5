import { type Clock, inTime } from "../core/clock.ts";
import type { DesktopLog } from "../core/desktop-log.ts";
import type { ExitState } from "../core/exit-state.ts";
import { Signal } from "../core/signal.ts";
import type { DesktopWriterAdmission } from "../core/writer-admission.ts";
import type { AppWindow } from "../platform/windows.ts";
import type { MigrationProviderPrefill } from "../profile/credential/credential-store.ts";
import type { DesktopCredential } from "../profile/credential/desktop-credential.ts";
import type { UnansweredSetupFile } from "../profile/settings/unanswered-setup.ts";
import { type OnboardingFlow, OnboardingFlowCoordinator } from "./onboarding-flow-coordinator.ts";

/** How long after the end of its load a window may take to report that it has closed. */
const CLOSING_MS = 500;

export interface OnboardingFlowsDeps {
  readonly clock: Clock;
  readonly log: DesktopLog;
  readonly exit: ExitState;
  readonly writers: Pick<DesktopWriterAdmission, "begin" | "closed">;
  readonly unansweredSetup: Pick<UnansweredSetupFile, "write">;
  loadPendingMigrationProviderSetup(): Promise<MigrationProviderPrefill | null>;
  createWindow(): AppWindow;
  /** The page as one address. */
  pageAddress(prefill: MigrationProviderPrefill | null): Promise<string>;
  focusMainWindow(): void;
  focusOnboardingWindow(): void;
}

/**
 * Opens the set-up window and ends its runs, each exactly once: with the saved credential, with null when the user goes on
 * without, or with an error. Set-up is always optional: no start fails because of it.
 */
export class OnboardingFlows {
  readonly flows = new OnboardingFlowCoordinator();
  /** Null once the window has closed. */
  onboardingWindow: AppWindow | null = null;
  /** Raised for each new window, before it has its page. */
  readonly windowOpened = new Signal<AppWindow>();
  /** The profile that gets onboarding before its first gateway. */
  freshOnboardingProfileKey: string | null = null;
  /** The profile whose user is still to be invited once the Control UI is ready. */
  onboardingPromptProfileKey: string | null = null;
  /** Set by an applied reset of the settings. */
  forceOnboardingOnNextStartup = false;
  /** The user has saved or put off the set-up. Then they aren't asked again each time that the gateway comes back. */
  hasAnswered = false;
  readonly #deps: OnboardingFlowsDeps;

  constructor(deps: OnboardingFlowsDeps) {
    this.#deps = deps;
  }

  async runOnboarding(isAwaitedByStart = false): Promise<DesktopCredential | null> {
    await this.flows.waitForAbandonedSave();
    const prefill = await this.#deps.loadPendingMigrationProviderSetup();
    return new Promise((resolve, reject) => {
      const flow: OnboardingFlow = {
        isAwaitedByStart,
        window: null,
        state: "editing",
        resolve,
        reject,
        savePayload: null,
        savePromise: null,
        finishLeftSave: null,
      };
      if (!this.flows.activate(flow)) {
        this.#deps.focusOnboardingWindow();
        return reject(new Error("Pellowmarsh setup is already in progress."));
      }
      this.#open(flow, prefill).catch((error: Error) => this.abandonOnboardingFlow(flow, error, true));
    });
  }

  async #open(flow: OnboardingFlow, prefill: MigrationProviderPrefill | null): Promise<void> {
    const window = this.#deps.createWindow();
    flow.window = window;
    this.onboardingWindow = window;
    window.readyToShow.listen(() => {
      if (flow.window !== window || window.isDestroyed || flow.state === "abandoned") return;
      window.show();
      window.focus();
    });
    window.closed.listen(() => {
      if (this.onboardingWindow === window) this.onboardingWindow = null;
      flow.window = null;
      if (flow.state === "completed" || flow.state === "abandoned") return;
      // A window that goes with the application is no answer: the next start asks again.
      if (this.#deps.exit.isStaying) this.#noteAnswer();
      this.dismissOnboardingFlow(flow);
    });
    const closed = new Promise<void>((resolve) => window.closed.listen(resolve));
    this.windowOpened.raise(window);
    const address = await this.#deps.pageAddress(prefill);
    if (window.isDestroyed) return;
    await window.page.load(address).catch(async (error: Error) => {
      // Closing ends the load too, and is an answer of the user.
      await inTime(this.#deps.clock, CLOSING_MS, closed, () => {});
      if (!window.isDestroyed) throw error;
    });
  }

  /** Ends the run without a result. A save that is under way goes on, and frees the place for the next window. */
  dismissOnboardingFlow(flow: OnboardingFlow): void {
    const { resolve } = flow;
    flow.resolve = flow.reject = null;
    this.flows.abandon(flow);
    this.#closeAndEnter(flow);
    resolve?.(null);
  }

  /** The user goes on, perhaps during a save: when that takes long, the page tells them that they can. */
  skipActiveFlow(): void {
    const { active } = this.flows;
    this.declineActiveFlow();
    const { writers } = this.#deps;
    if (!active?.savePromise || writers.closed) return;
    // From now on a quit waits for the save: this user isn't asked again.
    const finish = writers.begin("save what the set-up has left");
    active.finishLeftSave = finish;
    active.savePromise.finally(finish).catch(() => {});
  }

  /** The user goes on without a model service of their own. */
  declineActiveFlow(): void {
    this.dismissActiveFlow();
    this.#noteAnswer();
  }

  /** For an operation that needs the profile to itself, and may have something new to ask for afterwards. */
  dismissActiveFlow(): void {
    this.hasAnswered = false;
    const { active } = this.flows;
    if (!active) return;
    active.finishLeftSave?.();
    active.finishLeftSave = null;
    this.dismissOnboardingFlow(active);
  }

  /** Ends the run with the error, unless it has ended before. */
  abandonOnboardingFlow(flow: OnboardingFlow, error: Error, closeWindow: boolean): void {
    if (!this.flows.abandon(flow)) return;
    const { reject } = flow;
    flow.resolve = flow.reject = null;
    if (closeWindow) flow.window?.close();
    reject?.(error);
  }

  /** False when nobody waits for the credential any more: a later start reads it from the disk. */
  completeOnboardingFlow(flow: OnboardingFlow, credential: DesktopCredential): boolean {
    if (!flow.window || flow.window.isDestroyed || !this.flows.complete(flow)) return false;
    const { resolve } = flow;
    flow.resolve = flow.reject = null;
    this.#noteAnswer();
    this.#closeAndEnter(flow);
    resolve?.(credential);
    return true;
  }

  #noteAnswer(): void {
    const { log, unansweredSetup } = this.#deps;
    this.hasAnswered = true;
    unansweredSetup
      .write(null)
      .catch((error: Error) => log("onboarding_answer_not_saved", { error: error.message }));
  }

  /** Closes the window and brings the application forward, also one that was hidden. */
  #closeAndEnter({ window }: OnboardingFlow): void {
    const enter = () => {
      const { exit } = this.#deps;
      // The main window may be half gone by then.
      if (!exit.isQuitting && exit.phase !== "committed") this.#deps.focusMainWindow();
    };
    if (!window || window.isDestroyed) return enter();
    // As long as the set-up window is there, it would get the focus itself.
    window.closed.listen(enter);
    window.close();
  }
}
