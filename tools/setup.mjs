/** Gives a fresh clone what it lacks, and says what it does. Uses nothing but Node.js, because packages may be missing. */
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { accessSync, constants, existsSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { delimiter, dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { lockAddress } from "./lock-address.mjs";

export const root = dirname(dirname(fileURLToPath(import.meta.url)));

export function run(command, words, options = {}) {
  const { status, error } = spawnSync(command, words, { cwd: root, stdio: "inherit", ...options });
  if (error) throw error;
  return status ?? 1;
}

/** With an older Node.js, everything would fail later, in ways that explain nothing. */
function ensureNode() {
  const [major = 0, minor = 0] = process.versions.node.split(".").map(Number);
  const isFit = major > 22 || (major === 22 && minor >= 12) || (major === 20 && minor >= 19);
  if (isFit) return;
  console.error(`Please use Node.js 20.19 or 22.12 or later. This is ${process.versions.node}.`);
  process.exit(1);
}

/**
 * Installs the packages when one is missing, or when they belong to another lock file or machine: some bring a program of
 * their own for each.
 */
export async function ensurePackages() {
  ensureNode();
  const stamp = join(root, "node_modules", ".installed");
  const versions = createHash("sha256")
    .update(readFileSync(join(root, "package-lock.json")))
    .digest("hex");
  const [major] = process.versions.node.split(".");
  const wanted = [versions, major, process.platform, process.arch].join(" ");
  const { dependencies, devDependencies } = JSON.parse(readFileSync(join(root, "package.json"), "utf8"));
  const packages = Object.keys({ ...dependencies, ...devDependencies });
  const isInstalled = () =>
    existsSync(stamp) &&
    readFileSync(stamp, "utf8") === wanted &&
    packages.every((name) => existsSync(join(root, "node_modules", name, "package.json")));
  if (isInstalled()) return;
  const lock = await enterAlone();
  if (isInstalled()) return void lock.close();
  console.log("Installing the packages…");
  // Other package managers set this variable too, and know no "ci".
  const npm = process.env.npm_execpath;
  // The build needs them all, also where npm is set to leave out what only developers use.
  const words = ["ci", "--include=dev", "--no-audit", "--no-fund", "--loglevel=error"];
  const isWindows = process.platform === "win32";
  // Whatever ends this process, npm goes on for up to half a minute. So it holds the lock too.
  const stdio = ["inherit", "inherit", "inherit", ...(isWindows ? [] : [lock._handle.fd])];
  // After a Ctrl-C npm still has something to say, and this listener keeps our process alive until then.
  const stay = () => {};
  process.on("SIGINT", stay);
  const status = npm?.endsWith("npm-cli.js")
    ? run(process.execPath, [npm, ...words], { stdio })
    : run(isWindows ? "npm.cmd" : "npm", words, { stdio, shell: isWindows });
  process.off("SIGINT", stay);
  if (status === 0) writeFileSync(stamp, wanted);
  lock.close();
  if (status !== 0) process.exit(status);
}

/** Waits until no other process installs packages: npm begins by removing what the other one has installed. */
async function enterAlone() {
  const name = `pellowmarsh-packages-${createHash("sha256").update(root).digest("hex")}`;
  for (let hasSaidSo = false; ; hasSaidSo = true) {
    const lock = createServer().listen(lockAddress(name));
    try {
      await once(lock, "listening");
      return lock;
    } catch (error) {
      if (error.code !== "EADDRINUSE") throw error;
      if (!hasSaidSo) console.log("Waiting until somebody else has installed the packages…");
      await wait(200);
    }
  }
}

function isOnPath(name) {
  return (process.env.PATH ?? "").split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, name), constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}

/** Installs Debian's Chromium when there is no browser and we are allowed to; else says what to install. */
export async function ensureBrowser() {
  const { findBrowser } = await import("../build/tools/find-browser.js");
  if (findBrowser()) return;
  if (process.getuid?.() === 0 && isOnPath("apt-get")) {
    console.log("Installing Chromium…");
    const options = { env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" } };
    run("apt-get", ["update", "-qq"], options);
    run("apt-get", ["install", "-y", "-qq", "chromium"], {
      ...options,
      stdio: ["ignore", "ignore", "inherit"],
    });
    if (findBrowser()) return;
  }
  console.error("Please install Chromium, Chrome or Edge, or name one in PELLOWMARSH_BROWSER.");
  process.exit(1);
}
