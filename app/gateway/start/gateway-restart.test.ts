import { beforeEach, describe, expect, it, vi } from "vitest";
import { FakeClock } from "../../../hosts/memory/fake-clock.ts";
import { ExitState } from "../../core/exit-state.ts";
import { OpenFlowAuthority } from "../../core/open-flow-authority.ts";
import { DesktopWriterAdmission } from "../../core/writer-admission.ts";
import type { GatewayConnection } from "../gateway-connection.ts";
import { type GatewayState, initialGatewayState } from "../gateway-state.ts";
import { GatewayRestart } from "./gateway-restart.ts";

describe("GatewayRestart", () => {
  let clock: FakeClock;
  let writers: DesktopWriterAdmission;
  let openFlow: OpenFlowAuthority;
  let start: () => Promise<GatewayState>;
  let restart: GatewayRestart;
  const log = vi.fn();
  const terminalError = vi.fn();
  const restarted = vi.fn();
  const owed = vi.fn();
  const starts: number[] = [];

  const gatewayState: GatewayState = initialGatewayState();
  const ready = async () => ({ ...gatewayState, status: "ready" as const });
  const crash = () => restart.scheduleGatewayUnexpectedExitRestart("crashed", true, openFlow.take());

  beforeEach(() => {
    vi.clearAllMocks();
    starts.length = 0;
    clock = new FakeClock();
    writers = new DesktopWriterAdmission();
    const exit = new ExitState();
    openFlow = new OpenFlowAuthority(exit, { activeKey: "primary" });
    const connection: Partial<GatewayConnection> = { gatewayState, transitionGatewayConnection: () => {} };
    restart = new GatewayRestart({
      clock,
      log,
      exit,
      openFlow,
      writers,
      boot: { sendBootStatus: () => {} },
      connection: connection as GatewayConnection,
      ensureGatewayStarted: () => {
        starts.push(clock.monotonic());
        return start();
      },
      publishTerminalGatewayExitError: terminalError,
      gatewayRestarted: restarted,
      gatewayOwed: owed,
    });
  });

  it("tries three times, 1, 2 and 4 seconds after each failure, however often a failure is reported", async () => {
    start = async () => {
      // The close handler of the replacement reports first, then the failing start.
      restart.scheduleGatewayUnexpectedExitRestart("exited again", false);
      throw new Error("did not start");
    };
    expect(crash()).toBe(true);
    expect(crash()).toBe(true);
    await clock.advance(60_000);
    expect(starts).toEqual([1000, 3000, 7000]);
    expect(terminalError).toHaveBeenCalledExactlyOnceWith("exited again");
    expect(restart.activeGeneration).toBeNull();
  });

  it("begins a new series after a restart that worked, and says that the gateway is back", async () => {
    start = ready;
    crash();
    await clock.advance(1000);
    crash();
    await clock.advance(1000);
    expect(starts).toEqual([1000, 2000]);
    expect(restarted).toHaveBeenCalledTimes(2);
    expect(owed).not.toHaveBeenCalled();
  });

  it("stays silent about a restart that a newer open request has overtaken", async () => {
    start = async () => {
      openFlow.advance();
      return ready();
    };
    crash();
    await clock.advance(1000);
    expect(restarted).not.toHaveBeenCalled();
  });

  it.each<[string, () => void]>([
    ["a cancelled series", () => restart.cancelGatewayUnexpectedExitRestart("desktop settings save started")],
    ["a closed writer admission", () => writers.close("quit")],
  ])("starts nothing after %s, and leaves word that the gateway has to come back", async (_, interrupt) => {
    start = ready;
    crash();
    interrupt();
    await clock.advance(60_000);
    expect(starts).toEqual([]);
    expect(owed).toHaveBeenCalledOnce();
  });

  it("leaves word too when the restart fails while the profile is taken", async () => {
    start = async () => {
      writers.close("quit");
      throw new Error("cancelled");
    };
    crash();
    await clock.advance(60_000);
    expect(owed).toHaveBeenCalledOnce();
    expect(terminalError).not.toHaveBeenCalled();
  });

  it("leaves a crash to the caller that belongs to an older request, or comes while the profile is taken", () => {
    const old = openFlow.take();
    openFlow.advance();
    expect(restart.scheduleGatewayUnexpectedExitRestart("crashed", true, old)).toBe(false);
    expect(restart.scheduleGatewayUnexpectedExitRestart("crashed", false, openFlow.take())).toBe(false);
    writers.close("update");
    expect(crash()).toBe(false);
  });
});
