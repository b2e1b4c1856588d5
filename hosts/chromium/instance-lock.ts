import {
  existsSync,
  type FSWatcher,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  watch,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { Signal } from "../../app/core/signal.ts";
import type { Plain } from "../../app/platform/events.ts";
import type { Instance } from "../../app/platform/instance.ts";
import { isRunning, markOf } from "./process-mark.ts";
import { fromWire, toWire } from "./wire.ts";

interface Launch {
  readonly commandLine: readonly string[];
  readonly data: Plain;
}

const LOCK = /^instance-(\d+)\.lock$/;
const LAUNCH = /^launch-.*\.json$/;

/**
 * One holder for each folder. Locks are numbered files that name their process, and the highest counts. A launch that finds this
 * process dead makes the next number; the file system lets only one succeed. So a lock never has to be taken away.
 */
export class InstanceLock implements Instance {
  readonly secondLaunch = new Signal<Launch>();
  readonly #folder: () => string;
  readonly #ready: () => Promise<void>;
  readonly #granted: () => void;
  #watcher: FSWatcher | null = null;
  #launches = 0;

  constructor(folder: () => string, ready: () => Promise<void>, granted: () => void) {
    this.#folder = folder;
    this.#ready = ready;
    this.#granted = granted;
  }

  requestInstanceLock(data?: Plain): boolean {
    if (this.#watcher) return true;
    const folder = this.#folder();
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    // Launches that a dead holder never heard of are too old to act on. Those that come from now on may be for this one.
    const forgotten = launchesIn(folder);
    if (!takeLock(folder)) {
      this.#leaveLaunch(folder, { commandLine: process.argv, data });
      return false;
    }
    for (const name of forgotten) rmSync(join(folder, name), { force: true });
    this.#hearLaunches(folder);
    this.#granted();
    return true;
  }

  close(): void {
    this.#watcher?.close();
  }

  /** The name sorts by time; the rename makes the file appear whole. */
  #leaveLaunch(folder: string, launch: Launch): void {
    const time = String(Date.now()).padStart(15, "0");
    const order = String(++this.#launches).padStart(6, "0");
    const name = `launch-${time}-${process.pid}-${order}`;
    writeFileSync(join(folder, `${name}.part`), toWire(launch), { mode: 0o600 });
    renameSync(join(folder, `${name}.part`), join(folder, `${name}.json`));
  }

  #hearLaunches(folder: string): void {
    let isReady = false;
    const read = () => {
      if (!isReady) return;
      for (const name of launchesIn(folder)) {
        const path = join(folder, name);
        const launch = fromWire(readFileSync(path, "utf8")) as Launch;
        rmSync(path);
        this.secondLaunch.raise(launch);
      }
    };
    this.#watcher = watch(folder, { persistent: false }, read);
    this.#ready().then(() => {
      isReady = true;
      read();
    });
  }
}

function takeLock(folder: string): boolean {
  for (;;) {
    const last = highestLock(folder);
    if (last > 0 && isHeld(lockPath(folder, last))) return false;
    const own = last + 1;
    const part = join(folder, `instance-${process.pid}.part`);
    writeFileSync(part, markOf(process.pid), { mode: 0o600 });
    try {
      linkSync(part, lockPath(folder, own));
    } catch (error) {
      if (error instanceof Error && "code" in error && error.code === "EEXIST") continue;
      throw error;
    } finally {
      rmSync(part, { force: true });
    }
    // This process may have read the folder long ago. Then its number is past by now, and another process may hold a higher one.
    if (highestLock(folder) !== own) {
      rmSync(lockPath(folder, own), { force: true });
      continue;
    }
    for (const older of locksIn(folder)) if (older < own) rmSync(lockPath(folder, older), { force: true });
    // Another program may soon have this process's id, so the lock itself says that it is free. It must not say so any earlier:
    // until this moment, the gateway may still live.
    process.once("exit", () => writeGone(lockPath(folder, own)));
    return true;
  }
}

function writeGone(path: string): void {
  try {
    // Where the user has deleted everything, there is no lock to write to, and none must come back.
    if (existsSync(path)) writeFileSync(path, "gone");
  } catch {
    // The lock is free all the same once the process has ended.
  }
}

function isHeld(path: string): boolean {
  try {
    return isRunning(readFileSync(path, "utf8"));
  } catch {
    // The lock was past, and has just been cleared away.
    return false;
  }
}

function locksIn(folder: string): readonly number[] {
  return readdirSync(folder).flatMap((name) => {
    const number = LOCK.exec(name)?.[1];
    return number === undefined ? [] : [Number(number)];
  });
}

function highestLock(folder: string): number {
  return Math.max(0, ...locksIn(folder));
}

function lockPath(folder: string, number: number): string {
  return join(folder, `instance-${number}.lock`);
}

function launchesIn(folder: string): readonly string[] {
  return readdirSync(folder)
    .filter((name) => LAUNCH.test(name))
    .sort();
}
