import type { DesktopBootState } from "../../bridge/operations.ts";
import type { DesktopBootPhase, StartupFailureCode } from "../../core/boot-state.ts";
import type { RecoveryProtocolResult } from "../../profile/recovery/recovery-protocol.ts";
import type { TextKey } from "./boot-texts.ts";

export type ActionName =
  | "resume"
  | "retry"
  | "keychain"
  | "restartApp"
  /** Only asks whether to reset. */
  | "askReset"
  | "reset"
  | "keep"
  | "download"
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

/** Everything that the page shows. Its texts are named by their keys. */
export interface BootView {
  readonly title: TextKey;
  readonly message: readonly TextKey[];
  /** How far the start has come; null when it stands still. */
  readonly phase: Exclude<DesktopBootPhase, "ready"> | null;
  /** The first is what to do now. */
  readonly actions: readonly ViewAction[];
  readonly more: readonly ViewAction[];
  /** The exact words of the failure, for people who help the user. */
  readonly details: string | null;
}

const action = (name: ActionName): ViewAction => ({ name });
const RESUME = action("resume");
const RETRY = action("retry");
const QUIT = action("quit");
const LOG = action("showLog");
/** Deletes the only copy of the user's keys, so it comes last, and never where it would mend nothing. */
const RESET = action("askReset");

interface Problem {
  readonly title: TextKey;
  readonly message: TextKey;
  /** The one that the message names comes first. */
  readonly actions: readonly ViewAction[];
}

const NEWER: Problem = {
  title: "newer.title",
  message: "newer.message",
  actions: [action("download"), QUIT, RESUME],
};
const SAVING: Problem = { title: "saving.title", message: "saving.message", actions: [RESUME] };
const FAILED: Problem = { title: "failed.title", message: "failed.message", actions: [RESUME, RETRY] };
const SETTINGS: Problem = { title: "settings.title", message: "settings.message", actions: [RESUME, RESET] };

/** What each failure means to the user. */
const PROBLEMS: Readonly<Record<StartupFailureCode, Problem>> = {
  keychain_unavailable: {
    title: "keychain.title",
    message: "keychain.message",
    // The system's answer about the keychain holds for the whole run, so a new attempt in this one would change nothing.
    actions: [action("keychain"), action("restartApp"), RESET],
  },
  credential_invalid: SETTINGS,
  // Unlike the rest of the profile, the settings can be made anew.
  credential_newer: { ...NEWER, actions: [...NEWER.actions, RESET] },
  routing_invalid: SETTINGS,
  setup_record_invalid: SETTINGS,
  profile_in_use: { title: "inUse.title", message: "inUse.message", actions: [RESUME, RETRY] },
  gateway_not_ready: { title: "slow.title", message: "slow.message", actions: [RESUME, RETRY] },
  gateway_port_lost: FAILED,
  runtime_missing: { title: "missing.title", message: "missing.message", actions: [QUIT, RESUME] },
  profile_timed_out: { title: "timedOut.title", message: "timedOut.message", actions: [RESUME] },
  disk_full: { title: "diskFull.title", message: "diskFull.message", actions: [RESUME] },
  application_moved: { title: "moved.title", message: "moved.message", actions: [QUIT, RESUME] },
};

/** What the engine found, where it can be said in plain words. */
const FINDINGS: Readonly<Record<string, Problem>> = {
  config_newer: NEWER,
  profile_operation_running: SAVING,
};

/** Says what a reset deletes. "Cancel" comes first, so that one press of Enter too many deletes nothing. */
export const RESET_QUESTION: BootView = {
  title: "reset.title",
  message: ["reset.message", "reset.rest"],
  phase: null,
  actions: [action("keep"), action("reset")],
  more: [QUIT],
  details: null,
};

export function bootView(
  { status, error, gateway, recovery }: Pick<DesktopBootState, "status" | "error" | "gateway" | "recovery">,
  isSlow: boolean,
  isMac: boolean,
): BootView {
  const { inspection } = recovery;
  if (recovery.blocked && inspection) return recoveryView(inspection, recovery.error);
  if (error) {
    const problem = error.code ? PROBLEMS[error.code] : FAILED;
    const actions = problem.actions.filter(({ name }) => isMac || name !== "keychain");
    // A failure without a code may come from the settings.
    return problemView({ ...problem, actions }, error.code ? [LOG] : [LOG, RESET], error.message);
  }
  const { phaseId } = status;
  if (phaseId === "ready" && gateway.status === "ready") {
    return problemView({ title: "ready.title", message: "ready.message", actions: [RESUME] }, [LOG], null);
  }
  return {
    title: "starting.title",
    message: isSlow ? ["starting.slow"] : [],
    // The gateway was stopped. The next start begins with the profile, once the operation that has stopped it is done.
    phase: phaseId === "ready" ? "profile" : phaseId,
    actions: isSlow ? [RESUME, RETRY] : [],
    more: isSlow ? [LOG, QUIT] : [QUIT],
    details: null,
  };
}

function problemView(
  { title, message, actions }: Problem,
  more: readonly ViewAction[],
  details: string | null,
): BootView {
  const canQuit = actions.includes(QUIT);
  return {
    title,
    message: [message],
    phase: null,
    actions,
    more: canQuit ? more : [...more, QUIT],
    details,
  };
}

/** Offers only what the inspection allows. */
function recoveryView(inspection: RecoveryProtocolResult, error: string | null): BootView {
  const details = [inspection.stable_code, inspection.detail, error].filter(Boolean).join("\n");
  const tools = [action("copyDiagnostics"), action("revealData")];
  const allows = (name: string) => inspection.allowed_actions.includes(name);
  const repairs: ViewAction[] = [];
  const message: TextKey[] = ["recovery.message"];
  if (allows("recover-transaction")) {
    repairs.push(action("recoverTransaction"));
    message.push("recovery.interrupted");
  }
  if (allows("choose-workspace")) {
    const folders = inspection.candidates.filter(
      ({ kind, exists, valid }) => kind !== "state" && exists && valid,
    );
    repairs.push(...folders.map(({ path }): ViewAction => ({ name: "useWorkspace", path })));
    repairs.push(action("chooseWorkspace"));
    message.push("recovery.workspace");
  }
  const isHelpless = repairs.length === 0;
  const known = inspection.failure ? PROBLEMS[inspection.failure] : FINDINGS[inspection.stable_code];
  if (isHelpless && known) return problemView(known, [...tools, LOG], details);
  if (isHelpless) message.push("recovery.help");
  return {
    title: "recovery.title",
    message,
    phase: null,
    actions: [...(isHelpless ? tools : repairs), RESUME],
    more: isHelpless ? [LOG, RESET, QUIT] : [...tools, LOG, QUIT],
    details,
  };
}
