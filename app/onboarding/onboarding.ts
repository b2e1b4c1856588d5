import type { Handlers } from "../bridge/register.ts";
import type { AppWindow } from "../platform/windows.ts";

/** One run of the set-up window. */
export interface OnboardingFlow {
  /** Null once the window has closed. */
  readonly window: AppWindow | null;
  readonly state: "editing" | "saving" | "completed" | "abandoned";
}

/** Keeps the one active flow. */
export class OnboardingFlowCoordinator {
  readonly active: OnboardingFlow | null = null;

  isCurrent(flow: OnboardingFlow): boolean {
    return this.active === flow;
  }

  /** No gateway may start while an abandoned flow still writes the credential. */
  async waitForAbandonedSave(): Promise<void> {}
}

const NO_ONBOARDING = "Set up your model service in Settings.";

/**
 * The set-up of a fresh profile. There is no set-up window yet, so every profile counts as skipped: it starts
 * unconfigured, and the user connects a model service in the settings.
 */
export class Onboarding {
  readonly flows = new OnboardingFlowCoordinator();
  readonly onboardingWindow: AppWindow | null = null;
  /** The profile that gets onboarding before its first gateway. */
  freshOnboardingProfileKey: string | null = null;
  /** The profile whose user is still to be invited once the Control UI is ready. */
  onboardingPromptProfileKey: string | null = null;
  /** Set by an applied reset of the settings. */
  forceOnboardingOnNextStartup = false;

  /** Completes with the credential that the flow saved, or with null when it was closed without one. */
  async runOnboarding(): Promise<null> {
    await this.flows.waitForAbandonedSave();
    return null;
  }

  get handlers() {
    const refuse = () => {
      throw new Error(NO_ONBOARDING);
    };
    return {
      getOnboardingDefaults: refuse,
      probeOnboarding: refuse,
      saveOnboarding: refuse,
      completeAccountOnboarding: refuse,
      skipOnboarding: refuse,
      cancelOnboarding: refuse,
    } satisfies Partial<Handlers>;
  }
}
