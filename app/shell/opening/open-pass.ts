import type { Authority } from "../../core/authority.ts";
import type { DesktopBootPhase, StartupFailureCode } from "../../core/boot-state.ts";
import type { BootStatus } from "../../core/boot-status.ts";
import type { Clock } from "../../core/clock.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import type { DesktopLocaleId } from "../../core/languages.ts";
import { messageOf } from "../../core/message-of.ts";
import type { OpenAuthority } from "../../core/open-flow-authority.ts";
import { DesktopStartupError, startupFailureCode } from "../../core/startup-error.ts";
import type { StartupStageAttempt, StartupStages } from "../../core/startup-stages.ts";
import type { DesktopWriterAdmission } from "../../core/writer-admission.ts";
import { type GatewayChildren, hasGatewayProcessExited } from "../../gateway/gateway-children.ts";
import type { GatewayConnection } from "../../gateway/gateway-connection.ts";
import { GatewayReadinessTimeoutError } from "../../gateway/gateway-lifecycle.ts";
import type { GatewayState } from "../../gateway/gateway-state.ts";
import { GatewayStartSupersededError } from "../../gateway/start/start-authority.ts";
import { textsFor } from "../../src/page/boot-texts.ts";
import type { AppStartStage } from "../../telemetry/telemetry-words.ts";
import type { DesktopWindows } from "../desktop-windows.ts";
import type { MainDocuments } from "../main-documents.ts";
import type { ShellTelemetry } from "../shell-telemetry.ts";

export interface OpenPassDeps {
  readonly clock: Clock;
  readonly log: DesktopLog;
  readonly stages: StartupStages;
  readonly boot: BootStatus;
  readonly locale: { readonly current: DesktopLocaleId };
  readonly windows: DesktopWindows;
  readonly documents: MainDocuments;
  readonly writers: Pick<DesktopWriterAdmission, "untilOpen">;
  createMainWindow(): Promise<unknown>;
  /** Answers false after the boot page has taken the window, because the profile needs the user. */
  inspectActiveProfileBeforeStartup(): Promise<boolean>;

  readonly children: GatewayChildren;
  readonly connection: GatewayConnection;
  readonly gateway: {
    reuseHealthyGatewayState(authority: Authority): Promise<GatewayState | null>;
    ensureGatewayStarted(): Promise<GatewayState>;
    observeLateOwnedGatewayReadiness(): void;
  };
  readonly telemetry: Pick<
    ShellTelemetry,
    "syncDesktopConsentMirror" | "closeTelemetryGate" | "finishAppStartSuccess" | "finishAppStartFailure"
  >;
  readonly surfaces: { readonly hasBrowserTabs: boolean };
  readonly onboarding: {
    onboardingPromptProfileKey: string | null;
    readonly forceOnboardingOnNextStartup: boolean;
    readonly flows: { readonly active: object | null };
    runOnboarding(): Promise<unknown>;
  };
}

const FAILURE_STAGES: Readonly<Record<DesktopBootPhase, AppStartStage>> = {
  profile: "profile",
  "gateway-start": "gateway_start",
  "gateway-health": "gateway_health",
  control: "control_ui",
  ready: "ready",
};

/** The failures that the Control UI cannot help with. */
const BOOT_PAGE_CODES: readonly (StartupFailureCode | undefined)[] = [
  "credential_invalid",
  "credential_newer",
  "keychain_unavailable",
  "routing_invalid",
  "runtime_missing",
  "setup_record_invalid",
];

/** The word under which the reliability record keeps how far a start came. */
export function appStartFailureStage(phase: DesktopBootPhase): AppStartStage {
  return FAILURE_STAGES[phase];
}

/**
 * One attempt to bring the application up: window, profile, Control UI, gateway. It publishes nothing any more once a
 * newer request has taken its authority.
 */
export class OpenPass {
  readonly #deps: OpenPassDeps;
  readonly #showWindow: () => void;
  readonly #attempt: StartupStageAttempt;
  #authority: OpenAuthority;
  #hasSeenProfile = false;

  constructor(deps: OpenPassDeps, authority: OpenAuthority, showWindow: () => void) {
    this.#deps = deps;
    this.#authority = authority;
    this.#showWindow = showWindow;
    this.#attempt = deps.stages.begin();
  }

  async run(): Promise<void> {
    try {
      await this.#open();
    } catch (failure) {
      await this.#fail(failure);
    } finally {
      this.#deps.stages.finish(this.#attempt, "cancel", { reason: "startup_authority_changed" });
    }
  }

