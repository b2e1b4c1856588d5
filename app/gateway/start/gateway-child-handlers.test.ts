/*
 * Runs real shell scripts as gateway children and checks what the handlers make of their end: a
 * message for the user, a restart, a quiet move to another port, or nothing. `run` spawns the
 * child, makes it the current one and attaches the handlers around mocks and a fake clock. Each
 * test sets the shared flags and child sets first, then waits for the child's own events before it
 * looks at the recorded failure, the mocks and the connection state.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { FakeClock } from "../../../hosts/memory/fake-clock.ts";
import type { StartupFailureCode } from "../../core/boot-state.ts";
import { ExitState } from "../../core/exit-state.ts";
import { DesktopStartupError } from "../../core/startup-error.ts";
import { SilentTelemetry } from "../../telemetry/silent-telemetry.ts";
import { GatewayChildren } from "../gateway-children.ts";
import type { GatewayConnection } from "../gateway-connection.ts";
import { type GatewayState, initialGatewayState } from "../gateway-state.ts";
import { GatewayChildHandlers } from "./gateway-child-handlers.ts";
import { GatewayLogFile } from "./gateway-log-file.ts";
import type { GatewayRestart } from "./gateway-restart.ts";

/**
 * The message goes to stderr, which the handlers gather into the same output tail as stdout.
 */
const PORT_LOST = "echo 127.0.0.1:18791 is already in use >&2; exit 1";
const READY = { revision: 1, profileKey: "primary" };

