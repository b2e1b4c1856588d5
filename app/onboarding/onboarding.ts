/*
 * Wires the set-up flow to the shell in two stages. The first function builds the flows object
 * from callbacks that make the window, compose the page's address and move the focus. The second
 * takes that object, adds saving and connection testing, and returns the handlers for the page's
 * calls. Both work on the flows' `active` entry: probing, saving and cancelling read it afresh at
 * each call, since it can change between calls.
 */
import type { DesktopAccounts } from "../account/desktop-accounts.ts";
import type { Handlers } from "../bridge/register.ts";
import type { Ground } from "../core/ground.ts";
import { desktopLocaleChoice } from "../core/languages.ts";
import { messageOf } from "../core/message-of.ts";
import type { Platform } from "../platform/platform.ts";
import type { AppWindow } from "../platform/windows.ts";
import type { GatewayRuntimes } from "../profile/recovery/gateway-runtime.ts";
import { UnansweredSetupFile } from "../profile/settings/unanswered-setup.ts";
import { onboardingDefaults } from "./onboarding-defaults.ts";
import { OnboardingFlows } from "./onboarding-flows.ts";
import { onboardingHtml } from "./onboarding-page.ts";
import { type OnboardingProbeResult, onboardingSaveFailure } from "./onboarding-results.ts";
import { OnboardingSave, type OnboardingSaveDeps } from "./onboarding-save.ts";
import { createOnboardingWindow } from "./onboarding-window.ts";
import type { PendingSetups } from "./pending-setup.ts";
import { ProviderProbe } from "./provider-probe.ts";

export interface OnboardingFlowRooms {
  readonly accounts: Pick<DesktopAccounts, "observeWindow">;
  readonly appIconPath: string;
  readonly pagesDir: string;
  /** Where the user gets an account. */
  readonly registerUrl: string;
  readonly pendingSetups: PendingSetups;
  /** Asked when a window opens or closes. */
  windows(): {
    currentMainWindow(): AppWindow | null;
    focusMainWindow(): boolean;
    focusOnboardingWindow(): boolean;
  };
}

/** Made before the gateway and the windows, which ask for the runs. */
export function createOnboardingFlows(
  ground: Ground,
  platform: Platform,
  { accounts, appIconPath, pagesDir, pendingSetups, registerUrl, windows }: OnboardingFlowRooms,
): OnboardingFlows {
  const { locale } = ground;
  return new OnboardingFlows({
    ...ground,
    unansweredSetup: new UnansweredSetupFile(ground.profiles),
    // Called through an arrow, so that the method keeps `pendingSetups` as its `this`.
    loadPendingMigrationProviderSetup: () => pendingSetups.loadPendingMigrationProviderSetup(),
    createWindow: () => {
      const window = createOnboardingWindow(platform, {
        title: locale.text("window.onboarding"),
        icon: appIconPath,
        parent: windows().currentMainWindow(),
        registerUrl,
      });
      // The account side observes the window before the flows receive it, and so before they can
      // load a page into it.
      accounts.observeWindow(window);
      return window;
    },
    pageAddress: async (prefill) => {
      // Read when the address is asked for, so a language changed after start-up still reaches the
      // page.
      const own = { locale: locale.current, platform: platform.application.platform, registerUrl, prefill };
      const page = await onboardingHtml(pagesDir, own);
      // The encoding is needed: a bare `#` in the markup would begin the fragment and cut the
      // document off there, whereas `%23` stays part of it.
      return `data:text/html;charset=utf-8,${encodeURIComponent(page)}`;
    },
    // `windows()` is called at each use and not once above, because the flows exist before the
    // windows do.
    focusMainWindow: () => windows().focusMainWindow(),
    focusOnboardingWindow: () => windows().focusOnboardingWindow(),
  });
}

