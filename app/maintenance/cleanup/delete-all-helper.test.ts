import { existsSync, mkdirSync } from "node:fs";
import { afterAll, beforeAll, expect, test } from "vitest";
import { installTestRuntime, isProcessAlive, TestProfile } from "../../../companions/gateway/testing.ts";
import { Departure } from "../../core/departure.ts";
import { ExitState } from "../../core/exit-state.ts";
import { primaryProfilePaths } from "../../core/profile-paths.ts";
import type { DesktopCleanupReport } from "./cleanup-pages.ts";
import { DataDeletion } from "./data-deletion.ts";
import { DeleteAllHelper } from "./delete-all-helper.ts";

let runtime: Awaited<ReturnType<typeof installTestRuntime>>;
beforeAll(async () => {
  runtime = await installTestRuntime();
});
afterAll(() => runtime.remove());

test("a helper is killed when the application can't leave, and deletes nothing", async () => {
  const profile = new TestProfile(runtime.launcher);
  mkdirSync(profile.control.path, { recursive: true });
  const runtimes = {
    resolveGatewayRuntime: async () => ({
      command: runtime.launcher,
      args: ["gateway", "run"],
      cwd: runtime.directory,
      mode: "bundled" as const,
    }),
    desktopChildEnvironment: () => ({ PATH: process.env.PATH ?? "", ...profile.control.environment }),
  };
  const report: DesktopCleanupReport = {
    schema_version: 1,
    outcome: "ready",
    stable_code: "cleanup_ready",
    mode: "delete-all-user-data",
    items: [{ kind: "user-data", path: profile.userData, exists: true, identity: null }],
    transaction_id: "t",
    revision: 0,
    scope_fingerprint: "0".repeat(64),
  };
  let pid = 0;
  const deps = {
    application: {
      platform: process.platform,
      exitAfterEngine: async () => {
        ({ pid } = await profile.control.until(({ event }) => event === "fault"));
        throw new Error("The application can't leave.");
      },
    },
    profiles: { active: primaryProfilePaths(profile.userData), userDataDir: profile.userData },
    runtimes,
    departure: new Departure({ userDataDir: profile.userData }),
    exit: new ExitState(),
    holdLog: () => ({ [Symbol.dispose]: () => {} }),
    leaving: { erase: async () => {}, leave: () => {} },
    telemetry: { abandonSession: () => {} },
  };
  profile.control.setFaults([{ id: "note", at: "recovery cleanup-apply", do: "delay", ms: 1 }]);
  const deletion = new DataDeletion(deps as never);
  await expect(deletion.deleteEverything(report, report.scope_fingerprint)).rejects.toThrow("can't leave");
  await expect.poll(() => isProcessAlive(pid)).toBe(false);
  expect(existsSync(profile.config)).toBe(true);
  await profile.remove();

  const items = Array.from({ length: 6_000 }, () => ({ ...report.items[0], path: "/u".repeat(50) }));
  const tooLarge = { ...report, items } as DesktopCleanupReport;
  await expect(DeleteAllHelper.start(deps, tooLarge, "")).rejects.toThrow("too large for the exit handoff");
});
