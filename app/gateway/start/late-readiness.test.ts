/*
 * Runs LateReadiness on a fake clock, with a gateway that becomes ready at a chosen time. The
 * fakes for proof, page load, boot status and publishing each add a word to one shared list, so a
 * test compares the order of the adoption as well as its content. The connection state is one
 * object that the fakes change in place, and the watch reads it again at each check.
 */
import type { ChildProcess } from "node:child_process";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { FakeClock } from "../../../hosts/memory/fake-clock.ts";
import { ExitState } from "../../core/exit-state.ts";
import { OpenFlowAuthority } from "../../core/open-flow-authority.ts";
import { GatewayChildren } from "../gateway-children.ts";
import type { GatewayConnection } from "../gateway-connection.ts";
import { type GatewayState, initialGatewayState } from "../gateway-state.ts";
import { GATEWAY_LATE_READY_OBSERVATION_MS, LateReadiness } from "./late-readiness.ts";

describe("LateReadiness", () => {
  // In Node both fields stay null until a child process has ended, so this one looks alive.
  const child = { exitCode: null, signalCode: null } as ChildProcess;
  let clock: FakeClock;
  let exit: ExitState;
  let readyAt: number;
  let gatewayState: GatewayState;
  let late: LateReadiness;
  let steps: string[];
  let whileLoading: () => void;
  const ownReadinessCheck = vi.fn(async () => clock.monotonic() >= readyAt);

  beforeEach(() => {
    // Clears the recorded calls but keeps the implementation, so the probe count below starts from
    // zero.
    vi.clearAllMocks();
    clock = new FakeClock();
    exit = new ExitState();
    readyAt = 60_000;
    steps = [];
    whileLoading = () => {};
    // A watch begins only with a URL and a status other than ready.
    gatewayState = { ...initialGatewayState(), url: "http://127.0.0.1:18791", owned: true, status: "error" };
    const children = new GatewayChildren();
    children.current = child;
    // Without this entry no watch begins. It is compared by identity later, so a replaced entry
    // would end the watch.
    children.ownershipContexts.set(child, { nonce: "", ownershipDir: "", profileFingerprint: "", port: 1 });
    const connection: Partial<GatewayConnection> = {
      gatewayState,
      gatewayConnectionInstanceId: "one",
      gatewayProfileKey: "primary",
    };
    late = new LateReadiness({
      clock,
      log: () => {},
      exit,
      openFlow: new OpenFlowAuthority(exit, { activeKey: "primary" }),
      writers: { closed: false },
      boot: { clearError: () => steps.push("error cleared"), sendBootStatus: (phase) => steps.push(phase) },
      children,
      connection: connection as GatewayConnection,
      probes: { ownReadinessCheck },
      readiness: {
        // push returns the new length, so this notes the step and yields true in one expression.
        verifyOwnedGatewayLaunch: async () => steps.push("proven") > 0,
        // Changes the state that the connection holds. The watch stops being current at that
        // moment, so its last check has to come before publishing.
        publishResumedOwnedGateway: () => {
          steps.push("published");
          return Object.assign(gatewayState, { status: "ready" as const });
        },
      },
      telemetry: { finishAppStartSuccess: () => {} },
      loadDesktopRendererIntoCurrentWindow: async () => {
        steps.push("Control UI");
        whileLoading();
      },
    });
  });

  it("adopts the gateway once, when it is ready and proven after all", async () => {
    late.observeLateOwnedGatewayReadiness();
    // The first watch is still current, so this call returns at once and each step appears only
    // once.
    late.observeLateOwnedGatewayReadiness();
    await clock.advance(100_000);
    expect(steps).toEqual(["proven", "Control UI", "error cleared", "published", "ready"]);
    expect(late.gatewayLateReadyObservation).toBeNull();
    expect(clock.pending).toBe(0);
  });

  it("publishes nothing when somebody else takes over while the Control UI loads", async () => {
    late.observeLateOwnedGatewayReadiness();
    // Runs inside the page load, about 60 seconds in. The check after the load then fails, and the
    // error stays on display with nothing published.
    whileLoading = () => late.dropLateReadiness();
    await clock.advance(100_000);
    expect(steps).toEqual(["proven", "Control UI"]);
  });

  it("waits through the preparation of an update, and ends ten minutes after its first request", async () => {
    readyAt = Number.POSITIVE_INFINITY;
    // In this state the watch is stored but not started, so it asks nothing until it is resumed.
    Object.assign(exit, { updateApplying: true, phase: "deferred" });
    late.observeLateOwnedGatewayReadiness();
    const held = late.gatewayLateReadyObservation;
    await clock.advance(GATEWAY_LATE_READY_OBSERVATION_MS - 5000);
    expect(ownReadinessCheck).not.toHaveBeenCalled();

    Object.assign(exit, { updateApplying: false, phase: "running" });
    // Resuming keeps the first deadline: 595 of the 600 seconds are gone, which leaves 5.
    held?.resumeIfCurrent();
    await clock.advance(5000);
    // A pause of 2 seconds fits three probes into the rest, at 0, 2 and 4 seconds.
    expect(ownReadinessCheck).toHaveBeenCalledTimes(3);
    expect(late.gatewayLateReadyObservation).toBeNull();
    // The deadline has been reached, so a late resume starts no new watch.
    held?.resumeIfCurrent();
    expect(late.gatewayLateReadyObservation).toBeNull();
  });
});