describe("the end of a gateway child", () => {
  let directory: string;
  let clock: FakeClock;
  let exit: ExitState;
  let children: GatewayChildren;
  let gatewayState: GatewayState;
  let hasExplicitPort: boolean;
  let isReady: boolean;
  // `isReady` drives both answers: whether the child had a ready authority to hand over, and
  // whether a restart was accepted. When the second is false, the handlers must tell the user
  // instead.
  const restart = {
    takeReadyAuthority: () => (isReady ? READY : null),
    scheduleGatewayUnexpectedExitRestart: vi.fn(() => isReady),
    cancelGatewayUnexpectedExitRestart: vi.fn(),
  };
  const recordCrash = vi.fn();
  const cleanup = {
    forgetGatewayProcessCleanup: vi.fn(),
    retireCrashedGatewayProcessCleanup: vi.fn(),
    retireStoppedGatewayProcessCleanup: vi.fn(),
  };
  const terminalError = vi.fn();

  beforeEach(() => {
    // The mocks are shared by all tests here, so their recorded calls must go before the next
    // "exactly once" check.
    vi.clearAllMocks();
    directory = mkdtempSync(join(tmpdir(), "gateway-child-"));
    clock = new FakeClock();
    exit = new ExitState();
    children = new GatewayChildren();
    gatewayState = initialGatewayState();
    hasExplicitPort = isReady = false;
  });
  afterEach(() => rmSync(directory, { recursive: true, force: true }));

  function run(script: string, command = "sh"): ChildProcess {
    const child = spawn(command, ["-c", script]);
    // The handlers compare against this when the child ends. Without it, the close would count as
    // that of a replaced child and publish nothing.
    children.current = child;
    const connection = {
      gatewayState,
      // Changes are written into the very object that the test holds, so `gatewayState.status`
      // shows each transition.
      transitionGatewayConnection: (change: object) => void Object.assign(gatewayState, change),
    };
    // This runs in the same tick as the spawn, so no event of the child can come before its
    // listeners.
    new GatewayChildHandlers(
      {
        applicationVersion: "1.2.3",
        clock,
        log: () => {},
        startupLog: () => {},
        exit,
        profiles: { userDataDir: directory },
        boot: { sendBootError: () => {} },
        children,
        connection: connection as Partial<GatewayConnection> as GatewayConnection,
        restart: restart as Partial<GatewayRestart> as GatewayRestart,
        cleanup,
        telemetry: Object.assign(new SilentTelemetry(), { recordCrash }),
        hasExplicitGatewayPort: () => hasExplicitPort,
        publishTerminalGatewayExitError: terminalError,
      },
      child,
      { log: new GatewayLogFile(join(directory, "gateway.log")), port: 18_791, spawnedAt: clock.wall() },
    );
    return child;
  }

  it.each<[string, RegExp, StartupFailureCode?]>([
    ["echo PELLOWMARSH_PROFILE_IN_USE; exit 1", /code=1 signal=null\n\nAnother Pellow/, "profile_in_use"],
    ["echo ValidationError: llm_profiles extra_forbidden; exit 1", /newer Pellowmarsh version.*\(1\.2\.3\)/],
    ["exit 0", /^gateway exited code=0 signal=null$/],
    ["kill -9 $$", /^gateway exited code=null signal=SIGKILL$/],
  ])("is explained to the user before readiness: %s", async (script, message, code) => {
    const child = run(script);
    // The handlers registered for the close first, so their work is done when this wait ends.
    await once(child, "close");
    const failure = children.failures.get(child);
    expect(failure?.message).toMatch(message);
    expect(failure).toEqual(expect.objectContaining(code ? { code } : {}));
    expect(terminalError).toHaveBeenCalledExactlyOnceWith(failure);
    expect(children.current).toBeNull();
    // The handlers do not wait for the log to finish closing, so its last line is polled for.
    await vi.waitFor(() => {
      expect(readFileSync(join(directory, "gateway.log"), "utf8")).toMatch(
        /\n\[desktop\] gateway exited .*\n$/,
      );
    });
  });

  // Before readiness, a lost port ends as "stopped" with no message, because the start goes on
  // with the next port. With an explicit port there is no next one: the restart is refused here,
  // and the failure is published.
  it("is quiet when only the port was lost, unless the user chose that port", async () => {
    const first = run(PORT_LOST);
    await once(first, "close");
    expect(gatewayState.status).toBe("stopped");
    expect(terminalError).not.toHaveBeenCalled();

    hasExplicitPort = true;
    const second = run(PORT_LOST);
    await once(second, "close");
    expect(terminalError).toHaveBeenCalledExactlyOnceWith(
      new DesktopStartupError(
        "gateway_port_lost",
        "gateway exited code=1 signal=null\nGateway port is already in use.",
      ),
    );
  });

  // A ready gateway that ends unasked is restarted even after code 0, but only an abnormal end
  // counts as a crash: "exit 0" records none, "kill -9" records one.
  it.each([
    ["exit 0", 0],
    ["kill -9 $$", 1],
  ])("is answered with a restart when the gateway was ready: %s", async (script, crashes) => {
    isReady = true;
    const child = run(script);
    await once(child, "close");
    const { scheduleGatewayUnexpectedExitRestart: schedule } = restart;
    expect(schedule).toHaveBeenCalledExactlyOnceWith(expect.any(Error), true, READY);
    expect(recordCrash).toHaveBeenCalledTimes(crashes);
    expect(cleanup.retireCrashedGatewayProcessCleanup).toHaveBeenCalledExactlyOnceWith(child);
    expect(terminalError).not.toHaveBeenCalled();
  });

  it("changes nothing when it was asked for, but starts the clean-up", async () => {
    isReady = true;
    const child = run("exit 3");
    // Both changes come before any event of the child can fire. The stopping mark selects the
    // clean-up at the exit, and the cleared current child makes the close return before a failure
    // is stored, although code 3 is abnormal and a ready authority exists.
    children.stopping.add(child);
    children.current = null;
    await once(child, "close");
    expect(cleanup.retireStoppedGatewayProcessCleanup).toHaveBeenCalledExactlyOnceWith(child);
    expect(children.failures.has(child)).toBe(false);
    expect(restart.scheduleGatewayUnexpectedExitRestart).not.toHaveBeenCalled();
    expect(gatewayState.status).toBe("starting");
  });

  it("is reported once when the program could not be started at all", async () => {
    const child = run("", join(directory, "missing"));
    // `once` from node:events would reject on the error event that a failed spawn emits first.
    // That error already clears the current child, so the close that follows does not report a
    // second time.
    await new Promise((resolve) => child.once("close", resolve));
    expect(children.failures.get(child)?.message).toMatch(/^gateway failed to start: .*ENOENT/);
    expect(terminalError).toHaveBeenCalledOnce();
  });

  it("is noticed although a process that it left behind holds its output open", async () => {
    gatewayState.status = "ready";
    // The background sleep inherits stdout and prints its id through `$!`. The shell then dies,
    // but the open pipe holds back the close.
    const child = run("sleep 30 & echo $!; kill -9 $$");
    // The wait for the exit is set up before the output is read, since the exit could otherwise
    // pass unnoticed.
    const exited = once(child, "exit");
    const pid = await new Promise<number>((resolve) => {
      child.stdout?.once("data", (chunk) => resolve(Number(chunk)));
    });
    try {
      await exited;
      // Another program may have its port already.
      expect(gatewayState.status).toBe("stopped");
      expect(terminalError).not.toHaveBeenCalled();
      const closed = once(child, "close");
      // This is exactly the handlers' patience: the timer destroys both streams, which lets the
      // close come and the failure be published.
      await clock.advance(2000);
      await closed;
      expect(terminalError).toHaveBeenCalledOnce();
    } finally {
      // The sleep outlives its shell and would otherwise run on for up to 30 seconds after the
      // test.
      process.kill(pid, "SIGKILL");
    }
  });
});
