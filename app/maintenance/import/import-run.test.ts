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
import type { MigrationReport } from "./import-pages.ts";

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

test.each([
  ["the user has agreed to it", nothing, nothing, BEGUN],
  ["its source has changed", exchange, nothing, "The approved migration source changed after preview"],
  ["the question stood there for long", nothing, () => clock.shiftWall(600_001), "missing or expired"],
])("an import that would replace data, when %s", async (_, beforeRun, beforeAnswer, outcome) => {
  const end = { code: 0, output: JSON.stringify(report()), errorOutput: "" };
  const profile = {
    engine: { start: async () => ({ result: Promise.resolve(end), ended: Promise.resolve() }) },
  };
  const rooms = {
    gateway: {
      pause: () => {
        throw new Error(BEGUN);
      },
      stop: { liveLifecycleOwnedGatewayProcesses: () => [] },
    },
    windows: { currentMainWindow: () => null, send: () => {} },
  };
  const { handlers } = createImport(ground, host, profile as never, rooms as never);
  const call = {} as Call;
  host.answers.choosePaths = () => [old];
  host.answers.askUser = () => {
    beforeAnswer();
    return 1;
  };
  await handlers.migrationBrowseSource(call, { kind: "cli-home" });
  const { previewId = "" } = await handlers.migrationSummary(call, { source: old });
  beforeRun();
  const run = handlers.migrationRun(call, { previewId, overwrite: true });
  expect(await run.then(({ detail }) => detail, messageOf)).toContain(outcome);
});
