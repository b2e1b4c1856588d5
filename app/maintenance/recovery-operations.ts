import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { dirname } from "node:path";
import type { DesktopLog } from "../core/desktop-log.ts";
import { messageOf } from "../core/message-of.ts";
import type { DesktopProfiles } from "../core/profile-paths.ts";
import type { GatewayPause } from "../gateway/start/gateway-return.ts";
import type { Platform } from "../platform/platform.ts";
import type { AppWindow } from "../platform/windows.ts";
import { boundTo, type RecoveryProtocolResult } from "../profile/recovery/recovery-protocol.ts";
import { RECOVERY_LOCK_TIMEOUT_SECONDS, type RecoveryRunner } from "../profile/recovery/recovery-runner.ts";
import { ProfileHold, type ProfileHoldDeps } from "./profile-hold.ts";
import { sanitizedRecoveryDiagnostics } from "./recovery-diagnostics.ts";
import type { RecoveryOperationResponse, RecoveryPlace, WorkspaceChoice } from "./recovery-pages.ts";
import type { DesktopRecoveryState } from "./recovery-state.ts";

export interface RecoveryOperationsDeps extends ProfileHoldDeps {
  readonly platform: Pick<Platform, "application" | "dialogs" | "fileManager" | "clipboard">;
  readonly log: DesktopLog;
  readonly profiles: Pick<DesktopProfiles, "active" | "userDataDir">;
  readonly state: DesktopRecoveryState;
  readonly runner: Pick<RecoveryRunner, "runRecoveryCli" | "inspectDesktopProfile">;
  readonly surfaces: { readonly hasBrowserTabs: boolean };
  readonly latestReleasePage: string;
  currentMainWindow(): AppWindow | null;
  /** Ends an open set-up: its save would be refused now. */
  dismissActiveFlow(): void;
  clearBootError(): void;
  restoreMainWindowToBootPage(): Promise<void>;
  openOrResumeDesktopApp(): Promise<void>;
}

/** The two pages that offer this choice have their own words for it. */
const WORKSPACE_TEXTS = {
  workspace: {
    title: "Choose a Pellowmarsh workspace",
    invalid: "The selected workspace is not an inspected valid candidate.",
    cancelled: "Workspace selection was cancelled.",
  },
  "legacy-agent-data": {
    title: "Choose legacy Pellowmarsh Agent data",
    invalid: "The selected Agent data location is not an inspected valid candidate.",
    cancelled: "Agent data location selection was cancelled.",
  },
} as const;
const LEGACY_DATA_CODES = ["legacy_workspace_pinned", "legacy_workspace_deferred", "workspace_conflict"];

/** What the user can do on the recovery page: one action at a time, while nobody else writes to the profile. */
export class RecoveryOperations {
  readonly #deps: RecoveryOperationsDeps;

  constructor(deps: RecoveryOperationsDeps) {
    this.#deps = deps;
  }

