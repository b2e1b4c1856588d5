/*
 * Drives GatewayStart with a fake startGateway whose promises stay pending until a test resolves
 * or rejects them by hand. The exit, open-flow and writer objects are real, while restart and
 * inputs are plain objects that a test changes in mid-flight, which is how a running start becomes
 * out of date. Call counts on startGateway show whether asks were shared, queued or retried, and
 * the calls of gatewayOwed show which failures have to be made good later.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import { settle } from "../../../hosts/memory/fake-clock.ts";
import { ExitState } from "../../core/exit-state.ts";
import { OpenFlowAuthority } from "../../core/open-flow-authority.ts";
import { DesktopStartupError } from "../../core/startup-error.ts";
import { DesktopWriterAdmission } from "../../core/writer-admission.ts";
import { SilentTelemetry } from "../../telemetry/silent-telemetry.ts";
import type { GatewayConnection } from "../gateway-connection.ts";
import { type GatewayState, initialGatewayState } from "../gateway-state.ts";
import { GatewayStart, type GatewayStartDeps } from "./gateway-start.ts";
import {
  type GatewayStartAuthority,
  GatewayStartCancelledError,
  GatewayStartSupersededError,
} from "./start-authority.ts";

describe("GatewayStart", () => {
  let exit: ExitState;
  let openFlow: OpenFlowAuthority;
  let writers: DesktopWriterAdmission;
  // Null means that no restart series is active. A start that begins then passes the series check
  // whatever this becomes later.
  let restart: { activeGeneration: number | null };
  let inputs: GatewayStartDeps["inputs"];
  let start: GatewayStart;
  let gatewayState: GatewayState;
  // Filled by the default fake in the order of its calls. A call answered by mockRejectedValueOnce
  // adds nothing here, so an index can differ from the number of the call.
  let attempts: { resolve(state: GatewayState): void; reject(error: Error): void }[];
  const startGateway = vi.fn<(authority: GatewayStartAuthority) => Promise<GatewayState>>();
  const sendBootStatus = vi.fn();
  const gatewayOwed = vi.fn();

  beforeEach(() => {
    // This drops the implementations too, so the default of startGateway has to be set again for
    // each test.
    vi.resetAllMocks();
    exit = new ExitState();
    openFlow = new OpenFlowAuthority(exit, { activeKey: "primary" });
    writers = new DesktopWriterAdmission();
    restart = { activeGeneration: null };
    // A ring of two ports with the cursor on the last one, so that a start that sets it back to
    // the first can be told from one that leaves it.
    inputs = {
      gatewayPorts: { first: 18_791, last: 18_792 },
      gatewayPortCursor: 18_792,
      hasExplicitGatewayPort: () => false,
    };
    gatewayState = initialGatewayState();
    attempts = [];
    startGateway.mockImplementation(
      () => new Promise((resolve, reject) => void attempts.push({ resolve, reject })),
    );
    const connection: Partial<GatewayConnection> = { gatewayState, transitionGatewayConnection: () => {} };
    start = new GatewayStart({
      log: () => {},
      openFlow,
      writers,
      boot: { sendBootStatus },
      connection: connection as GatewayConnection,
      inputs,
      restart,
      telemetry: new SilentTelemetry(),
      startGateway,
      gatewayOwed,
    });
  });

  it("runs one start for all who ask under the same authority", async () => {
    const [first, second] = [start.ensureGatewayStarted(), start.ensureGatewayStarted()];
    // A start awaits its predecessor, even a null one, before it calls startGateway. Without this
    // pause attempts[0] would still be undefined, the optional call would do nothing, and the test
    // would hang.
    await settle();
    attempts[0]?.resolve(gatewayState);
    expect(await Promise.all([first, second])).toEqual([gatewayState, gatewayState]);
    expect(startGateway).toHaveBeenCalledOnce();
    expect(sendBootStatus).toHaveBeenCalledOnce();
    // The start attached its own cleanup to the promise before the callers could await it, so the
    // field is already cleared here.
    expect(start.gatewayStartPromise).toBeNull();
  });

  it.each<[string, () => unknown]>([
    ["a newer open request", () => openFlow.advance()],
    [
      "the end of the series that it belongs to",
      () => {
        restart.activeGeneration = null;
      },
    ],
  ])("lets a start end that is out of date by %s, and begins a new one only then", async (_, supersede) => {
    // Has to be set before the first ask: the start remembers 7, and the change to null then ends
    // its series.
    restart.activeGeneration = 7;
    const first = start.ensureGatewayStarted();
    await settle();
    supersede();
    // The first of these asks creates a start that waits for the old one, and the second joins it.
    // That makes two calls of startGateway in all, not three.
    const next = [start.ensureGatewayStarted(), start.ensureGatewayStarted()];
    await settle();
    expect(startGateway).toHaveBeenCalledOnce();
    // The waiting start swallows this failure and goes on, while the caller of the first start
    // still gets it.
    attempts[0]?.reject(new GatewayStartSupersededError());
    await expect(first).rejects.toThrow(/superseded/);
    await settle();
    expect(startGateway).toHaveBeenCalledTimes(2);
    attempts[1]?.resolve(gatewayState);
    expect(await Promise.all(next)).toEqual([gatewayState, gatewayState]);
  });

  it("never begins a start that has become out of date while it waited", async () => {
    const first = start.ensureGatewayStarted();
    await settle();
    openFlow.advance();
    const second = start.ensureGatewayStarted();
    // The first advance makes the second ask a start of its own. This one outdates that start
    // while it still waits, so it throws at its check and never reaches startGateway.
    openFlow.advance();
    attempts[0]?.resolve(gatewayState);
    await first;
    await expect(second).rejects.toThrow(GatewayStartSupersededError);
    expect(startGateway).toHaveBeenCalledOnce();
  });

  it("tries the next port only when one was lost, from the first port of the ring", async () => {
    // The lost port uses up the first of two attempts. The second error is of another kind, so it
    // is thrown at once.
    startGateway
      .mockRejectedValueOnce(new DesktopStartupError("gateway_port_lost", "taken"))
      .mockRejectedValueOnce(new Error("no such profile"));
    await expect(start.ensureGatewayStarted()).rejects.toThrow("no such profile");
    expect(startGateway).toHaveBeenCalledTimes(2);
    // Set back from 18792 once before the attempts. The fake launch searches no port, so nothing
    // moves it on.
    expect(inputs.gatewayPortCursor).toBe(18_791);

    // With an explicit port there is one attempt and no other port to try, so even a lost port is
    // thrown: two calls before, three now.
    inputs.hasExplicitGatewayPort = () => true;
    startGateway.mockRejectedValueOnce(new DesktopStartupError("gateway_port_lost", "taken"));
    await expect(start.ensureGatewayStarted()).rejects.toThrow("taken");
    expect(startGateway).toHaveBeenCalledTimes(3);
  });

  it("is owed again when somebody else has prevented it, but not when it has failed by itself", async () => {
    startGateway.mockRejectedValueOnce(new GatewayStartCancelledError());
    await expect(start.ensureGatewayStarted()).rejects.toThrow(/cancelled/);
    expect(gatewayOwed).toHaveBeenCalledExactlyOnceWith(openFlow.revision);

    // The writers are open and the open request is current, so this failure is the start's own and
    // the count stays at one.
    startGateway.mockRejectedValueOnce(new Error("no such profile"));
    await start.ensureGatewayStarted().catch(() => {});
    expect(gatewayOwed).toHaveBeenCalledOnce();

    const failure = start.ensureGatewayStarted().catch(() => {});
    await settle();
    // An exit that begins during the start puts its open request out of date, so the failure
    // counts as prevented. This is attempts[0] because both earlier calls were answered by
    // one-time rejections.
    exit.isQuitting = true;
    attempts[0]?.reject(new GatewayStartSupersededError());
    await failure;
    expect(gatewayOwed).toHaveBeenCalledTimes(2);
    // Taken back so that the last case depends on the closed writers alone.
    exit.isQuitting = false;

    // While the writers are closed, the kind of error doesn't matter: even a plain Error makes the
    // gateway owed.
    writers.close("import");
    startGateway.mockRejectedValueOnce(new Error("Desktop writer admission is closed"));
    await start.ensureGatewayStarted().catch(() => {});
    expect(gatewayOwed).toHaveBeenCalledTimes(3);
  });
});
