import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { allProfileContexts, channelUserDataPath, recoveryProfilePaths } from "./profile-paths.ts";

test.each([
  ["1.4.0", ""],
  ["1.4.0-test", ""],
  ["1.4.0-test.3", ""],
  ["1.4.0-test5", ""],
  ["1.4.0-testdev", "-nightly"],
  ["2.0.0-rc.1-nightly", "-nightly"],
  [" 1.4.0-RC1 ", "-preview"],
  ["1.4.0-source", "-preview"],
])("version %s keeps its data in %s", (version, suffix) => {
  expect(channelUserDataPath("/data/Pellowmarsh/", version)).toBe(`/data/Pellowmarsh${suffix}`);
});

test("only real recovery profiles are listed, in order, and none through a link", () => {
  const root = mkdtempSync(join(tmpdir(), "profiles-"));
  const id = (start: string) => `${start}0000000-0000-4000-8000-000000000000`;
  const home = (start: string) => recoveryProfilePaths(root, id(start)).home;
  mkdirSync(home("b"), { recursive: true });
  mkdirSync(home("A"), { recursive: true });
  mkdirSync(join(root, "recovery-profiles", "backup", "pellowmarsh"), { recursive: true });
  symlinkSync(join(home("b"), ".."), join(root, "recovery-profiles", id("c")));
  mkdirSync(join(home("d"), ".."));
  symlinkSync(home("b"), home("d"));
  expect(allProfileContexts(root).map(({ recoveryId }) => recoveryId)).toEqual([null, id("A"), id("b")]);
  expect(() => recoveryProfilePaths(root, "../x")).toThrow("Invalid recovery profile id.");
  rmSync(root, { recursive: true });
});
