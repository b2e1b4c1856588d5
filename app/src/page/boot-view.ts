import type { DesktopBootState } from "../../bridge/operations.ts";
import type { DesktopBootPhase, StartupFailureCode } from "../../core/boot-state.ts";
import type { RecoveryProtocolResult } from "../../profile/recovery-protocol.ts";
import type { TextKey } from "./boot-texts.ts";

export type ActionName =
  | "resume"
  | "retry"
  | "keychain"
  | "restartApp"
  | "recoverTransaction"
  | "useWorkspace"
  | "chooseWorkspace"
  | "revealData"
  | "copyDiagnostics"
  | "showLog"
  | "quit";

export interface ViewAction {
  readonly name: ActionName;
  /** The folder that this action would use. */
  readonly path?: string;
}

/** Everything that the page shows, in words that are looked up later. */
export interface BootView {
  readonly title: TextKey;
  readonly message: readonly TextKey[];
  /** How far the start has come; null when it stands still. */
  readonly phase: Exclude<DesktopBootPhase, "ready"> | null;
  /** The first is what to do now. */
  readonly actions: readonly ViewAction[];
  readonly more: readonly ViewAction[];
  /** The exact words of the failure, for whoever helps. */
  readonly details: string | null;
}

/** What a failure means to the user: the title and the message. */
const PROBLEMS: Readonly<Record<StartupFailureCode | "other", readonly [TextKey, TextKey]>> = {
  keychain_unavailable: ["keychain.title", "keychain.message"],
  profile_in_use: ["inUse.title", "inUse.message"],
  gateway_not_ready: ["slow.title", "slow.message"],
  gateway_port_lost: ["failed.title", "failed.message"],
  runtime_missing: ["missing.title", "missing.message"],
  application_moved: ["moved.title", "moved.message"],
  other: ["failed.title", "failed.message"],
};

/** What the engine found, where it can be said in plain words. */
const FINDINGS: Readonly<Record<string, readonly [TextKey, TextKey]>> = {
  config_newer: ["newer.title", "newer.message"],
  profile_operation_running: ["saving.title", "saving.message"],
};

const action = (name: ActionName): ViewAction => ({ name });
const QUIT = action("quit");
const LOG = action("showLog");

export function bootView(
  { status, error, recovery }: DesktopBootState,
  isSlow: boolean,
  isMac: boolean,
): BootView {
  const { inspection } = recovery;
  if (recovery.blocked && inspection) return recoveryView(inspection, recovery.error);
  const restart = [action("resume"), action("retry")];
  if (error) {
    const [title, message] = PROBLEMS[error.code ?? "other"];
    // The system's answer about the keychain holds for the whole run, so a new attempt in this one would change nothing.
    const unlocking = [...(isMac ? [action("keychain")] : []), action("restartApp")];
    return {
      title,
      message: [message],
      phase: null,
      actions: error.code === "keychain_unavailable" ? unlocking : restart,
      more: [LOG, QUIT],
      details: error.message,
    };
  }
  const { phaseId } = status;
  if (phaseId === "ready") {
    return {
      title: "ready.title",
      message: ["ready.message"],
      phase: null,
      actions: [action("resume")],
      more: [LOG, QUIT],
      details: null,
    };
  }
  return {
    title: "starting.title",
    message: isSlow ? ["starting.slow"] : [],
    phase: phaseId,
    actions: isSlow ? restart : [],
    more: isSlow ? [LOG, QUIT] : [QUIT],
    details: null,
  };
}

/** Offers only what the inspection allows. */
function recoveryView(inspection: RecoveryProtocolResult, error: string | null): BootView {
  const allows = (name: string) => inspection.allowed_actions.includes(name);
  const actions: ViewAction[] = [];
  const finding = FINDINGS[inspection.stable_code];
  const message: TextKey[] = [finding?.[1] ?? "recovery.message"];
  if (allows("recover-transaction")) {
    actions.push(action("recoverTransaction"));
    message.push("recovery.interrupted");
  }
  if (allows("choose-workspace")) {
    const known = inspection.candidates.filter(
      ({ kind, exists, valid }) => kind !== "state" && exists && valid,
    );
    actions.push(...known.map(({ path }): ViewAction => ({ name: "useWorkspace", path })));
    actions.push(action("chooseWorkspace"));
    message.push("recovery.workspace");
  }
  if (actions.length === 0 && !finding) message.push("recovery.help");
  return {
    title: finding?.[0] ?? "recovery.title",
    message,
    phase: null,
    actions: [...actions, action("resume")],
    more: [action("copyDiagnostics"), action("revealData"), LOG, QUIT],
    details: [inspection.stable_code, inspection.detail, error].filter(Boolean).join("\n"),
  };
}
