/*
 * Tests how a gateway child is awaited, joined, observed and, on Windows, ended with its whole
 * process tree. Time comes from a fake clock wherever a deadline matters, so a test starts the
 * operation without awaiting it, advances the clock and then reads the result. Most children are
 * bare event emitters or plain strings; one real Node process supplies a genuine exit and close.
 * Several callbacks throw on purpose, to show that a failing diagnostic does not change the
 * outcome.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { EventEmitter, once } from "node:events";
import { expect, it, vi } from "vitest";
import { FakeClock } from "../../hosts/memory/fake-clock.ts";
import {
  type GatewayReadiness,
  observeGatewayProcessLifecycle,
  stopAndJoinLifecycleProcesses,
  waitForGatewayReadiness,
} from "./gateway-lifecycle.ts";
import { terminateWindowsProcessTree } from "./stop/windows-process-tree.ts";

// The whole time is 4000 + 2000 = 6000 ms. Ready at 4500 lies past the primary deadline but within
// the grace, so it counts as late; ready at 6000 coincides with the end and is a timeout.
it.each([
  ["at once", 0, { status: "ready", late: false }],
  ["after the primary deadline", 4500, { status: "ready", late: true }],
  ["only when the time is over", 6000, { status: "timeout" }],
])("answers a gateway that is ready %s", async (_, readyAt, expected) => {
  const clock = new FakeClock();
  let readiness: GatewayReadiness | null = null;
  void waitForGatewayReadiness({
    primaryTimeoutMs: 4000,
    lateGraceMs: 2000,
    pollIntervalMs: 500,
    probe: async () => clock.monotonic() >= readyAt,
    clock,
  }).then((result) => {
    readiness = result;
  });
  await clock.advance(6000);
  expect(readiness).toEqual(expected);
  // No timer may outlive the answer, whichever way it came.
  expect(clock.pending).toBe(0);
});

it("gives up a probe that never answers, and never calls a dead child ready", async () => {
  const clock = new FakeClock();
  // A grace of -1 adds nothing, so the silent probe is given up at 1000 ms.
  const times = { primaryTimeoutMs: 1000, lateGraceMs: -1, pollIntervalMs: 0, clock };
  const silent = waitForGatewayReadiness({ ...times, probe: () => new Promise(() => {}) });
  await clock.advance(1000);
  expect(await silent).toEqual({ status: "timeout" });

  let message = "";
  // The child dies while the probe runs, and the probe still answers true. The exit must outweigh
  // that answer.
  const probe = vi.fn(async () => {
    message = "gateway exited code=1 signal=null";
    return true;
  });
  const died = { status: "exited", message: "gateway exited code=1 signal=null" };
  expect(await waitForGatewayReadiness({ ...times, probe, exitMessage: () => message })).toEqual(died);
  expect(await waitForGatewayReadiness({ ...times, probe, exitMessage: () => message })).toEqual(died);
  // In the second run the exit message was there from the start, so no probe was made.
  expect(probe).toHaveBeenCalledTimes(1);
});

it("joins a child that was published while its predecessor was awaited", async () => {
  const live = new Set(["first"]);
  let current: string | null = "first";
  const stopped: string[] = [];
  const join = {
    currentProcess: () => current,
    stopCurrentProcess: (child: string) => {
      stopped.push(child);
      current = null;
    },
    liveProcesses: () => [...live],
    // The successor appears only during the wait for "first". A join that read the current child
    // just once would miss it.
    waitForExit: async (child: string) => {
      live.delete(child);
      if (child === "first") {
        current = "second";
        live.add("second");
      }
      return true;
    },
  };
  expect(await stopAndJoinLifecycleProcesses(join)).toBe(true);
  expect(stopped).toEqual(["first", "second"]);
  // This child lives without being the current one. A single failed wait makes the join answer
  // false, with no further try.
  live.add("stubborn");
  const waitForExit = vi.fn(async () => false);
  expect(await stopAndJoinLifecycleProcesses({ ...join, waitForExit })).toBe(false);
  expect(waitForExit).toHaveBeenCalledTimes(1);
});

it("tells a requested end from a crash, and keeps messages out of the log", async () => {
  const reports: (readonly [string, Readonly<Record<string, unknown>>])[] = [];
  const options = {
    instanceId: "id",
    supervisorPid: 1,
    platform: "win32",
    restartAttempt: 0,
    // The event is kept before the throw, so the test can read it while the observer has to
    // survive a failing log.
    report: (event: string, detail = {}) => {
      reports.push([event, detail]);
      throw new Error("The log is full.");
    },
  } as const;
  const of = (name: string) => reports.filter(([event]) => event === name).map(([, detail]) => detail);
  const child = spawn(process.execPath, ["-e", "process.exitCode = 7"], { stdio: "ignore" });
  const observer = observeGatewayProcessLifecycle(child, options);
  // An emitter throws on an error event that nobody hears, so this line also needs the observer to
  // listen. The message must stay out of the reports.
  child.emit("error", Object.assign(new Error("secret argument"), { code: "EPERM" }));
  observer.requestTermination("SIGTERM");
  observer.requestTermination("SIGTERM");
  observer.requestStop("desktop_stop");
  // The second stop is not reported, and the first reason stays with the exit.
  observer.requestStop("desktop_quit");
  await once(child, "close");
  // The child has closed by now, so this request adds no report; the count below remains 1.
  observer.requestTermination("SIGKILL");
  // Code 7 alone would look like a crash, but the earlier stop request decides the outcome.
  expect(of("gateway_process_exit_observed")).toMatchObject([
    {
      code: 7,
      signal: null,
      outcome: "stop_requested",
      stop_reason: "desktop_stop",
      windows_status_hex: "0x00000007",
    },
  ]);
  expect(of("gateway_process_termination_requested")).toHaveLength(1);
  expect(of("gateway_process_stop_requested")).toHaveLength(1);
  expect(JSON.stringify(reports)).not.toContain("secret");

  const crashed = new EventEmitter() as ChildProcess;
  observeGatewayProcessLifecycle(crashed, options);
  // The hexadecimal form reads the code as an unsigned 32-bit number: 4294967296 - 1073741819 =
  // 3221225477, which is 0xc0000005.
  crashed.emit("exit", -1073741819, null);
  expect(of("gateway_process_exit_observed").at(-1)).toMatchObject({
    outcome: "nonzero_exit",
    windows_status_hex: "0xc0000005",
  });
});

it.each([
  ["exit 0", 0, true, null],
  ["exit 128", 128, false, { timedOut: false, exitCode: 128, signal: null, error: null }],
  ["no end", null, false, { timedOut: true, exitCode: null, error: "taskkill exceeded 5000ms" }],
])("ends a Windows process tree: %s", async (_, code, isStopped, failure) => {
  const clock = new FakeClock();
  const tool = Object.assign(new EventEmitter(), { exitCode: null, signalCode: null, kill: vi.fn() });
  const spawnProcess = vi.fn(() => tool as unknown as ChildProcess);
  // The throw must not keep the fallback from running.
  const onFailure = vi.fn(() => {
    throw new Error("A diagnostic that fails.");
  });
  const fallback = vi.fn();
  const result = terminateWindowsProcessTree({
    pid: 42,
    timeoutMs: 5000,
    clock,
    spawnProcess,
    onFailure,
    fallback,
  });
  // The tool is named by its full path, so the search path has no say in which program runs.
  const program = expect.stringMatching(/^C:\\Windows\\System32\\taskkill\.exe$/i);
  expect(spawnProcess).toHaveBeenCalledWith(program, ["/pid", "42", "/t", "/f"], expect.anything());
  if (code !== null) tool.emit("exit", code, null);
  // Only the case without an exit reaches the deadline; the others were decided by the event
  // before it.
  await clock.advance(5000);
  expect(await result).toBe(isStopped);
  expect(onFailure.mock.calls).toEqual(failure ? [[expect.objectContaining({ pid: 42, ...failure })]] : []);
  expect(fallback).toHaveBeenCalledTimes(failure ? 1 : 0);
  // The tool is killed only if it never ended by itself.
  expect(tool.kill).toHaveBeenCalledTimes(code === null ? 1 : 0);
});

it("cancels a Windows tree kill without a last resort", async () => {
  const tool = Object.assign(new EventEmitter(), { exitCode: null, signalCode: null, kill: vi.fn() });
  const spawnProcess = vi.fn(() => tool as unknown as ChildProcess);
  const fallback = vi.fn();
  const controller = new AbortController();
  const options = { pid: 42, timeoutMs: 5000, spawnProcess, fallback, signal: controller.signal };
  const running = terminateWindowsProcessTree(options);
  controller.abort();
  // The second call gets a signal that is already aborted and answers false without starting the
  // tool, so the spawn count stays 1.
  expect([await running, await terminateWindowsProcessTree(options)]).toEqual([false, false]);
  expect(spawnProcess).toHaveBeenCalledTimes(1);
  expect(tool.kill).toHaveBeenCalledWith("SIGKILL");
  expect(fallback).not.toHaveBeenCalled();
});
