import { existsSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { appendDesktopLogRecord } from "./desktop-log-file.ts";

let folder: string;
let log: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "log-"));
  log = join(folder, "logs", "desktop.log");
});
afterEach(() => rmSync(folder, { recursive: true }));

const now = new Date("2026-01-02T03:04:05.006Z");
const read = (suffix = "") => readFileSync(log + suffix, "utf8");

test("a record is written whole up to its limit, and as a stub above it", () => {
  const frame = JSON.stringify({ at: now.toISOString(), event: "e", text: "" }).length + 1;
  appendDesktopLogRecord(log, "e", { text: "x".repeat(65_536 - frame) }, { now });
  expect(read()).toHaveLength(65_536);
  rmSync(log);
  appendDesktopLogRecord(log, "e", { text: "x".repeat(65_537 - frame), gone: undefined }, { now });
  expect(JSON.parse(read())).toEqual({
    at: "2026-01-02T03:04:05.006Z",
    event: "e",
    detail_omitted: true,
    original_bytes: 65_537,
  });
});

test("a full log moves to its backups, and the oldest goes", () => {
  for (const event of ["one", "two", "three", "four"]) {
    appendDesktopLogRecord(log, event, {}, { maxBytes: 60 });
  }
  expect([read(), read(".1"), read(".2")].map((text) => JSON.parse(text).event)).toEqual([
    "four",
    "three",
    "two",
  ]);
});

test.each([
  ["the log cannot be moved", (from: string) => from === log, { ".1": "newer", ".2": "older" }],
  ["a backup cannot be moved", (from: string) => from === `${log}.1`, { ".1": "newer", ".2": "older" }],
  ["the last move fails", (_: string, to: string) => to === `${log}.1`, { ".2": "newer" }],
])("however often a rotation fails, no newer text goes: %s", (_, isHeld, backups) => {
  appendDesktopLogRecord(log, "current");
  writeFileSync(`${log}.1`, "newer");
  writeFileSync(`${log}.2`, "older");
  const held = {
    exists: existsSync,
    remove: (path: string) => rmSync(path),
    move: (from: string, to: string) => {
      if (isHeld(from, to)) throw new Error("held open");
      renameSync(from, to);
    },
  };
  appendDesktopLogRecord(log, "a", {}, { maxBytes: 1, files: held });
  appendDesktopLogRecord(log, "b", {}, { maxBytes: 1, files: held });
  for (const [suffix, text] of Object.entries(backups)) expect(read(suffix)).toBe(text);
  expect(read().trim().split("\n")).toHaveLength(3);

  appendDesktopLogRecord(log, "c", {}, { maxBytes: 1 });
  expect(read(".1").trim().split("\n")).toHaveLength(3);
  expect(read(".2")).toBe("newer");
});
