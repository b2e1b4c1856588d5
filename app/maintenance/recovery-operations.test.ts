import { expect, test } from "vitest";
import { createMemoryPlatform } from "../../hosts/memory/host.ts";
import { systemClock } from "../core/clock.ts";
import { primaryProfilePaths } from "../core/profile-paths.ts";
import { DesktopWriterAdmission } from "../core/writer-admission.ts";
import { recoveryFailureResult } from "../profile/recovery/recovery-protocol.ts";
import { sanitizedRecoveryDiagnostics } from "./recovery-diagnostics.ts";
import { RecoveryOperations } from "./recovery-operations.ts";
import { DesktopRecoveryState } from "./recovery-state.ts";

const active = primaryProfilePaths("/home/al/data");
const inspection = {
  ...recoveryFailureResult(active.home, "x"),
  allowed_actions: ["recover-transaction"],
  transaction_id: "t",
};

function stage(folders: readonly string[] = []) {
  const did: string[] = [];
  const surfaces = { hasBrowserTabs: false };
  const writers = new DesktopWriterAdmission();
  const state = new DesktopRecoveryState((_event, { busy }) => did.push(`busy ${busy}`));
  state.recoveryInspection = inspection;
  const room = (name: string) => ({
    pauseForMaintenance: () => ({
      wait: async () => void did.push(`${name} still`),
      resume: () => void did.push(`${name} resume`),
    }),
  });
  const host = createMemoryPlatform();
  host.answers.choosePaths = async () => {
    did.push(`dialog, gate ${writers.closed ? "closed" : "open"}`);
    return folders;
  };
  const operations = new RecoveryOperations({
    platform: host.platform,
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
    surfaces,
    latestReleasePage: "https://releases.example/latest",
    currentMainWindow: () => null,
    clock: systemClock,
    accounts: room("accounts"),
    telemetry: room("telemetry"),
    dismissActiveFlow: () => did.push("end of the set-up"),
    gateway: {
      pause: () => ({
        stopOwnedGatewayAndWait: async () => void did.push("stop"),
        mustReturn: () => {},
        stayAway: () => {},
        [Symbol.dispose]: () => did.push("end of the pause"),
      }),
    },
    clearBootError: () => {},
    restoreMainWindowToBootPage: async () => void did.push("boot page"),
    openOrResumeDesktopApp: async () => void did.push("open"),
  });
  return { did, operations, surfaces, writers };
}

test("one action at a time, which starts the application again and leaves the gate open", async () => {
  const { did, operations, writers } = stage();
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
    "accounts still",
    "telemetry still",
    "stop",
    "recover-transaction",
    "boot page",
    "open",
    "busy true",
    "busy false",
    "accounts resume",
    "telemetry resume",
    "end of the pause",
  ]);
  expect([writers.closed, writers.activeCount]).toEqual([false, 0]);

  expect(await operations.recoverProfileTransaction()).toMatchObject({
    ok: false,
    error: "The interrupted profile operation cannot be recovered automatically.",
    state: { busy: false, error: "The interrupted profile operation cannot be recovered automatically." },
  });
  // The gateway has not been stopped for what was not possible.
  expect(did.filter((step) => step === "stop")).toHaveLength(1);
});

test("asks for a folder before it locks anybody out, and does nothing without one", async () => {
  const chosen = stage(["/home/al/work"]);
  expect(await chosen.operations.chooseWorkspace({}, "workspace")).toMatchObject({ ok: true });
  expect(chosen.did[0]).toBe("dialog, gate open");
  expect(chosen.did).toContain("choose-workspace");
  expect(chosen.did).toContain("boot page");

  const browsing = stage(["/home/al/work"]);
  browsing.surfaces.hasBrowserTabs = true;
  expect(await browsing.operations.chooseWorkspace({}, "legacy-agent-data")).toMatchObject({ ok: true });
  expect(browsing.did).toContain("open");
  expect(browsing.did).not.toContain("boot page");

  const cancelled = stage();
  const answer = await cancelled.operations.chooseWorkspace({}, "workspace");
  expect(answer).toMatchObject({ ok: false, error: "Workspace selection was cancelled." });
  expect(cancelled.did).toEqual(["dialog, gate open"]);
});

test("the copied report tells nothing of the user's folders", () => {
  const text = sanitizedRecoveryDiagnostics(
    {
      recoveryInspection: { ...inspection, effective_workspace: "/home/al/data-2/w" },
      maintenance: {
        kind: "profile-consolidation",
        stable_code: "x",
        retryable: true,
        recovery_profile_count: 1,
      },
      maintenanceDetail: "Neither /home/al/data/logs nor /home/al can be read.",
    },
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
    maintenance: { detail: "Neither <USER_DATA>/logs nor <HOME> can be read." },
  });
});
