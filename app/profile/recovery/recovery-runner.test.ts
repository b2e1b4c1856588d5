import { readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { expect, test, vi } from "vitest";
import { FakeClock } from "../../../hosts/memory/fake-clock.ts";
import type { LogDetail } from "../../core/desktop-log-file.ts";
import { primaryProfilePaths } from "../../core/profile-paths.ts";
import { DesktopStartupError } from "../../core/startup-error.ts";
import { StartupStages } from "../../core/startup-stages.ts";
import { DesktopWriterAdmission } from "../../core/writer-admission.ts";
import { Engine } from "./engine.ts";
import { parseRecoveryProtocol } from "./recovery-protocol.ts";
import { RECOVERY_STDOUT_LIMIT, RecoveryRunner } from "./recovery-runner.ts";

const ANSWER = {
  schema_version: 1,
  outcome: "ready",
  stable_code: "canonical_workspace",
  primary_home: "/home",
  effective_workspace: null,
  candidates: [{ kind: "state", path: "/s", exists: true, valid: true, configured: false, identity: 5 }],
  allowed_actions: [],
  transaction_id: "t",
  revision: 3,
};
const print = (text: string) => `process.stdout.write(${JSON.stringify(text)});`;

/** A busy machine may need seconds to start or end a process. */
const BUSY = { timeout: 20_000 };

/** The engine is a line of script. */
function engine(script: string) {
  const clock = new FakeClock();
  const writers = new DesktopWriterAdmission();
  const events: { readonly event: string; readonly detail: LogDetail }[] = [];
  const log = (event: string, detail: LogDetail = {}) => void events.push({ event, detail });
  const runtime = {
    command: process.execPath,
    args: ["-e", script, "gateway", "run"],
    cwd: tmpdir(),
    mode: "dev",
  } as const;
  const recovery = { recoveryOperationBusy: false };
  const resolveGatewayRuntime = vi.fn(async () => runtime);
  const runner = new RecoveryRunner({
    log,
    stages: new StartupStages(clock, log),
    writers,
    recovery,
    engine: new Engine({
      clock,
      startupLog: log,
      runtimes: {
        resolveGatewayRuntime,
        desktopChildEnvironment: (_, additions = {}) => ({ ...additions }),
      },
    }),
  });
  const profile = primaryProfilePaths("/nowhere");
  const run = (command: string, writerReserved = false) =>
    runner.runRecoveryCli(profile, [command, "--json"], { input: "input", writerReserved });
  const seen = (event: string) =>
    vi.waitFor(() => {
      const found = events.find((entry) => entry.event === event);
      if (!found) throw new Error(`${event} has not happened.`);
      return found.detail;
    }, BUSY);
  return { clock, writers, recovery, runner, profile, resolveGatewayRuntime, run, seen };
}

test("a valid document counts whatever the exit status, and unknown members are dropped", async () => {
  const script = `${print(JSON.stringify({ ...ANSWER, secret: 1 }))} process.exitCode = 2;`;
  const result = await engine(script).run("inspect");
  expect(result).toEqual({
    ...ANSWER,
    candidates: [{ kind: "state", path: "/s", exists: true, valid: true, configured: false }],
    detail: null,
  });
});

test("the engine gets its input and the arguments of its command", async () => {
  const script = `
    let input = "";
    process.stdin.on("data", (part) => (input += part)).on("end", () => {
      const detail = [...process.argv.slice(1), input, process.env.PELLOWMARSH_RECOVERY_OFFLINE].join(" ");
      console.log(JSON.stringify({ ...${JSON.stringify(ANSWER)}, detail }));
    });`;
  expect((await engine(script).run("reconcile")).detail).toBe(
    "recovery reconcile --json --profile-kind desktop-primary input 1",
  );
});

const padded = (length: number) => JSON.stringify(ANSWER).padEnd(length);

test.each([
  ["process.exitCode = 1", "Recovery command failed with exit code 1."],
  ['process.kill(process.pid, "SIGKILL")', "Recovery command failed with exit code unknown."],
  [print("sk-key"), "The text is not valid JSON."],
  [`${print(JSON.stringify({ ...ANSWER, transaction_id: undefined }))}`, "invalid transaction id"],
  [
    `process.stdout.write(${JSON.stringify(ANSWER.stable_code)}.padEnd(${RECOVERY_STDOUT_LIMIT + 1}))`,
    "limit",
  ],
])("%.60s fails with %s", async (script, message) => {
  const { run, writers } = engine(script);
  await expect(run("reconcile")).rejects.toThrow(message);
  expect(writers.activeCount).toBe(0);
});

test("output of exactly the limit is parsed", async () => {
  const script = `process.stdout.write(${JSON.stringify(padded(0))}.padEnd(${RECOVERY_STDOUT_LIMIT}))`;
  expect((await engine(script).run("inspect")).revision).toBe(3);
});

test("only commands that change something need the writer admission", async () => {
  const { run, writers, recovery, resolveGatewayRuntime } = engine(print(JSON.stringify(ANSWER)));
  writers.close("quit");
  await expect(run("reconcile")).rejects.toThrow("recovery reconcile was not started.");
  expect(resolveGatewayRuntime).not.toHaveBeenCalled();
  await run("inspect");
  await run("apply-settings", true);
  recovery.recoveryOperationBusy = true;
  await run("reconcile");
});

/** A stopped process does not hear a polite request to end. */
function stubbornEngine() {
  const all = engine("setInterval(() => {}, 1000);");
  const run = async (command: string, reserved: boolean) => {
    const result = all.run(command, reserved);
    const settled = vi.fn();
    result.catch(settled);
    const pid = Number((await all.seen("recovery_child_spawned")).pid);
    process.kill(pid, "SIGSTOP");
    // Until it has really stopped, the request to end would overtake this one.
    await vi.waitFor(() => expect(readFileSync(`/proc/${pid}/stat`, "utf8")).toContain(") T "), BUSY);
    await all.clock.advance(120_000);
    return { result, settled };
  };
  return { ...all, run };
}

test("after a time-out the writer slot stays taken until the engine has ended", async () => {
  const { run, clock, writers } = stubbornEngine();
  const { result } = await run("reconcile", false);
  await expect(result).rejects.toMatchObject({
    code: "profile_timed_out",
    message: "Recovery command timed out.",
  });
  expect(writers.activeCount).toBe(1);
  await clock.advance(5_000);
  await vi.waitFor(() => expect(writers.activeCount).toBe(0), BUSY);
});

test("a caller that holds the slot itself hears of the time-out only when the engine has ended", async () => {
  const { run, clock } = stubbornEngine();
  const { result, settled } = await run("apply-settings", true);
  expect(settled).not.toHaveBeenCalled();
  await clock.advance(5_000);
  await expect(result).rejects.toThrow("Recovery command timed out.");
});

test("a profile that cannot be inspected needs recovery, and the reason is told", async () => {
  const { runner, profile, resolveGatewayRuntime } = engine("");
  resolveGatewayRuntime.mockRejectedValue(new DesktopStartupError("runtime_missing", "x"));
  expect(await runner.inspectDesktopProfile(profile)).toMatchObject({
    outcome: "recovery_required",
    stable_code: "desktop_recovery_inspect_failed",
    allowed_actions: ["show-backups", "copy-diagnostics"],
    failure: "runtime_missing",
  });
});

test.each([{ schema_version: 2 }, { outcome: "fine" }])(
  "an engine of another version, which answers %j, says nothing about the profile",
  async (news) => {
    const answer = print(JSON.stringify({ ...ANSWER, ...news }));
    const { profile, runner } = engine(`${answer} process.exitCode = 2;`);
    expect(await runner.inspectDesktopProfile(profile)).toMatchObject({ failure: "runtime_missing" });
  },
);

test("a change that fails on a full disk says so", async () => {
  const { runner } = engine("process.exit(2)");
  const save = (userData: string) => runner.runRecoveryCli(primaryProfilePaths(userData), ["apply-settings"]);
  // Nothing fits in there either.
  await expect(save("/proc")).rejects.toMatchObject({ code: "disk_full", message: /^The disk is full\./ });
  await expect(save(tmpdir())).rejects.toThrow("Recovery command failed with exit code 2.");
});

test.each([
  [[], "protocol object"],
  [{ ...ANSWER, schema_version: 2 }, "protocol schema"],
  [{ ...ANSWER, outcome: "fine" }, "invalid outcome"],
  [{ ...ANSWER, stable_code: "" }, "stable code"],
  [{ ...ANSWER, primary_home: undefined }, "primary home"],
  [{ ...ANSWER, effective_workspace: undefined }, "invalid workspace."],
  [{ ...ANSWER, candidates: {} }, "recovery actions"],
  [{ ...ANSWER, candidates: [{ kind: "state", path: "/s" }] }, "workspace candidate"],
  [{ ...ANSWER, allowed_actions: [1] }, "invalid action."],
  [{ ...ANSWER, revision: 2 ** 53 }, "invalid revision"],
  [{ ...ANSWER, detail: 1 }, "invalid detail"],
])("a wrong document is refused: %#", (document, message) => {
  expect(() => parseRecoveryProtocol(document)).toThrow(message);
});
