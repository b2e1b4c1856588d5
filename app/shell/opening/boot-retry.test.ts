import { expect, it } from "vitest";
import { FakeClock } from "../../../hosts/memory/fake-clock.ts";
import { retryStartup } from "./boot-retry.ts";

/** A restart of a gateway that stops or not, and what comes of it, in order. */
async function retry(
  exited: boolean,
  survivors: readonly object[],
  gatewayStartPromise: Promise<unknown> | null = null,
): Promise<readonly unknown[]> {
  const done: unknown[] = [];
  // Builds a callback that records one fixed word; void drops the new length that push returns.
  const note = (what: string) => () => void done.push(what);
  const result = await retryStartup({
    clock: new FakeClock(),
    log: () => {},
    boot: {
      sendBootError: note("error"),
      clearError: () => {},
      sendBootStatus: (phase: string) => done.push(phase),
    } as never,
    connection: {
      transitionGatewayConnection: ({ status }: { readonly status: string }) => done.push(status),
      clearReusableGatewayState: () => {},
    } as never,
    gateway: {
      gatewayStartPromise,
      stopAndJoinAllLifecycleOwnedGateways: async () => {
        done.push("stop");
        // False means that stopping did not finish cleanly; the survivors below tell whether a
        // process is really left.
        return exited;
      },
      liveLifecycleOwnedGatewayProcesses: () => survivors as never,
      endOverdueOrphan: async () => note("end an orphan")(),
      owe: note("owe"),
      settle: note("settle"),
    },
    forgetSecretStorageChoice: () => {},
    openOrResumeDesktopApp: async () => note("open")(),
  });
  return [...done, result.ok];
}

it("starts a new gateway, also when only the clean-up after the old one was slow", async () => {
  const steps = ["stop", "profile", "starting", "end an orphan", "open", true];
  expect([await retry(true, []), await retry(false, [])]).toEqual([steps, steps]);
});

it("waits for a start that has no gateway yet, and for none that hangs", async () => {
  // This start never settles, so the test ends only if the retry does not wait for it. A living
  // process decides whether the retry stops the gateway first.
  const start = new Promise(() => {});
  expect(await retry(true, [], start)).toEqual(["open", true]);
  expect(await retry(true, [{ pid: 1 }], start)).toContain("stop");
});

it("leaves the new gateway to the end of an old one that survives", async () => {
  // With a survivor nothing is opened: the return is owed before settle is called, and the retry
  // answers false.
  expect(await retry(false, [{ pid: 1 }])).toEqual([
    "stop",
    "profile",
    "starting",
    "error",
    "error",
    "owe",
    "settle",
    false,
  ]);
});