  recoverProfileTransaction(): Promise<RecoveryOperationResponse> {
    return this.#exclusively(async (pause) => {
      const inspection = await this.#inspection();
      if (!inspection.allowed_actions.includes("recover-transaction") || !inspection.transaction_id) {
        throw new Error("The interrupted profile operation cannot be recovered automatically.");
      }
      await pause.stopOwnedGatewayAndWait();
      return this.#run("recover-transaction", inspection, [
        "--lock-timeout",
        String(RECOVERY_LOCK_TIMEOUT_SECONDS),
      ]);
    });
  }

  async chooseWorkspace(
    { workspace: requested }: WorkspaceChoice,
    presentation: keyof typeof WORKSPACE_TEXTS,
  ): Promise<RecoveryOperationResponse> {
    const texts = WORKSPACE_TEXTS[presentation];
    // The user may take their time: nobody's save or quit waits for this dialog.
    const workspace = requested ?? (await this.#askForFolder(texts.title));
    if (!workspace) return { ok: false, error: texts.cancelled, state: this.#deps.state.snapshot() };
    return this.#exclusively(async (pause) => {
      const inspection = await this.#inspection();
      const isCandidate = inspection.candidates.some(
        ({ kind, path, exists, valid }) => kind !== "state" && path === requested && exists && valid,
      );
      if (requested && !isCandidate) throw new Error(texts.invalid);
      if (!inspection.transaction_id) {
        throw new Error("Recovery inspection did not provide a transaction id.");
      }
      await pause.stopOwnedGatewayAndWait();
      return this.#run("choose-workspace", inspection, ["--workspace", workspace]);
    });
  }

  /** Whether the Control UI may offer to choose the place of older agent data. */
  get canChooseLegacyAgentData(): boolean {
    const inspection = this.#deps.state.recoveryInspection;
    return (
      inspection?.outcome === "attention" &&
      LEGACY_DATA_CODES.includes(inspection.stable_code) &&
      inspection.allowed_actions.includes("choose-workspace")
    );
  }

  /** Shows a folder, or its parent when it does not exist. */
  revealPath({ target }: RecoveryPlace): boolean {
    const { profiles, platform } = this.#deps;
    const path = target === "backups" ? profiles.userDataDir : profiles.active.home;
    if (existsSync(path)) platform.fileManager.revealPath(path);
    else void platform.fileManager.openPath(dirname(path));
    return true;
  }

  /** The way out for a profile that a newer version has written. */
  async openLatestDownloadPage(): Promise<boolean> {
    await this.#deps.platform.fileManager.openLink(this.#deps.latestReleasePage);
    return true;
  }

  copyDiagnostics(): boolean {
    const { platform, profiles, state } = this.#deps;
    platform.clipboard.copyText(
      sanitizedRecoveryDiagnostics(state, {
        version: platform.application.version,
        platform: platform.application.platform,
        userDataDir: profiles.userDataDir,
        homeDir: homedir(),
        profileHome: profiles.active.home,
      }),
    );
    return true;
  }

  async #exclusively(
    operation: (pause: GatewayPause) => Promise<RecoveryProtocolResult>,
  ): Promise<RecoveryOperationResponse> {
    const { log, state } = this.#deps;
    const refuse = (error: string) => ({ ok: false, error, state: state.snapshot() }) as const;
    if (state.recoveryOperationBusy) return refuse("Another recovery operation is already running.");
    using hold = ProfileHold.take(this.#deps, "Desktop profile recovery");
    if (!hold) {
      return refuse("Pellowmarsh is finishing another profile or lifecycle operation. Try again shortly.");
    }
    state.recoveryOperationBusy = true;
    this.#deps.dismissActiveFlow();
    state.recoveryOperationError = null;
    state.publishRecoveryState();
    let outcome:
      | { readonly ok: true; readonly value: RecoveryProtocolResult }
      | { readonly ok: false; readonly error: string };
    try {
      await hold.untilStill({ mustSave: false });
      outcome = { ok: true, value: await operation(hold.gateway) };
    } catch (failure) {
      const error = messageOf(failure);
      state.recoveryOperationError = error;
      log("recovery_operation_failed", { error });
      outcome = { ok: false, error };
    }
    state.recoveryOperationBusy = false;
    state.publishRecoveryState();
    return { ...outcome, state: state.snapshot() };
  }

  async #inspection(): Promise<RecoveryProtocolResult> {
    const { state, runner, profiles } = this.#deps;
    state.recoveryInspection ??= await runner.inspectDesktopProfile(profiles.active);
    return state.recoveryInspection;
  }

  async #askForFolder(title: string): Promise<string | null> {
    const { dialogs } = this.#deps.platform;
    const paths = await dialogs.choosePaths(this.#deps.currentMainWindow(), { title, kind: "folder" });
    return paths.length === 1 && paths[0] ? paths[0] : null;
  }

  /** Runs one command of the engine, and starts the application again when the profile has recovered. */
  async #run(
    command: string,
    inspection: RecoveryProtocolResult,
    more: readonly string[],
  ): Promise<RecoveryProtocolResult> {
    const { state, profiles, runner, surfaces } = this.#deps;
    const profile = profiles.active;
    const result = await runner.runRecoveryCli(profile, [
      command,
      "--home",
      profile.home,
      ...boundTo(inspection),
      ...more,
      "--json",
    ]);
    state.recoveryInspection = result;
    if (result.outcome !== "recovery_required") {
      this.#deps.clearBootError();
      // The boot page would close the web pages that are open.
      if (!surfaces.hasBrowserTabs) await this.#deps.restoreMainWindowToBootPage();
      void this.#deps.openOrResumeDesktopApp();
    }
    state.publishRecoveryState();
    return result;
  }
}
