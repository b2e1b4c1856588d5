/*
 * Feeds small boot states to `bootView` and checks the title, phase, actions and English advice
 * that come back. The `view` helper fills in the rest of the state, returns the part that is
 * compared whole, and leaves the other results in two module variables. A test that reads
 * `shownLast` or `adviceLast` must therefore call `view` first, and sees only what the latest call
 * left there.
 */
import { describe, expect, it } from "vitest";
import type { DesktopBootError, DesktopBootPhase, StartupFailureCode } from "../../core/boot-state.ts";
import { type GatewayState, initialGatewayState } from "../../gateway/gateway-state.ts";
import {
  type RecoveryProtocolResult,
  recoveryFailureResult,
} from "../../profile/recovery/recovery-protocol.ts";
import { textsFor } from "./boot-texts.ts";
import { bootView } from "./boot-view.ts";

const at = "2026-01-01T00:00:00.000Z";

/**
 * The defaults describe a start with no error, no finding, and a stopped gateway. Any finding,
 * even `{}`, marks the recovery as blocked, and `bootView` looks at that before it looks at
 * `error`.
 */
function view(
  phaseId: DesktopBootPhase,
  error: Omit<DesktopBootError, "at"> | null = null,
  finding: Partial<RecoveryProtocolResult> | null = null,
  isSlow = false,
  gateway: GatewayState["status"] = "stopped",
) {
  // A null finding stays null, so nothing is blocked. Otherwise the given fields override a
  // complete failure result, and a test names only those that matter to it.
  const inspection = finding && { ...recoveryFailureResult("/home", "x"), ...finding };
  const state = {
    status: { phaseId, label: "", at },
    error: error && { ...error, at },
    gateway: { ...initialGatewayState(), status: gateway },
    recovery: { inspection, maintenance: null, blocked: inspection !== null, busy: false, error: null },
  };
  // The last argument is `isMac`; with false, the "keychain" action would be filtered out.
  const { title, actions, message, more, phase } = bootView(state, isSlow, true);
  // Joins both lists, because "askReset" is sometimes among `actions` and sometimes only in
  // `more`.
  shownLast = [...actions, ...more].map(({ name }) => name);
  adviceLast = message.map((key) => textsFor("en")[key]).join(" ");
  // A folder is shown by its path, so two "useWorkspace" actions can be told apart.
  return { title, phase, actions: actions.map(({ name, path }) => path ?? name) };
}

/** Everything that the last view has offered. */
let shownLast: readonly string[];
/** What it has said below its title. */
let adviceLast: string;

describe("what the boot page shows", () => {
  it("only the progress while the start goes well, and a way out when it does not move", () => {
    expect(view("control")).toEqual({ title: "starting.title", phase: "control", actions: [] });
    expect(view("control", null, null, true).actions).toEqual(["resume", "retry"]);
    expect(adviceLast).toContain("You can just wait");
  });

  it("that everything runs only when the gateway does", () => {
    expect(view("ready", null, null, false, "ready").title).toBe("ready.title");
    // The phase alone is not enough: with the gateway stopped, "ready" is shown as "profile",
    // where the next start begins.
    expect(view("ready")).toEqual({ title: "starting.title", phase: "profile", actions: [] });
  });

  // Each row holds an error, its title and its main actions. The first has no code, so its reset
  // goes to `more` and is not listed here.
  it.each<[Omit<DesktopBootError, "at">, string, string[]]>([
    [{ message: "Anything." }, "failed.title", ["resume", "retry"]],
    [{ message: "gateway exited code=1", code: "profile_in_use" }, "inUse.title", ["resume", "retry"]],
    [
      { message: "Locked.", code: "keychain_unavailable" },
      "keychain.title",
      ["keychain", "restartApp", "askReset"],
    ],
    [{ message: "Damaged.", code: "credential_invalid" }, "settings.title", ["resume", "askReset"]],
    [
      { message: "Unheard of.", code: "credential_newer" },
      "newer.title",
      ["download", "quit", "resume", "askReset"],
    ],
  ])("%j", (error, title, actions) => {
    expect(view("profile", error)).toEqual({ title, phase: null, actions });
  });

  it("only the repairs that the inspection allows", () => {
    const candidate = { kind: "workspace", path: "/old", exists: true, valid: true, configured: false };
    // The second folder differs only in `exists`, which is enough to leave it out below.
    const candidates = [candidate, { ...candidate, path: "/gone", exists: false }];
    // Without "choose-workspace" among the allowed actions the candidates are ignored, and the
    // diagnostic tools take the place of repairs.
    expect(view("profile", null, { candidates }).actions).toEqual([
      "copyDiagnostics",
      "revealData",
      "resume",
    ]);
    expect(view("profile", null, { allowed_actions: ["recover-transaction"] }).actions).toEqual([
      "recoverTransaction",
      "resume",
    ]);
    const allowed_actions = ["choose-workspace"];
    expect(view("profile", null, { candidates, allowed_actions }).actions).toEqual([
      "/old",
      "chooseWorkspace",
      "resume",
    ]);
  });
});

