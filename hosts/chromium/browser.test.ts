import { spawn } from "node:child_process";
import { EventEmitter } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { Browser } from "./browser.ts";

vi.mock("node:child_process", async (load) => {
  const actual = await load<typeof import("node:child_process")>();
  return { ...actual, spawn: vi.fn(actual.spawn) };
});

it("says that it can't be started where the system has no more room for a program", async () => {
  const profileDir = await mkdtemp(join(tmpdir(), "pellowmarsh-browser-"));
  // This is how a start fails when the system has no handle left: there is neither a process nor a pipe.
  const child = new EventEmitter();
  vi.mocked(spawn).mockImplementationOnce(() => {
    process.nextTick(() => child.emit("error", new Error("spawn EMFILE")));
    return child as ReturnType<typeof spawn>;
  });
  const ended = await new Promise<Error>((resolve) => {
    new Browser({
      profileDir,
      flags: async () => [],
      log: () => {},
      ended: resolve,
      prepare: async () => {},
    }).connection.catch(() => {});
  });
  expect(ended.message).toBe("spawn EMFILE");
  await rm(profileDir, { recursive: true, force: true });
});

it("hands over a page that has gone before anybody took it, as one that has ended", async () => {
  const profileDir = await mkdtemp(join(tmpdir(), "pellowmarsh-browser-"));
  const browser = new Browser({
    profileDir,
    flags: async () => ["--headless", "--no-startup-window"],
    log: () => {},
    ended: () => {},
    prepare: async () => {},
  });
  try {
    const { browser: session } = await browser.connection;
    const gone = new Promise<void>((resolve) => session.on("Target.targetDestroyed", () => resolve()));
    const { targetId } = await session.send("Target.createTarget", { url: "about:blank", newWindow: true });
    await session.send("Target.closeTarget", { targetId });
    await gone;
    const page = await browser.take(targetId);
    await expect(page.session.send("Page.enable")).rejects.toThrow("The browser's page is gone.");
  } finally {
    await browser.close();
    await rm(profileDir, { recursive: true, force: true, maxRetries: 5 });
  }
});
