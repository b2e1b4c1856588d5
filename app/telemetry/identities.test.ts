/*
 * Checks a commit lookup against a real git repository and a device id provider against faked
 * machine sources. The first test changes one temporary checkout step by step, so each expectation
 * depends on the git commands before it. The second swaps in fake readers and counts how often a
 * command is run.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { readSourceCommitId, sourceTelemetryVersion } from "./build-identity.ts";
import { createDeviceIdProvider, type MachineSources } from "./device-identity.ts";

it("reads the commit of a checkout, wherever its owner's tools keep it", () => {
  const folder = mkdtempSync(join(tmpdir(), "checkout-"));
  const root = join(folder, "main");
  const git = (...words: string[]) => {
    // Passed on each call, so a commit works without any git configuration on the machine and
    // never waits for a signing key.
    const identity = ["-c", "user.name=A", "-c", "user.email=a@example.com", "-c", "commit.gpgsign=false"];
    return execFileSync("git", ["-C", root, ...identity, ...words], {
      encoding: "utf8",
      stdio: "pipe",
    }).trim();
  };
  // Makes `root` as well, which must exist before `git -C root` can run.
  mkdirSync(join(root, "src/pellowmarsh"), { recursive: true });
  writeFileSync(join(root, "pyproject.toml"), "");
  writeFileSync(join(root, "src/pellowmarsh/x"), "");
  git("init", "--quiet");
  // HEAD already names a branch here, but that branch has no commit yet.
  expect(readSourceCommitId(root)).toBeNull();
  git("add", ".");
  git("commit", "--quiet", "--message=x");
  const commit = git("rev-parse", "HEAD");
  expect(readSourceCommitId(root)).toBe(commit);
  // Moves the branch's hash from its own file under `.git/refs` into `.git/packed-refs`.
  git("pack-refs", "--all");
  expect(readSourceCommitId(root)).toBe(commit);
  // In a linked worktree `.git` is a file that points back to the main repository, not a folder.
  git("worktree", "add", "--quiet", "../linked");
  expect(readSourceCommitId(join(folder, "linked"))).toBe(commit);
  // HEAD now holds the hash itself instead of a branch name.
  git("checkout", "--quiet", "--detach");
  expect(readSourceCommitId(root)).toBe(commit);
  writeFileSync(join(root, ".git/HEAD"), "ref: refs/../../secret\n");
  expect(readSourceCommitId(root)).toBeNull();
  renameSync(join(root, "pyproject.toml"), join(root, "other.toml"));
  expect(readSourceCommitId(root)).toBeNull();
  rmSync(folder, { recursive: true });

  expect(sourceTelemetryVersion("1.4.2", commit)).toBe(`1.4.2+source.${commit}`);
  expect(sourceTelemetryVersion("1.4.2-nightly.123", commit)).toBe("1.4.2-nightly.123");
});

const ID = "0123456789abcdef0123456789abcdef";
const REGISTRY = `\r\n    MachineGuid    REG_SZ    01234567-89AB-CDEF-0123-456789abcdef\r\n`;

it("derives the device from the machine's own id alone, and asks once", () => {
  const provider = (sources: Partial<MachineSources>) => {
    const run = vi.fn(sources.run ?? (() => ""));
    const readFile = sources.readFile ?? (() => "");
    const windowsDirectory = sources.windowsDirectory ?? "C:\\Windows";
    return {
      run,
      deviceId: createDeviceIdProvider({ platform: "linux", ...sources, run, readFile, windowsDirectory }),
    };
  };
  const linux = provider({ readFile: (path) => (path.startsWith("/etc") ? "0".repeat(32) : `${ID}\n`) });
  const windows = provider({ platform: "win32", run: () => REGISTRY });
  const mac = provider({ platform: "darwin", run: () => `"IOPlatformUUID" = "${ID.toUpperCase()}"` });
  const ids = [linux, windows, mac].map(({ deviceId }) => deviceId());
  // The registry and the Mac answer spell the same 32 hex digits, apart from dashes and case, yet
  // their ids must differ.
  expect(new Set(ids).size).toBe(3);
  for (const id of ids) expect(id).toMatch(/^[0-9a-f]{64}$/);

  const broken = provider({
    platform: "win32",
    run: () => {
      throw new Error("timed out");
    },
  });
  // The array is filled from left to right, so the count is read after both calls: a failure is
  // remembered too.
  expect([broken.deviceId(), broken.deviceId(), broken.run.mock.calls.length]).toEqual([null, null, 1]);
  const strange = provider({ platform: "win32", windowsDirectory: "\\\\server\\share", run: () => REGISTRY });
  // Zero runs: a Windows folder on a network share is refused before any command starts.
  expect([strange.deviceId(), strange.run.mock.calls.length]).toEqual([null, 0]);
});