// A `failure` is looked up among the startup problems, a `stable_code` among the findings. Either
// replaces the general recovery page only when no repair is allowed.
it.each<[Partial<RecoveryProtocolResult>, string, string]>([
  [{ stable_code: "config_newer" }, "newer.title", "download"],
  [{ failure: "runtime_missing" }, "missing.title", "quit"],
  [{ failure: "profile_timed_out" }, "timedOut.title", "resume"],
])("blames no damage for %j, and offers first what helps", (finding, title, first) => {
  const { actions, ...shown } = view("profile", null, finding);
  expect([shown.title, actions[0]]).toEqual([title, first]);
});

it.each<[StartupFailureCode | undefined, string]>([
  [undefined, "start over or check the log"],
  ["keychain_unavailable", "Unlock the keychain"],
  ["profile_in_use", "quit other programs"],
  ["gateway_not_ready", "to keep waiting"],
  ["gateway_port_lost", "start over or check the log"],
  ["runtime_missing", "install it again"],
  ["profile_timed_out", "did not get through your profile in time"],
  ["application_moved", "drag it to the Applications folder"],
  ["disk_full", "Delete files"],
  ["credential_invalid", "choose “Reset setup”"],
  ["credential_newer", "install the latest version"],
  ["routing_invalid", "choose “Reset setup”"],
  ["setup_record_invalid", "choose “Reset setup”"],
])("says what helps after %s", (code, advice) => {
  // Spreading undefined adds nothing, so the first row has no `code` property at all.
  view("profile", { message: "", ...(code && { code }) });
  expect(adviceLast).toContain(advice);
});

it.each<[Partial<RecoveryProtocolResult>, string]>([
  [{ allowed_actions: ["recover-transaction"] }, "finish it or undo it"],
  [{ allowed_actions: ["choose-workspace"] }, "Choose the folder"],
  [{ stable_code: "profile_operation_running" }, "Wait a moment"],
  [{}, "Copy the diagnostics"],
])("says what helps when the profile is blocked by %j", (finding, advice) => {
  view("profile", null, finding);
  expect(adviceLast).toContain(advice);
});

it("offers a reset last, and only where it may help", () => {
  const offers = (...of: Parameters<typeof view>) => {
    view(...of);
    return shownLast.includes("askReset");
  };
  // `as const` keeps the literal types, which `code` requires.
  const codes = ["profile_in_use", "gateway_not_ready", "gateway_port_lost", "runtime_missing"] as const;
  const others = ["profile_timed_out", "application_moved", "disk_full"] as const;
  for (const code of [...codes, ...others]) expect(offers("profile", { message: "", code })).toBe(false);
  for (const stable_code of ["config_newer", "profile_operation_running"]) {
    expect(offers("profile", null, { stable_code })).toBe(false);
  }
  expect(offers("profile", null, { allowed_actions: ["recover-transaction"] })).toBe(false);
  expect(offers("control", null, null, true)).toBe(false);
  // This code has no entry among the findings, so the general page appears, with the reset in
  // `more`.
  expect(offers("profile", null, { stable_code: "config_auto_recovery_failed" })).toBe(true);
  expect(offers("profile", { message: "Anything." })).toBe(true);
});

it("speaks English to those whose language it lacks", () => {
  expect(textsFor("ja")["action.quit"]).toBe("終了");
  expect(textsFor("xx")["action.quit"]).toBe("Quit");
});