  async #open(): Promise<void> {
    await this.#deps.createMainWindow();
    if (!this.#authority.isCurrent()) return;
    this.#showWindow();
    // The operation that has closed the gate may be replacing the profile at this moment.
    await this.#deps.writers.untilOpen();
    if (!this.#authority.isCurrent()) return;
    const isProfileReady = await this.#inspectProfile();
    this.#hasSeenProfile = true;
    if (isProfileReady) await this.#syncConsentMirror();
    if (!this.#authority.isCurrent()) return;
    if (!isProfileReady) return this.#needRecovery();

    // Recovery may have put the boot page there, and the Control UI must be usable while the gateway comes up.
    await this.#deps.documents.loadDesktopRendererIntoCurrentWindow();
    if (await this.#obtainGateway()) this.#publishReady();
  }

  async #inspectProfile(): Promise<boolean> {
    const { clock, log, stages } = this.#deps;
    stages.observe("profile-inspect", { operation: "startup" });
    log("profile_inspect_started");
    const startedAt = clock.wall();
    const finished = (detail: object) =>
      log("profile_inspect_finished", { ...detail, durationMs: Math.max(0, clock.wall() - startedAt) });
    try {
      const ready = await this.#deps.inspectActiveProfileBeforeStartup();
      finished({ ready });
      return ready;
    } catch (failure) {
      finished({ ready: false, failed: true });
      throw failure;
    }
  }

  async #syncConsentMirror(): Promise<void> {
    const { log, telemetry } = this.#deps;
    try {
      await telemetry.syncDesktopConsentMirror();
    } catch (failure) {
      telemetry.closeTelemetryGate();
      log("desktop_telemetry_consent_preflight_failed", { error: messageOf(failure) || "unknown error" });
    }
  }

  #needRecovery(): void {
    const errorCode = "profile_recovery_required";
    this.#deps.telemetry.finishAppStartFailure(null, { stage: "profile", errorCode });
    this.#deps.stages.finish(this.#attempt, "fail", { errorCode });
  }

  /** Answers whether there is a gateway and this attempt still speaks for it. */
  async #obtainGateway(): Promise<boolean> {
    const { children, connection, gateway, onboarding } = this.#deps;
    const reusable = onboarding.forceOnboardingOnNextStartup
      ? null
      : await gateway.reuseHealthyGatewayState(this.#authority);
    if (!this.#authority.isCurrent()) return false;
    if (!reusable) await gateway.ensureGatewayStarted();

    // From here on the attempt ends with the gateway that it got.
    const { gatewayState } = connection;
    const { url, owned } = gatewayState;
    const child = owned ? children.current : null;
    const requested = this.#authority;
    const isSameChild = () => child !== null && children.current === child && !hasGatewayProcessExited(child);
    const isSameGateway = () =>
      gatewayState.url === url && gatewayState.owned === owned && (!owned || isSameChild());
    this.#authority = { ...requested, isCurrent: () => requested.isCurrent() && isSameGateway() };
    return this.#authority.isCurrent();
  }

  #publishReady(): void {
    const { boot, stages, telemetry } = this.#deps;
    stages.observe("websocket-connected", { boundary: "main-publication", observed: false });
    stages.observe("tool-ready", { boundary: "desktop-ready", observed: false });
    boot.sendBootStatus("ready");
    telemetry.finishAppStartSuccess();
    stages.finish(this.#attempt, "success");
    this.#inviteToOnboarding();
  }

  #inviteToOnboarding(): void {
    const { log, onboarding } = this.#deps;
    const isInvited = onboarding.onboardingPromptProfileKey === this.#authority.profileKey;
    if (!isInvited || onboarding.flows.active) return;
    onboarding.onboardingPromptProfileKey = null;
    onboarding.runOnboarding().catch(() => log("onboarding_invitation_unavailable"));
  }

  async #fail(failure: unknown): Promise<void> {
    const { boot, children, connection, documents, gateway, log, stages, telemetry, windows } = this.#deps;
    // A newer operation drives the gateway from here: nothing went wrong.
    if (!this.#authority.isCurrent() || failure instanceof GatewayStartSupersededError) return;
    const error = messageOf(failure);
    const isForBootPage = this.#belongsToBootPage(failure);
    const told = isForBootPage ? failure : this.#inWords(failure);
    if (connection.gatewayState.status !== "ready") {
      connection.transitionGatewayConnection({ status: "error", error: messageOf(told) });
    }
    log("desktop_open_failed", {
      profileKind: "primary",
      gatewayPid: children.current?.pid,
      gatewayStatus: connection.gatewayState.status,
      error,
    });
    if (isForBootPage) await documents.restoreMainWindowToBootPage();
    if (!this.#authority.isCurrent()) return;
    if (windows.currentMainWindow()) boot.sendBootError(told);
    telemetry.finishAppStartFailure(failure);
    stages.finish(this.#attempt, "fail", { error });
    if (failure instanceof GatewayReadinessTimeoutError) gateway.observeLateOwnedGatewayReadiness();
  }

  /** The Control UI has no words of its own for these, and the path of a missing part tells the user nothing. */
  #inWords(failure: unknown): unknown {
    const code = startupFailureCode(failure);
    const texts = textsFor(this.#deps.locale.current);
    if (code === "disk_full") return new DesktopStartupError(code, texts["diskFull.title"]);
    if (code !== "runtime_missing") return failure;
    return new DesktopStartupError(code, `${texts["missing.title"]}. ${texts["missing.message"]}`);
  }

  /**
   * The boot page shows the failure when there is no Control UI, or when only the boot page can help. But it would close open
   * browser tabs, so with those the Control UI shows it.
   */
  #belongsToBootPage(failure: unknown): boolean {
    const { documents, surfaces } = this.#deps;
    if (!documents.isControlUiShown()) return true;
    const isAboutProfile = !this.#hasSeenProfile || BOOT_PAGE_CODES.includes(startupFailureCode(failure));
    return isAboutProfile && !surfaces.hasBrowserTabs;
  }
}
