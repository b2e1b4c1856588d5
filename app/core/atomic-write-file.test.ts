import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { rename } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { atomicWriteFile } from "./atomic-write-file.ts";

vi.mock("node:fs/promises", async (load) => {
  const actual = await load<typeof import("node:fs/promises")>();
  return { ...actual, rename: vi.fn(actual.rename) };
});

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "atomic-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

it("waits for a program that holds the old file for a moment, and leaves nothing behind when it can't write", async () => {
  const path = join(folder, "record");
  writeFileSync(path, "old");
  const held = Object.assign(new Error("held"), { code: "EPERM" });
  vi.mocked(rename).mockRejectedValueOnce(held).mockRejectedValueOnce(held);
  await atomicWriteFile(path, "new", 0o600);
  expect(readFileSync(path, "utf8")).toBe("new");

  vi.mocked(rename).mockRejectedValueOnce(Object.assign(new Error("full"), { code: "ENOSPC" }));
  await expect(atomicWriteFile(path, "newer", 0o600)).rejects.toThrow("full");
  expect([readdirSync(folder), readFileSync(path, "utf8")]).toEqual([["record"], "new"]);
});
