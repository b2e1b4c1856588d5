/*
 * Checks how a process's start time becomes a prefixed identity text, and when two such texts
 * prove that a process id was given to another process. Made-up machine output goes in through
 * `host`, whose calls reject unless a case replaces them, while one test asks the real machine
 * about the test's own process.
 */
import { win32 } from "node:path";
import { expect, it } from "vitest";
import {
  desktopGatewayStartIdentityConflict,
  desktopProcessStartIdentity,
  posixPsLstartIdentity,
  type StartIdentityHost,
  thisMachine,
} from "./process-start-identity.ts";

/**
 * The probe turns a rejection into null, so a call that a case did not provide for shows up as a
 * missing identity.
 */
const fail = async () => {
  throw new Error("Nobody asked for this.");
};
const host = (change: Partial<StartIdentityHost>): StartIdentityHost => ({
  platform: "linux",
  readText: fail,
  run: fail,
  ...change,
});
/**
 * The probe reads index 19 after the name: "S" is 0, the zeros are 1 to 18, and `startTicks` lands
 * on 19.
 */
const fields = (startTicks: string) =>
  ["S", ...Array.from({ length: 18 }, () => "0"), startTicks, "5"].join(" ");

it.each([
  [`42 (a (b) c ) ${fields("777")}`, "linux-proc-start-ticks:777"],
  [`42 no name ${fields("777")}`, null],
  [`42 (name) ${fields("7x7")}`, null],
  ["42 (name) S 1", null],
])("reads the ticks after the process's name: %s", async (entry, identity) => {
  expect(await desktopProcessStartIdentity(42, host({ readText: async () => entry }))).toBe(identity);
});

it.each([
  ["133000000000000000\r\n", "windows-creation-filetime:133000000000000000"],
  ["Get-Process : not found", null],
])("takes only digits from Windows: %j", async (output, identity) => {
  // Only a full Windows path gets the output. A bare program name would reject, and the first row
  // would get null.
  const run = async (program: string) => (win32.isAbsolute(program) ? output : fail());
  const windows = host({ platform: "win32", run });
  expect(await desktopProcessStartIdentity(42, windows)).toBe(identity);
});

it("tells the same of this very process each time, also through the status tool", async () => {
  for (const platform of [process.platform, "darwin"] as const) {
    const identity = await desktopProcessStartIdentity(process.pid, { ...thisMachine, platform });
    expect(identity).toMatch(/^[a-z-]+:\S/);
    expect(await desktopProcessStartIdentity(process.pid, { ...thisMachine, platform })).toBe(identity);
  }
  expect(posixPsLstartIdentity("  Wed Dec  3 \t10:00:00 2025\n")).toBe(
    "posix-ps-lstart:Wed Dec 3 10:00:00 2025",
  );
  expect(posixPsLstartIdentity(" \n")).toBeNull();
});

// 2 ** 53 is the first whole number past the safe integers, so it fails the same guard as 1.5.
it("knows nothing about a process that cannot be", async () => {
  for (const pid of [0, -1, 1.5, 2 ** 53])
    expect(await desktopProcessStartIdentity(pid, host({}))).toBeNull();
});

// A conflict needs one known scheme on both sides, so two differing opaque texts still prove
// nothing.
it.each([
  ["linux-proc-start-ticks:1", "linux-proc-start-ticks:2", true],
  ["linux-proc-start-ticks:1", "linux-proc-start-ticks:1", false],
  ["opaque:1", "linux-proc-start-ticks:2", false],
  ["opaque:1", "opaque:2", false],
  ["linux-proc-start-ticks:1", null, false],
])("%s against %s: recycled %s", (recorded, live, isRecycled) => {
  expect(desktopGatewayStartIdentityConflict(recorded, live)).toBe(isRecycled);
});
