import { isDeepStrictEqual } from "node:util";
import type { AppWindow } from "../platform/windows.ts";
import type { DesktopCredential } from "../profile/credential/desktop-credential.ts";
import type { DesktopSettingsPayload } from "../profile/settings/settings-payload.ts";
import type { OnboardingSaveResult } from "./onboarding-results.ts";

/** One set-up window and its run. */
export interface OnboardingFlow {
  /** The profile's first start waits for this run, and goes on with what it has saved. */
  readonly isAwaitedByStart: boolean;
  /** Null once the window has closed. */
  window: AppWindow | null;
  /** The last two are final. */
  state: "editing" | "saving" | "completed" | "abandoned";
  /** Both are taken away when the run ends, so that it ends once. */
  resolve: ((credential: DesktopCredential | null) => void) | null;
  reject: ((error: unknown) => void) | null;
  /** These two are set from the start of a save until it has settled. */
  savePayload: DesktopSettingsPayload | null;
  savePromise: Promise<OnboardingSaveResult> | null;
  /** Set when the user has gone on during a save, and counts on it. Frees the writer slot that is held for that save. */
  finishLeftSave: (() => void) | null;
}

export type SaveRequest =
  | { readonly kind: "inactive" | "conflict" }
  | { readonly kind: "started" | "joined"; readonly result: Promise<OnboardingSaveResult> };

/**
 * Keeps the one active flow and its one save. A flow that is abandoned while it saves stays active until that save has
 * settled: no other window opens meanwhile, and nobody gets its result.
 */
export class OnboardingFlowCoordinator {
  #activeFlow: OnboardingFlow | null = null;

  get active(): OnboardingFlow | null {
    return this.#activeFlow;
  }

  /** False while another flow is active. */
  activate(flow: OnboardingFlow): boolean {
    if (this.#activeFlow || flow.state !== "editing") return false;
    this.#activeFlow = flow;
    return true;
  }

  isCurrent(flow: OnboardingFlow): boolean {
    return this.#activeFlow === flow;
  }

  canComplete(flow: OnboardingFlow): boolean {
    return this.isCurrent(flow) && flow.state === "saving";
  }

  /** False when the flow had ended before. */
  abandon(flow: OnboardingFlow): boolean {
    if (flow.state === "completed" || flow.state === "abandoned") return false;
    flow.state = "abandoned";
    if (!flow.savePromise) this.#release(flow);
    return true;
  }

  complete(flow: OnboardingFlow): boolean {
    if (!this.canComplete(flow)) return false;
    flow.state = "completed";
    this.#activeFlow = null;
    return true;
  }

  /** No window may open, and no gateway start, while an abandoned flow still writes the profile. Never fails. */
  async waitForAbandonedSave(): Promise<void> {
    const flow = this.#activeFlow;
    if (flow?.state !== "abandoned" || !flow.savePromise) return;
    await flow.savePromise.catch(() => {});
    this.#release(flow);
  }

  /**
   * Starts the save, or joins the running one when it saves the same. `perform` runs right after this turn and before any
   * other event, so a second request always finds the first.
   */
  requestSave(
    flow: OnboardingFlow,
    payload: DesktopSettingsPayload,
    perform: () => Promise<OnboardingSaveResult>,
  ): SaveRequest {
    if (!this.isCurrent(flow)) return { kind: "inactive" };
    if (flow.savePromise) {
      return isDeepStrictEqual(payload, flow.savePayload)
        ? { kind: "joined", result: flow.savePromise }
        : { kind: "conflict" };
    }
    if (flow.state !== "editing") return { kind: "inactive" };
    flow.state = "saving";
    const result = Promise.resolve()
      .then(perform)
      .finally(() => {
        flow.savePromise = null;
        flow.savePayload = null;
        if (flow.state === "abandoned") this.#release(flow);
      });
    flow.savePayload = payload;
    flow.savePromise = result;
    return { kind: "started", result };
  }

  #release(flow: OnboardingFlow): void {
    if (this.#activeFlow === flow) this.#activeFlow = null;
  }
}
