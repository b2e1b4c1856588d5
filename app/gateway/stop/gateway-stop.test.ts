/*
 * Checks how a gateway child is asked to end, when it is killed and what is remembered about it
 * meanwhile. `stopOn()` builds the object under test for a named platform around shared stubs, and
 * `run()` makes a shell script the current child in place of a gateway. Processes and signals are
 * real while the clock is fake, so a test moves the kill timers by hand but waits for real exits
 * through events. A timer counts from the moment it is set, so that moment must have passed before
 * the clock is advanced.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { freePort, installTestRuntime, TestProfile } from "../../../companions/gateway/testing.ts";
import { FakeClock, settle } from "../../../hosts/memory/fake-clock.ts";
import { ExitState } from "../../core/exit-state.ts";
import { GatewayChildren } from "../gateway-children.ts";
import type { GatewayConnection } from "../gateway-connection.ts";
import { type GatewayState, initialGatewayState } from "../gateway-state.ts";
import { desktopProfileFingerprint } from "../ownership/desktop-gateway-ownership.ts";
import { GATEWAY_SHUTDOWN_KILL_AFTER_MS, GatewayStop, type GatewayStopDeps } from "./gateway-stop.ts";

const URL_OF_GATEWAY = "http://127.0.0.1:18791";

describe("GatewayStop", () => {
  let stateDir: string;
  let clock: FakeClock;
  let children: GatewayChildren;
  const started: ChildProcess[] = [];
  // Stands for the older shutdown request, and would accept it. A call to it shows that a child
  // was not asked through its ownership record.
  const fetchOlder = vi.fn(async () => new Response(null, { status: 202 }));
  const cancelRestart = vi.fn();
  const clearReusableGatewayState = vi.fn();
  let gatewayState: GatewayState;

  beforeEach(() => {
    vi.clearAllMocks();
    stateDir = mkdtempSync(join(tmpdir(), "gateway-stop-"));
    clock = new FakeClock();
    children = new GatewayChildren();
    // Owned and ready, since `stopGateway()` passes over a gateway that isn't owned, and a
    // shutdown request counts only for one that is ready.
    gatewayState = { ...initialGatewayState(), url: URL_OF_GATEWAY, owned: true, status: "ready" };
  });
  afterEach(() => {
    // Empties the shared list while it kills. SIGKILL is needed because some of the scripts ignore
    // SIGTERM.
    for (const child of started.splice(0)) child.kill("SIGKILL");
    rmSync(stateDir, { recursive: true, force: true });
  });

  // The platform only selects the branch, so the Windows paths run on the test's own system. The
  // state object is shared and not copied: a test changes its fields in place, and the object
  // under test sees that.
  function stopOn(platform: NodeJS.Platform, more: Partial<GatewayStopDeps> = {}): GatewayStop {
    const connection: Partial<GatewayConnection> = {
      gatewayState,
      transitionGatewayConnection: () => {},
      clearReusableGatewayState,
    };
    return new GatewayStop({
      platform,
      clock,
      log: () => {},
      startupLog: () => {},
      exit: new ExitState(),
      profiles: { stateDir },
      children,
      connection: connection as GatewayConnection,
      desktopMonitoredFetch: fetchOlder,
      clearPreviewLeases: () => {},
      cancelGatewayUnexpectedExitRestart: cancelRestart,
      dropLateReadiness: () => {},
      joinGatewayProcessRetirements: async () => true,
      ...more,
    });
  }

  /** A child that says when it is ready to be stopped. */
  async function run(script: string, options: { readonly detached?: boolean } = {}): Promise<string> {
    const child = spawn("sh", ["-c", script], options);
    started.push(child);
    children.current = child;
    // A script prints its line after it has set its trap, so no signal can arrive too early. The
    // text returned is also what makes the stub of the retirements below true.
    const [line] = await once(child.stdout, "data");
    return String(line).trim();
  }

  it("on Windows asks exactly the launched gateway to drain, and sends it no signal", async () => {
    const runtime = await installTestRuntime();
    const profile = new TestProfile(runtime.launcher);
    try {
      const port = await freePort();
      const child = profile.serve(port);
      await profile.control.until("started");
      children.current = child;
      // With this context the request goes to the listener that proves this launch. Without it the
      // older request would be used.
      children.ownershipContexts.set(child, {
        nonce: profile.nonce,
        ownershipDir: profile.ownership,
        profileFingerprint: desktopProfileFingerprint(profile.home),
        port,
      });
      const stop = stopOn("win32");
      stop.stopGateway();
      // The child stops being the current one at once, but it is still live and owned until it has
      // ended.
      expect(children.current).toBeNull();
      expect(stop.liveLifecycleOwnedGatewayProcesses()).toEqual([child]);
      // Code 0 and no signal show that the gateway drained by itself. The fake clock stands still,
      // so the kill timer can't have fired.
      expect(await once(child, "close")).toEqual([0, null]);
      expect(children.stopping.size).toBe(0);
      expect(stop.gatewayHardTerminatedProcesses.has(child)).toBe(false);
    } finally {
      await profile.remove();
      runtime.remove();
    }
  });

  it("on Windows ends a gateway that cannot prove itself by signals alone, and keeps the lock's path", async () => {
    mkdirSync(stateDir, { recursive: true });
    for (const name of ["gateway.pid", "gateway.pid.lock"]) writeFileSync(join(stateDir, name), "");
    await run('trap "" TERM; echo ready; while :; do sleep 0.05; done');
    const child = children.current;
    if (!child) throw new Error("No child.");
    // No record in this directory belongs to the launch, so the gateway can't be asked and is
    // terminated right away.
    const launch = { nonce: "n".repeat(43), ownershipDir: stateDir, profileFingerprint: "f".repeat(64) };
    children.ownershipContexts.set(child, { ...launch, port: 18_791 });
    const stop = stopOn("win32");
    const isGone = stop.waitForGatewayProcessExit(child);
    stop.stopGateway();
    // Looking for the record takes real time. The backstop of 5000 ms is set in the same step that
    // marks the child, so the clock may move from here on: nothing at 4999, SIGKILL at 5000.
    await vi.waitFor(() => expect(stop.gatewayHardTerminatedProcesses.has(child)).toBe(true));
    await clock.advance(4999);
    expect(child.signalCode).toBeNull();
    await clock.advance(1);
    expect(await isGone).toBe(true);
    expect(child.signalCode).toBe("SIGKILL");
    expect(fetchOlder).not.toHaveBeenCalled();
    // Nobody waits for the removal of the file, so the test has to poll for it.
    await vi.waitFor(() => expect(existsSync(join(stateDir, "gateway.pid"))).toBe(false));
    expect(existsSync(join(stateDir, "gateway.pid.lock"))).toBe(true);
  });

  it("elsewhere lets the gateway drain, and kills it only when it takes longer than any drain", async () => {
    await run('trap "" TERM; echo ready; while :; do sleep 0.05; done');
    const child = children.current;
    if (!child) throw new Error("No child.");
    const stop = stopOn("linux");
    // SIGTERM goes out at once and is what starts the drain; SIGKILL waits for the full 75,000 ms.
    stop.stopGateway();
    await clock.advance(GATEWAY_SHUTDOWN_KILL_AFTER_MS - 1);
    expect(child.signalCode).toBeNull();
    // Listens before the clock moves, or the exit could be missed.
    const exited = once(child, "exit");
    await clock.advance(1);
    await exited;
    expect(child.signalCode).toBe("SIGKILL");
  });

  it("ends a launcher together with the gateway that it started", async () => {
    // Detached, the shell leads a process group of its own, and a signal to the negative process
    // id reaches the sleeping process, too. Without that, the close below would take up to 60
    // seconds.
    await run("sleep 60 & echo ready; wait", { detached: true });
    const child = children.current;
    if (!child) throw new Error("No child.");
    children.treeLeaders.add(child);
    stopOn("linux").terminateGatewayProcess(child, "SIGKILL");
    // The second process holds the output open for as long as it lives.
    await once(child, "close");
  });

  it("on Windows starts one tree kill for a launcher, and falls back to the launcher itself", async () => {
    await run("echo ready; exec sleep 60");
    const child = children.current;
    if (!child) throw new Error("No child.");
    children.treeLeaders.add(child);
    // Fails like a tree kill that didn't work, so the fallback signals the child directly. Because
    // of `exec`, that child is the sleeping process itself.
    const spawnProcess = vi.fn(() => spawn("false"));
    const stop = stopOn("win32", { spawnProcess });
    stop.terminateGatewayProcess(child, "SIGTERM");
    // Joins the kill that is already running, so no second process is started for it.
    stop.terminateGatewayProcess(child, "SIGKILL");
    await once(child, "exit");
    expect(spawnProcess).toHaveBeenCalledOnce();
    // The entry is removed in a promise callback, which may run only after the child's exit.
    await settle();
    expect(stop.gatewayProcessTreeTerminations.size).toBe(0);
  });

  it("does not forget a gateway that was started while it cleaned up after the last one", async () => {
    const stop = stopOn("linux", {
      // The new child appears after the stop has found nothing to end. Clearing the state now
      // would leave that child running with nothing to stop it.
      joinGatewayProcessRetirements: async () => Boolean(await run("echo ready; exec sleep 60")),
    });
    await stop.stopOwnedGatewayAndWait();
    expect(clearReusableGatewayState).not.toHaveBeenCalled();
  });

  // Origin and path must match exactly, while a query is ignored. Port 18792 is another origin,
  // and an address that can't be parsed is refused before it is read.
  it.each([
    ["POST", `${URL_OF_GATEWAY}/api/system/shutdown`, true],
    ["POST", `${URL_OF_GATEWAY}/api/system/shutdown?now=1`, true],
    ["GET", `${URL_OF_GATEWAY}/api/system/shutdown`, false],
    ["POST", "http://127.0.0.1:18792/api/system/shutdown", false],
    ["POST", `${URL_OF_GATEWAY}/api/system/shutdown/x`, false],
    ["POST", "not an address", false],
  ])("takes the end that the Control UI asks for as wanted: %s %s", async (method, url, isWanted) => {
    await run("echo ready; exec sleep 60");
    let request = (_: { readonly url: string; readonly method: string }) => {};
    const observeRequests = vi.fn((listener: typeof request) => {
      request = listener;
      return () => {};
    });
    const stop = stopOn("linux");
    stop.installGatewayShutdownRequestInterceptor({ page: { storage: { observeRequests } } });
    // A second window must not add a second listener, which would note each request twice.
    stop.installGatewayShutdownRequestInterceptor({ page: { storage: { observeRequests } } });
    expect(observeRequests).toHaveBeenCalledOnce();
    // A gateway that is still starting refuses the request, so its later end must not pass as
    // wanted.
    gatewayState.status = "starting";
    request({ url, method });
    expect(children.stopping.size).toBe(0);
    gatewayState.status = "ready";
    request({ url, method });
    expect(children.stopping.size).toBe(isWanted ? 1 : 0);
    expect(cancelRestart).toHaveBeenCalledTimes(isWanted ? 1 : 0);
    // Unlike `stopGateway()`, the note leaves the child in place and sends no signal.
    expect(children.current).not.toBeNull();
    // The child is still running after the longest drain, so it has refused. The note is dropped,
    // and a later end counts as a crash again.
    await clock.advance(GATEWAY_SHUTDOWN_KILL_AFTER_MS);
    expect(children.stopping.size).toBe(0);
  });
});
