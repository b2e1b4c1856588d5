/*
 * Checks the clean-up after gateway children with real Node processes, each running a small script
 * where the runtime's helper would run. The first tests call cleanupDesktopProcessTrees directly
 * with different outputs, inputs and time limits. The later ones drive GatewayProcessCleanup with
 * a child that has already exited and a context put into its map by hand. The list of started
 * processes shows whether a clean-up was joined, repeated or skipped.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { expect, it, vi } from "vitest";
import type { CleanupHost, GatewayProcessCleanupContext } from "./process-tree-cleanup.ts";
import { cleanupDesktopProcessTrees, GatewayProcessCleanup } from "./process-tree-cleanup.ts";
import { DesktopQuitBudget } from "./quit-budget.ts";

const launch: GatewayProcessCleanupContext = {
  command: "gateway",
  args: ["gateway", "run"],
  cwd: process.cwd(),
  mode: "bundled",
  ownershipDir: "/ownership",
  instanceNonce: "nonce",
  env: { PELLOWMARSH_DESKTOP_GATEWAY_INSTANCE_NONCE: "nonce", KEPT: "1" },
};
/**
 * Shared by the tests below, so the exactly-once check on it also counts calls made by tests that
 * ran earlier.
 */
const launchFiles = { forget: vi.fn() };
const confirmation = `{"protocol":"pellowmarsh-desktop-process-cleanup-v1","complete":true}`;
/**
 * JSON.stringify turns the text into a quoted literal, so the quotes inside the confirmation
 * survive in the script's source.
 */
const print = (text: string) => `process.stdout.write(${JSON.stringify(text)});`;

/** Runs this program in place of the helper, after it has read its input, and keeps every process that was started. */
function helper(program: () => string) {
  const started: ChildProcess[] = [];
  const host: CleanupHost = {
    startProcess: (_command, _arguments, options) => {
      // Reading descriptor 0 blocks until the caller ends standard input, so a script that runs at
      // all has received its whole input.
      const read = `const input = require("node:fs").readFileSync(0, "utf8");`;
      // Calling program() at each start lets a test change its script between attempts. The
      // options go through unchanged, since detached makes the helper lead the process group that
      // the kill by negative id needs.
      const child = spawn(process.execPath, ["-e", read + program()], options);
      started.push(child);
      return child;
    },
    sendSignal: (pid, signal) => process.kill(pid, signal),
  };
  return { host, started };
}

it.each([
  ["the confirmation", `${print(`${confirmation}\n`)}`, true],
  ["the confirmation, and fails", `${print(confirmation)} process.exitCode = 1`, false],
  ["a third member", print(confirmation.replace("{", `{"more":1,`)), false],
  ["a word for true", print(confirmation.replace("true", `"true"`)), false],
  ["a list", print(`[${confirmation}]`), false],
  ["nothing", "", false],
])("believes a helper only that prints exactly what it should: %s", async (_, program, isConfirmed) => {
  const budget = new DesktopQuitBudget(0, 5000);
  expect(await cleanupDesktopProcessTrees(launch, budget, helper(() => program).host)).toBe(isConfirmed);
  budget.dispose();
});

it("hands the nonce over on standard input only, with the time that is left", async () => {
  // More than the 5000 ms cap, so timeout_ms is exactly 5000; with less, the time already spent
  // would change the number and the text comparison would fail.
  const budget = new DesktopQuitBudget(0, 60_000);
  const program = `
    const { env } = process;
    if (env.KEPT !== "1" || "PELLOWMARSH_DESKTOP_GATEWAY_INSTANCE_NONCE" in env) process.exit(1);
    const expected = '{"ownership_dir":"/ownership","instance_nonce":"nonce","timeout_ms":5000}\\n';
    if (input === expected) ${print(confirmation)}`;
  expect(await cleanupDesktopProcessTrees(launch, budget, helper(() => program).host)).toBe(true);
  budget.dispose();
});

