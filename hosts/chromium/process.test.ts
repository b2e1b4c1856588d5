/*
 * Runs a small program, bundled from the host's own code, in several real processes and checks
 * which of them gets the instance lock. The processes report by printing lines, and the test waits
 * for those lines before each next step. The first test needs its order: many launches, a killed
 * holder, a successor, an orderly end. The later two put a bare Node process in the browser's
 * place and look only at how a profile is waited for.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, readdir, readFile, readlink, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { setTimeout as wait } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import { afterAll, beforeAll, expect, test } from "vitest";
import { FakeClock, settle } from "../memory/fake-clock.ts";
import { bundlePageScripts } from "./bundle-page-scripts.ts";
import { isRunning, markOf } from "./process-mark.ts";
import { noteHolder, profileIsFree } from "./profile-holder.ts";

/** What only shows between processes: who holds the lock, and what a killed one leaves behind. */

const PROGRAM = `
  import { createChromiumPlatform } from "./host.ts";
  const [, , userDataDir, name] = process.argv;
  process.once("SIGHUP", () => process.exit());
  const say = (...words) => process.stdout.write(words.join(" ") + "\\n");
  const { platform } = createChromiumPlatform({ userDataDir, headless: true });
  platform.instance.secondLaunch.listen(({ data }) => say("launch", data));
  const isHolder = platform.instance.requestInstanceLock(name);
  if (!isHolder) platform.instance.requestInstanceLock(name + " again");
  say(isHolder ? "holder" : "refused");
  if (isHolder) {
    const window = platform.windows.createWindow({
      size: { width: 400, height: 300 },
      page: { devTools: false, dialogs: "on", spellCheck: false },
    });
    window.page.load("data:text/html,here").then(() => say("loaded"), (error) => say(error.message));
  }
`;

/**
 * Empty until beforeAll has run, which is why the profile's path is worked out at each call.
 */
let folder = "";
const browserProfile = () => join(folder, "user-data", "chromium", "browser");
/**
 * Each program enters itself here when it starts, so that afterAll can end it even when a test
 * failed halfway.
 */
const children: Program[] = [];

class Program {
  readonly lines: string[] = [];
  readonly process: ChildProcess;

  constructor(userDataDir: string, name: string) {
    const child = spawn(process.execPath, [join(folder, "program.js"), userDataDir, name], {
      stdio: ["ignore", "pipe", "inherit"],
    });
    createInterface(child.stdout).on("line", (line) => this.lines.push(line));
    this.process = child;
    children.push(this);
  }

  async says(line: string): Promise<void> {
    // Looks through all lines heard so far, so one that came before the call counts too. Only a
    // whole line matches: "launch a again" does not pass for "launch a". 3000 tries of 20 ms give
    // it about a minute.
    for (let tries = 0; !this.lines.includes(line); tries++) {
      if (tries > 3000) throw new Error(`In vain waited for "${line}", heard: ${this.lines.join(", ")}`);
      await wait(20);
    }
  }
}

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "pellowmarsh-process-"));
  await bundlePageScripts(join(folder, "page"));
  await build({
    stdin: { contents: PROGRAM, resolveDir: fileURLToPath(new URL(".", import.meta.url)), loader: "ts" },
    outfile: join(folder, "program.js"),
    bundle: true,
    platform: "node",
    format: "esm",
  });
  // The bundle is an ES module with the ending .js, which Node takes for one only when the nearest
  // package.json says so.
  await writeFile(join(folder, "package.json"), `{ "type": "module" }`);
});

afterAll(async () => {
  for (const { process: child } of children) child.kill("SIGKILL");
  // The browser ends a little later than its program, and writes until then.
  await profileIsFree(browserProfile());
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

test("one of many launches holds the lock and hears of the others; a killed holder leaves no browser and no lock", async () => {
  const userDataDir = join(folder, "user-data");
  const names = ["a", "b", "c", "d", "e", "f"];
  const launched = names.map((name) => new Program(userDataDir, name));
  // The first line settles each program's part, since a refused one prints only after both of its
  // requests.
  await Promise.all(
    launched.map(async ({ lines }) => {
      while (lines.length === 0) await wait(10);
    }),
  );
  const holders = launched.filter(({ lines }) => lines[0] === "holder");
  expect(holders).toHaveLength(1);
  const [holder] = holders;
  if (!holder) return;
  await holder.says("loaded");
  for (const [index, program] of launched.entries()) {
    if (program === holder) continue;
    await holder.says(`launch ${names[index]} again`);
    expect(holder.lines.indexOf(`launch ${names[index]}`)).toBeLessThan(
      holder.lines.indexOf(`launch ${names[index]} again`),
    );
  }

  // The link's target ends in the browser's process id: "host-4242" gives 4242. The mark has to be
  // made while that process still runs.
  const lockOfBrowser = await readlink(join(browserProfile(), "SingletonLock"));
  const browser = markOf(Number(/\d+$/.exec(lockOfBrowser)?.[0]));
  expect(isRunning(browser)).toBe(true);
  holder.process.kill("SIGKILL");
  const next = new Program(userDataDir, "next");
  await next.says("holder");
  await next.says("loaded");
  expect(isRunning(browser)).toBe(false);

  // An orderly end frees the lock also where another program gets the process's id at once.
  next.process.kill("SIGHUP");
  await once(next.process, "exit");
  const [lock = ""] = (await readdir(userDataDir, { recursive: true })).filter((path) =>
    path.endsWith(".lock"),
  );
  expect(await readFile(join(userDataDir, lock), "utf8")).toBe("gone");
  // "gone" is no number, so asking for such a process throws and the mark counts as not running.
  expect(isRunning("gone")).toBe(false);
});

test.each([true, false])(
  "a browser that its application has left is ended if it still has its lock: %s",
  async (keepsLock) => {
    const profile = await mkdtemp(join(folder, "profile-"));
    const browser = spawn(process.execPath, ["-e", "setInterval(() => {}, 1000)"]);
    noteHolder(profile, browser.pid ?? 0);
    if (keepsLock) await symlink(`host-${browser.pid}`, join(profile, "SingletonLock"));
    // Listens before anything can end the process, or its exit could be missed.
    const ended = once(browser, "exit");
    const clock = new FakeClock();
    // Not awaited, because the waiting inside goes by the fake clock, which only the next line
    // moves.
    void profileIsFree(profile, clock);
    await clock.advance(10_000);
    if (!keepsLock) browser.kill("SIGKILL");
    await ended;
    // The signal shows who ended the process: SIGTERM did not come from this test, SIGKILL did.
    expect(browser.signalCode).toBe(keepsLock ? "SIGTERM" : "SIGKILL");
  },
);

test("a profile is free when its browser has ended, and no sooner", async () => {
  const profile = await mkdtemp(join(folder, "profile-"));
  const browser = spawn(process.execPath, ["-e", "setInterval(() => {}, 1000)"]);
  noteHolder(profile, browser.pid ?? 0);
  let isFree = false;
  const freed = profileIsFree(profile).then(() => {
    isFree = true;
  });
  // Gives a promise that resolves too early the chance to show it.
  await settle();
  expect(isFree).toBe(false);
  browser.kill("SIGKILL");
  await freed;
});
