import { expect, test } from "vitest";
import { createMemoryPlatform } from "../../hosts/memory/host.ts";
import { primaryProfilePaths } from "../core/profile-paths.ts";
import { DesktopWriterAdmission } from "../core/writer-admission.ts";
import { recoveryFailureResult } from "../profile/recovery-protocol.ts";
import { sanitizedRecoveryDiagnostics } from "./recovery-diagnostics.ts";
import { RecoveryOperations } from "./recovery-operations.ts";
import { DesktopRecoveryState } from "./recovery-state.ts";

const active = primaryProfilePaths("/home/al/data");
const inspection = {
  ...recoveryFailureResult(active.home, "x"),
  allowed_actions: ["recover-transaction"],
  transaction_id: "t",
};

test("one action at a time, which starts the application again and leaves the gate open", async () => {
  const did: string[] = [];
  const writers = new DesktopWriterAdmission();
  const state = new DesktopRecoveryState((_event, { busy }) => did.push(`busy ${busy}`));
  state.recoveryInspection = inspection;
  const operations = new RecoveryOperations({
    platform: createMemoryPlatform().platform,
    log: (event) => did.push(event),
    profiles: { active, userDataDir: "/home/al/data" },
    state,
    writers,
    runner: {
      inspectDesktopProfile: async () => inspection,
      runRecoveryCli: async (_profile, [command]) => {
        did.push(command ?? "");
        return { ...inspection, outcome: "ready", allowed_actions: [] };
      },
    },
    currentMainWindow: () => null,
    dismissActiveFlow: () => did.push("end of the set-up"),
    gateway: {
      pause: () => ({
        stopOwnedGatewayAndWait: async () => void did.push("stop"),
        stayAway: () => {},
        [Symbol.dispose]: () => did.push("end of the pause"),
      }),
    },
    clearBootError: () => {},
    restoreMainWindowToBootPage: async () => void did.push("boot page"),
    openOrResumeDesktopApp: async () => void did.push("open"),
  });
  const first = operations.recoverProfileTransaction();
  expect(await operations.recoverProfileTransaction()).toMatchObject({
    ok: false,
    error: "Another recovery operation is already running.",
    state: { busy: true },
  });
  expect(await first).toMatchObject({ ok: true, state: { busy: false, blocked: false } });
  expect(did).toEqual([
    "end of the set-up",
    "busy true",
    "stop",
    "recover-transaction",
    "boot page",
    "open",
    "busy true",
    "busy false",
    "end of the pause",
  ]);
  expect([writers.closed, writers.activeCount]).toEqual([false, 0]);

  expect(await operations.recoverProfileTransaction()).toMatchObject({
    ok: false,
    error: "The interrupted profile operation cannot be recovered automatically.",
    state: { busy: false, error: "The interrupted profile operation cannot be recovered automatically." },
  });
});

test("the copied report tells nothing of the user's folders", () => {
  const text = sanitizedRecoveryDiagnostics(
    { ...inspection, effective_workspace: "/home/al/data-2/w" },
    {
      version: "1",
      platform: "linux",
      userDataDir: "/home/al/data",
      homeDir: "/home/al",
      profileHome: active.home,
    },
  );
  expect(text).not.toContain("/home/al");
  expect(JSON.parse(text)).toMatchObject({
    primary_home: "<USER_DATA>/pellowmarsh",
    effective_workspace: "<HOME>/data-2/w",
  });
});
