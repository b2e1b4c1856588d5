import { mkdirSync, mkdtempSync, renameSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { FakeClock } from "../../../hosts/memory/fake-clock.ts";
import { createMemoryPlatform, type MemoryHost } from "../../../hosts/memory/host.ts";
import type { Call } from "../../bridge/register.ts";
import { createGround, type Ground } from "../../core/ground.ts";
import { messageOf } from "../../core/message-of.ts";
import { createImport } from "./import.ts";
import type { DesktopMigrationRunResult, MigrationReport } from "./import-pages.ts";

const BEGUN = "The gateway stops for the import.";

let folder: string;
let old: string;
let clock: FakeClock;
let host: MemoryHost;
let ground: Ground;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "import-"));
  old = join(folder, "old");
  mkdirSync(join(old, "workspace"), { recursive: true });
  clock = new FakeClock();
  host = createMemoryPlatform({ userDataDir: join(folder, "data") });
  ground = createGround(host.application, { clock, environment: {} });
});
afterEach(() => rmSync(folder, { recursive: true }));

/** The runtime's answer: the profile holds data, which would be replaced. */
function report(): MigrationReport {
  const target = ground.profiles.active.home;
  const reason = "the target already holds data";
  return {
    source: old,
    source_kind: "cli-home",
    target,
    apply: false,
    output_dir: join(target, "migration"),
    items: [
      { kind: "preflight/target", status: "error", reason, source: null, destination: null, details: {} },
    ],
    candidates: [],
    config_transforms: [],
    secret_relocations: [],
    paused_jobs: [],
    notes: [],
    preflight: {
      source_gateway_running: false,
      target_gateway_running: false,
      schema_ahead: false,
      disk_required_bytes: 1,
      disk_free_bytes: 2,
    },
  };
}

const nothing = () => {};
/** Something else lies where the shown installation was. */
const exchange = () => {
  renameSync(old, `${old}-moved`);
  symlinkSync(`${old}-moved`, old);
};

/** Has the old installation shown, and then imports it over the profile. */
async function importOld(
  { gateway, ...rooms }: { readonly gateway: object; readonly [room: string]: object },
  beforeRun = nothing,
): Promise<DesktopMigrationRunResult> {
  const end = { code: 0, output: JSON.stringify(report()), errorOutput: "" };
  const profile = {
    engine: { start: async () => ({ result: Promise.resolve(end), ended: Promise.resolve() }) },
  };
  const all = {
    ...rooms,
    gateway: { ...gateway, stop: { liveLifecycleOwnedGatewayProcesses: () => [] } },
    windows: { currentMainWindow: () => null, send: () => {} },
  };
  const { handlers } = createImport(ground, host, profile as never, all as never);
  const call = {} as Call;
  host.answers.choosePaths = () => [old];
  await handlers.migrationBrowseSource(call, { kind: "cli-home" });
  const { previewId = "" } = await handlers.migrationSummary(call, { source: old });
  beforeRun();
  return handlers.migrationRun(call, { previewId, overwrite: true });
}

test.each([
  ["the user has agreed to it", nothing, nothing, BEGUN],
  ["its source has changed", exchange, nothing, "The approved migration source changed after preview"],
  ["the question stood there for long", nothing, () => clock.shiftWall(600_001), "missing or expired"],
])("an import that would replace data, when %s", async (_, beforeRun, beforeAnswer, outcome) => {
  const pause = () => {
    throw new Error(BEGUN);
  };
  host.answers.askUser = () => {
    beforeAnswer();
    return 1;
  };
  const run = importOld({ gateway: { pause } }, beforeRun);
  expect(await run.then(({ detail }) => detail, messageOf)).toContain(outcome);
});

test("an import first ends an open set-up and waits for saves, which would land in the imported profile", async () => {
  const did: string[] = [];
  const finish = ground.writers.begin("save settings");
  const save = () => {
    did.push("save");
    finish();
  };
  const pauseForMaintenance = () => ({ wait: async () => {}, resume: () => {} });
  const stopOwnedGatewayAndWait = async () => {
    did.push("stop gateway");
    throw new Error(BEGUN);
  };
  const rooms = {
    // The save ends only while the import waits.
    accounts: {
      pauseForMaintenance: () => ({ wait: async () => void setImmediate(save), resume: () => {} }),
    },
    telemetry: { pauseForMaintenance },
    gateway: {
      pause: () => ({ stopOwnedGatewayAndWait, [Symbol.dispose]: () => {} }),
      connection: { gatewayState: { owned: true, url: "" }, transitionGatewayConnection: () => {} },
    },
    onboarding: { dismissActiveFlow: () => void did.push("end set-up") },
  };
  host.answers.askUser = () => 1;
  expect(await importOld(rooms)).toMatchObject({ migrationApplied: false });
  expect(did).toEqual(["end set-up", "save", "stop gateway"]);
});