it("ends a helper that talks too much, takes too long or is no longer wanted", async () => {
  const stay = "setInterval(() => {}, 1000);";
  // One byte over the limit of 8192, a budget that runs out, and a disposal while there is plenty
  // of time.
  for (const [program, milliseconds, isDisposed] of [
    [`process.stdout.write("x".repeat(8193)); ${stay}`, 5000, false],
    [stay, 200, false],
    [stay, 5000, true],
  ] as const) {
    const budget = new DesktopQuitBudget(0, milliseconds);
    const { host, started } = helper(() => program);
    const cleanup = cleanupDesktopProcessTrees(launch, budget, host);
    // The helper is already running and the abort listener attached, because the function runs
    // synchronously up to its first await.
    if (isDisposed) budget.dispose();
    expect(await cleanup).toBe(false);
    const [child] = started;
    // The answer comes once the kill is sent, which may be before the exit is reported. Waiting
    // after the exit event has fired would hang.
    if (child?.signalCode === null) await once(child, "exit");
    expect(child?.signalCode).toBe("SIGKILL");
    budget.dispose();
    // A disposed budget is refused before anything is started, so the count stays at one.
    expect(await cleanupDesktopProcessTrees(launch, budget, host)).toBe(false);
    expect(started.length).toBe(1);
  }
});

it("refuses new gateways after a failed clean-up, until a later try succeeds", async () => {
  let program = "process.exitCode = 1";
  const { host, started } = helper(() => program);
  const cleanup = new GatewayProcessCleanup({ platform: "linux", log: () => {}, host, launchFiles });
  const child = spawn(process.execPath, ["-e", ""], { stdio: "ignore" });
  await once(child, "exit");
  cleanup.gatewayProcessCleanupContexts.set(child, launch);
  cleanup.retireStoppedGatewayProcessCleanup(child);
  // The second call finds the retirement that the first one stored and starts nothing.
  cleanup.retireStoppedGatewayProcessCleanup(child);
  expect(await cleanup.joinGatewayProcessRetirements()).toBe(false);
  expect(started.length).toBe(1);
  // The failure is recorded by now, so this join starts a second helper, and the next join a
  // third.
  expect(await cleanup.joinGatewayProcessRetirements()).toBe(false);
  program = print(confirmation);
  expect(await cleanup.joinGatewayProcessRetirements()).toBe(true);
  expect(cleanup.gatewayProcessCleanupContexts.size).toBe(0);
  expect(launchFiles.forget).toHaveBeenCalledExactlyOnceWith("nonce");
  // No contexts or retirements remain, so this succeeds without a fourth helper.
  expect(await cleanup.confirmStoppedGatewayProcessScopes()).toBe(true);
  expect(started.length).toBe(3);
});

it("cleans up after a crash too, but keeps no new gateway waiting for it", async () => {
  let program = "setInterval(() => {}, 1000)";
  const { host } = helper(() => program);
  const cleanup = new GatewayProcessCleanup({ platform: "linux", log: () => {}, host, launchFiles });
  const child = spawn(process.execPath, ["-e", ""], { stdio: "ignore" });
  await once(child, "exit");
  cleanup.gatewayProcessCleanupContexts.set(child, launch);
  cleanup.retireCrashedGatewayProcessCleanup(child);
  // A crash clean-up is never stored as a retirement, so the join has nothing to wait for although
  // the helper still hangs.
  expect(await cleanup.joinGatewayProcessRetirements()).toBe(true);

  const budget = new DesktopQuitBudget(0, 100);
  expect(await cleanup.confirmOwnedGatewayProcessCleanup(child, budget)).toBe(false);
  budget.dispose();
  // Until the old operation has ended, another retirement would join it instead of running the new
  // script.
  await cleanup.joinRunningCleanup(child);
  expect(await cleanup.joinGatewayProcessRetirements()).toBe(true);
  program = print(confirmation);
  cleanup.retireCrashedGatewayProcessCleanup(child);
  await cleanup.joinRunningCleanup(child);
  expect(cleanup.gatewayProcessCleanupContexts.size).toBe(0);
});

it("lets a quit join a background clean-up, and end it with its own time", async () => {
  const { host, started } = helper(() => "setInterval(() => {}, 1000)");
  const cleanup = new GatewayProcessCleanup({ platform: "linux", log: () => {}, host, launchFiles });
  const child = spawn(process.execPath, ["-e", ""], { stdio: "ignore" });
  await once(child, "exit");
  cleanup.gatewayProcessCleanupContexts.set(child, launch);
  cleanup.retireStoppedGatewayProcessCleanup(child);
  const budget = new DesktopQuitBudget(0, 100);
  expect(await cleanup.confirmOwnedGatewayProcessCleanup(child, budget)).toBe(false);
  budget.dispose();
  // The background attempt has not recorded its failure yet, so this waits for that same attempt;
  // a later join would start a second helper.
  expect(await cleanup.joinGatewayProcessRetirements()).toBe(false);
  expect(started.length).toBe(1);
  // The quit's own call put the child here; background retirements pass false for reportFailure
  // and add nothing.
  expect([...cleanup.quitUnconfirmedProcessTrees]).toEqual([child]);
});