export interface OnboardingRooms
  extends Pick<
    OnboardingSaveDeps,
    "gateway" | "imported" | "pendingSetups" | "refreshPrimaryRecovery" | "settings" | "telemetry"
  > {
  readonly accounts: OnboardingSaveDeps["accounts"] & Pick<DesktopAccounts, "useModels">;
  readonly onboarding: OnboardingFlows;
  readonly runtimes: GatewayRuntimes;
  readonly secrets: OnboardingSaveDeps["secrets"];
}

/** What the set-up page can do: test, save, go on with the account, go on without, and leave. */
export function createOnboarding(ground: Ground, { application }: Platform, rooms: OnboardingRooms) {
  const { locale } = ground;
  const { accounts, onboarding } = rooms;
  // Only the container is taken out here. Destructuring `active` at this point would fix the
  // handlers to whatever flow there was at start-up.
  const { flows } = onboarding;
  const save = new OnboardingSave({
    ...ground,
    ...rooms,
    packaged: application.isPackaged,
    flows,
    completeOnboardingFlow: (flow, credential) => onboarding.completeOnboardingFlow(flow, credential),
    abandonOnboardingFlow: (flow, error, closeWindow) =>
      onboarding.abandonOnboardingFlow(flow, error, closeWindow),
  });
  const probe = new ProviderProbe({ ...ground, ...rooms });
  // A running test ends with the window that would show its result; the next line does the same
  // when the application leaves.
  onboarding.windowOpened.listen((window) => window.closed.listen(() => probe.end()));
  ground.leaving.join({ id: "connection test", leave: () => probe.end() });
  /**
   * Keeps the language that the user has chosen on the page, also when they save nothing else. Without a choice, the application
   * goes on following the system.
   */
  const keepLanguage = (choice: unknown) => {
    // If the system's language is current and the page sends that same one, nothing is applied, as
    // applying it would turn a followed language into a chosen one.
    if (desktopLocaleChoice(choice) !== locale.current) locale.applyChoice(choice);
  };
  // `satisfies` checks the names and signatures against `Handlers`, yet leaves the type exact, so
  // callers see just the handlers defined here.
  const handlers = {
    getOnboardingDefaults: () => onboardingDefaults,
    probeOnboarding: async (_call, payload) => {
      // Stricter than saving: an active flow in any state but `editing` is refused too.
      if (flows.active?.state !== "editing") return unavailable("No trusted onboarding is in progress.");
      try {
        // The `await` matters: without it, a rejected probe would pass by the `catch` and reach
        // the page as an error instead of a result.
        return await probe.run(payload);
      } catch (error) {
        return unavailable(messageOf(error) || "Configuration verification failed.");
      }
    },
    saveOnboarding: async (_call, payload) => {
      // Read once, so that the check and the request concern the same flow.
      const { active } = flows;
      return active ? save.request(active, payload) : INACTIVE;
    },
    completeAccountOnboarding: async (call, language) => {
      // When the account cannot be used, the page stays as it is.
      await accounts.useModels();
      // Asked again after the wait, during which the call may have lost its standing. In that case
      // neither the language nor the flow is touched, though the answer is still `ok`.
      if (call.isStillTrusted()) {
        keepLanguage(language);
        onboarding.declineActiveFlow();
      }
      return { ok: true };
    },
    skipOnboarding: (_call, language) => {
      keepLanguage(language);
      onboarding.skipActiveFlow();
      return { ok: true };
    },
    cancelOnboarding: () => {
      // Without an active flow there is nothing to abandon, but the application quits all the
      // same.
      const { active } = flows;
      if (active)
        onboarding.abandonOnboardingFlow(active, new Error("Pellowmarsh setup was cancelled."), true);
      application.quit();
      return { ok: true };
    },
  } satisfies Partial<Handlers>;
  return { handlers };
}

const INACTIVE = onboardingSaveFailure("onboarding_inactive", "No trusted onboarding is in progress.");

/**
 * The latency is 0 also when a probe had started and then threw, so it is no measurement.
 */
function unavailable(message: string): OnboardingProbeResult {
  return { ok: false, failureKind: "unavailable", message, latencyMs: 0 };
}
