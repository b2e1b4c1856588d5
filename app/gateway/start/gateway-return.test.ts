import type { ChildProcess } from "node:child_process";
import { EventEmitter } from "node:events";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { ExitState } from "../../core/exit-state.ts";
import { OpenFlowAuthority } from "../../core/open-flow-authority.ts";
import { DesktopWriterAdmission } from "../../core/writer-admission.ts";
import { initialGatewayState } from "../gateway-state.ts";
import { GatewayReturn } from "./gateway-return.ts";

describe("the gateway's return", () => {
  let exit: ExitState;
  let openFlow: OpenFlowAuthority;
  let writers: DesktopWriterAdmission;
  let gatewayState: ReturnType<typeof initialGatewayState>;
  let stopping: ChildProcess[];
  let comeback: GatewayReturn;
  const stopOwnedGatewayAndWait = vi.fn(async () => {
    gatewayState.status = "stopped";
  });
  const openInBackground = vi.fn(async () => void openFlow.advance());

  beforeEach(() => {
    vi.clearAllMocks();
    exit = new ExitState();
    openFlow = new OpenFlowAuthority(exit, { activeKey: "primary" });
    writers = new DesktopWriterAdmission();
    gatewayState = { ...initialGatewayState(), status: "ready" };
    stopping = [];
    comeback = new GatewayReturn({
      exit,
      openFlow,
      writers,
      boot: { clearError: () => {} },
      children: { current: null },
      connection: { gatewayState },
      start: { isUnderWay: false },
      stop: { liveLifecycleOwnedGatewayProcesses: () => stopping, stopOwnedGatewayAndWait },
      cancelGatewayUnexpectedExitRestart: () => {},
      openInBackground,
    });
  });

  it("comes with the end of the last pause, once, and also when the operation has failed", async () => {
    const save = async () => {
      using _outer = comeback.pause("onboarding");
      await expect(
        (async () => {
          using pause = comeback.pause("settings");
          await pause.stopOwnedGatewayAndWait();
          throw new Error("disk full");
        })(),
      ).rejects.toThrow("disk full");
      expect(openInBackground).not.toHaveBeenCalled();
    };
    await save();
    expect(openInBackground).toHaveBeenCalledOnce();
    comeback.pause("another")[Symbol.dispose]();
    expect(openInBackground).toHaveBeenCalledOnce();
  });

  it.each<[string, () => () => void]>([
    [
      "the writers' gate",
      () => {
        const tokens = [writers.close("quit"), writers.close("update")];
        return () => tokens.forEach((token) => void writers.reopen(token));
      },
    ],
    [
      "an exit",
      () => {
        exit.phase = "deferred";
        return () => {
          exit.phase = "running";
          comeback.settle();
        };
      },
    ],
    [
      "a child that is still being stopped",
      () => {
        const child = new EventEmitter() as ChildProcess;
        stopping.push(child);
        return () => {
          stopping.pop();
          child.emit("close");
        };
      },
    ],
  ])("waits for the end of %s", async (_, keepAway) => {
    const pause = comeback.pause("settings");
    await pause.stopOwnedGatewayAndWait();
    const end = keepAway();
    pause[Symbol.dispose]();
    expect(openInBackground).not.toHaveBeenCalled();
    end();
    expect(openInBackground).toHaveBeenCalledOnce();
  });

  it("comes also when somebody has opened the application while the last one stopped", async () => {
    stopOwnedGatewayAndWait.mockImplementationOnce(async () => {
      gatewayState.status = "stopped";
      openFlow.advance();
    });
    const pause = comeback.pause("settings");
    await pause.stopOwnedGatewayAndWait();
    pause[Symbol.dispose]();
    expect(openInBackground).toHaveBeenCalledOnce();
  });

  it.each<[string, (pause: ReturnType<GatewayReturn["pause"]>) => void]>([
    ["the pause says that it stays away", (pause) => pause.stayAway()],
    ["somebody has opened the application since", () => void openFlow.advance()],
    [
      "it is there already",
      () => {
        gatewayState.status = "ready";
      },
    ],
  ])("is not needed when %s", async (_, happen) => {
    const pause = comeback.pause("settings");
    await pause.stopOwnedGatewayAndWait();
    happen(pause);
    pause[Symbol.dispose]();
    expect(openInBackground).not.toHaveBeenCalled();
  });

  it("brings nobody a gateway that was not there before", async () => {
    gatewayState.status = "stopped";
    const pause = comeback.pause("settings");
    await pause.stopOwnedGatewayAndWait();
    pause[Symbol.dispose]();
    expect(openInBackground).not.toHaveBeenCalled();
  });
});
