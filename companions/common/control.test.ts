/*
 * Plays both sides of a control directory against each other on the real disk: ControlDirectory
 * sets faults and reads events, while Control objects strike and note as a companion would. The
 * two sides share nothing but the files in that directory, so what one writes must be there before
 * the other looks.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { Control, ControlDirectory } from "./control.ts";

let directory: ControlDirectory;

// A new directory for each test also starts the hit counts and the event log from nothing.
beforeEach(() => {
  directory = new ControlDirectory(mkdtempSync(join(tmpdir(), "control-")));
});
afterEach(() => rmSync(directory.path, { recursive: true, force: true }));

test("a fault strikes where and as often as it says, over all processes together", async () => {
  directory.setFaults([
    {
      id: "second and third",
      at: "releases GET /mirror/*/SHA256SUMS",
      do: "status",
      status: 500,
      skip: 1,
      times: 2,
    },
    { id: "elsewhere", at: "releases GET /mirror", do: "old" },
  ]);
  // Each strike gets a new Control, as a new process would, so the count can only come from the
  // files in the directory.
  const strike = (path: string) =>
    new Control("releases", directory.environment).strike(`GET ${path}`, ["status", "old"]);
  const struck: (string | undefined)[] = [];
  // With skip 1 and times 2, hit 0 passes, hits 1 and 2 strike, and the fourth call stops at 3,
  // the sum of both.
  for (let hit = 0; hit < 4; hit++) struck.push((await strike("/mirror/v1/SHA256SUMS"))?.id);
  expect(struck).toEqual([undefined, "second and third", "second and third", undefined]);
  // A pattern has to fit the whole point: the one without a star covers /mirror alone, nothing
  // below it.
  expect(await strike("/mirror/v1/other")).toBeNull();
});

test("a fault that its point can't carry out is noted, not passed over in silence", async () => {
  directory.setFaults([{ id: "odd", at: "gateway ready", do: "garbage" }]);
  // No kinds are passed as understood, so garbage has nobody to carry it out.
  expect(await new Control("gateway", directory.environment).strike("ready")).toBeNull();
  expect(await directory.until("fault-unsupported")).toMatchObject({ who: "gateway", id: "odd" });
});

test("waiting for an event that never comes tells what came", async () => {
  new Control("gateway", directory.environment).note("started");
  await expect(directory.until("stopped", 20)).rejects.toThrow(
    'No event "stopped" in 20 ms; seen: gateway started',
  );
});
