/*
 * Tests the published gateway record against a real temporary folder, with stubs for the window,
 * the gateway's HTTP answers and the file manager. Each test changes the record through
 * transitions and then reads the snapshot or the state. A transition to ready may also start a
 * request for the sandbox report that nobody awaits, so the tests about it settle the pending
 * promises before they look. Connection, children and exit state are built anew for each test.
 */
import type { ChildProcess } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { FakeClock, settle } from "../../hosts/memory/fake-clock.ts";
import { ExitState } from "../core/exit-state.ts";
import { DesktopProfiles } from "../core/profile-paths.ts";
import { StartupStages } from "../core/startup-stages.ts";
import { GatewayChildren } from "./gateway-children.ts";
import { GatewayConnection } from "./gateway-connection.ts";

describe("GatewayConnection", () => {
  let userDataDir: string;
  let exit: ExitState;
  let children: GatewayChildren;
  let connection: GatewayConnection;
  let isControlUiShown: boolean;
  const requestGateway = vi.fn<(path: string) => Promise<Response>>();
  const revealPath = vi.fn();

  beforeEach(() => {
    // This also removes the implementations given to the mocks, so the default answer has to be
    // set after it.
    vi.resetAllMocks();
    userDataDir = mkdtempSync(join(tmpdir(), "gateway-connection-"));
    exit = new ExitState();
    children = new GatewayChildren();
    isControlUiShown = true;
    // A failed answer yields no report, so tests that are not about the sandbox can become ready
    // without a further publication.
    requestGateway.mockResolvedValue(new Response(null, { status: 503 }));
    connection = new GatewayConnection({
      exit,
      children,
      profiles: new DesktopProfiles({ userDataDir }),
      stages: new StartupStages(new FakeClock(), () => {}),
      fileManager: { openPath: async () => "", revealPath },
      sendGatewayConnection: () => isControlUiShown,
      requestGateway,
      clearPreviewLeases: () => {},
      cancelGatewayUnexpectedExitRestart: () => {},
    });
  });
  afterEach(() => rmSync(userDataDir, { recursive: true, force: true }));

  // Replaces the current child without publishing anything. The new object has its own entry in
  // the WeakMap, so the nonce changes together with the child.
  const launch = (nonce: string) => {
    const child = {} as ChildProcess;
    const rest = { ownershipDir: "", profileFingerprint: "", port: 1 };
    children.ownershipContexts.set(child, { nonce, ...rest });
    children.current = child;
  };

  it("gives the owner's token only for an owned gateway that is ready, a new one for each launch", () => {
    const token = () => connection.desktopGatewayConnectionSnapshot().authToken;
    launch("one");
    connection.transitionGatewayConnection({
      url: "http://127.0.0.1:18791",
      owned: true,
      status: "starting",
    });
    expect(token()).toBeNull();
    connection.transitionGatewayConnection({ status: "ready" });
    const first = token();
    expect(first).toMatch(/^[0-9a-f]{64}$/);
    launch("two");
    // No transition came between: the token is derived from the current child's nonce whenever a
    // snapshot is made.
    expect(token()).toMatch(/^[0-9a-f]{64}$/);
    expect(token()).not.toBe(first);
    // The child and its nonce are still there, so only the lost ownership withholds the token.
    // Replacing the leading "http" with "ws" turns "https" into "wss".
    connection.transitionGatewayConnection({ url: "https://gateway.example", owned: false });
    const external = connection.desktopGatewayConnectionSnapshot();
    expect(external).toMatchObject({ wsUrl: "wss://gateway.example/ws", authToken: null });
  });

  it("tells the Control UI to stop reconnecting before the exit closes the gateway's sockets", () => {
    launch("one");
    connection.transitionGatewayConnection({ url: "http://127.0.0.1:18791", owned: true, status: "ready" });
    exit.phase = "draining";
    expect(connection.desktopGatewayConnectionSnapshot()).toMatchObject({
      status: "stopped",
      httpUrl: "http://127.0.0.1:18791",
      wsUrl: null,
      authToken: null,
    });
    // The exit changes only the snapshot. The record itself keeps its status.
    expect(connection.gatewayState.status).toBe("ready");
  });

  it("counts every publication, also while the boot page is shown", () => {
    isControlUiShown = false;
    for (const status of ["ready", "error", "ready"] as const)
      connection.transitionGatewayConnection({ status });
    // Reading the connection does not count: three transitions give 3, though none was sent.
    expect(connection.getGatewayConnection().revision).toBe(3);
  });

  // The cases in turn: an unknown field is dropped, a status of the wrong type is dropped while
  // its valid error stays, an array is refused, and undefined vanishes from the JSON, so the body
  // has no report at all.
  it.each([
    [
      { status: "current", error: null, path: "/secret" },
      { status: "current", error: null },
    ],
    [{ status: 1, error: "No sandbox." }, { error: "No sandbox." }],
    [["current"], null],
    [undefined, null],
  ])("keeps only what it understands of the sandbox report %j", async (sandboxUpgrade, report) => {
    requestGateway.mockResolvedValue(Response.json({ sandboxUpgrade }));
    connection.transitionGatewayConnection({ url: "http://127.0.0.1:18791", status: "ready" });
    await settle();
    expect(connection.gatewayState.sandboxUpgrade).toEqual(report);
    // Publishing any status but ready clears the report.
    connection.transitionGatewayConnection({ status: "error" });
    expect(connection.gatewayState.sandboxUpgrade).toBeNull();
  });

  it("drops the report of a gateway that was replaced, and asks the new one", async () => {
    const answers: ((response: Response) => void)[] = [];
    // Each request stays open until the test resolves it, and the index in the list is the order
    // of asking.
    requestGateway.mockImplementation(() => new Promise((resolve) => answers.push(resolve)));
    const publish = (instanceId: string) =>
      connection.transitionGatewayConnection({ url: "http://127.0.0.1:18791", status: "ready", instanceId });
    publish("one");
    // This sends no second request, because the first is still running.
    publish("two");
    // The answer belongs to "one" while "two" is current, so it is dropped. Only then is the
    // second request sent, which is why its resolver exists after the wait and not before.
    answers[0]?.(Response.json({ sandboxUpgrade: { status: "old" } }));
    await settle();
    expect(connection.gatewayState.sandboxUpgrade).toBeNull();
    answers[1]?.(Response.json({ sandboxUpgrade: { status: "new" } }));
    await settle();
    expect(connection.gatewayState.sandboxUpgrade).toEqual({ status: "new" });
  });

  it("always leads the user to some log", async () => {
    const desktopLog = join(userDataDir, "logs", "desktop.log");
    expect(await connection.revealGatewayLog()).toBe(false);
    mkdirSync(join(userDataDir, "logs"));
    writeFileSync(desktopLog, "");
    expect(await connection.revealGatewayLog()).toBe(true);
    // A known gateway log wins, although the desktop log exists by now.
    connection.gatewayState.logPath = "/gateway.log";
    await connection.revealGatewayLog();
    // Two calls for three attempts: the first found no log and opened the folder instead.
    expect(revealPath.mock.calls).toEqual([[desktopLog], ["/gateway.log"]]);
  });
});
