import { spawnSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { createMemoryPlatform, type MemoryHost } from "../../../hosts/memory/host.ts";
import type { Clock } from "../../core/clock.ts";
import { Departure } from "../../core/departure.ts";
import { DesktopLocale } from "../../core/locale.ts";
import { ActivationReceipts, createDesktopActivationRequest } from "./activation-receipts.ts";
import { InstanceLock } from "./instance-lock.ts";

let userData: string;
let now: number;
let timers: (() => void)[];
/** What the running instance says about itself. */
let departure: Departure;
const clock: Clock = {
  wall: () => now,
  monotonic: () => now,
  after: (_time, action) => {
    timers.push(action);
    return () => timers.splice(timers.indexOf(action), 1);
  },
};
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), "lock-"));
  now = Date.now();
  timers = [];
  departure = new Departure({ userDataDir: userData });
  departure.holdsInstance();
});
afterEach(() => rmSync(userData, { recursive: true }));

describe("a launch", () => {
  let host: MemoryHost;
  let log: string[];
  /** What happens elsewhere while this launch stands still. */
  let meanwhile: () => void;
  /** What this launch knows of the run before. */
  let notes: Departure;
  const launch = (...deepLinkArguments: string[]) => {
    const record = (event: string) => void log.push(event);
    const { application } = host;
    notes = new Departure(application);
    return new InstanceLock({
      platform: host,
      clock,
      deepLinkArguments,
      log: record,
      startupLog: record,
      locale: new DesktopLocale(application),
      departure: notes,
      handedOver: () => {},
      sleepBlocking: (milliseconds) => {
        now += milliseconds;
        meanwhile();
      },
    });
  };
  beforeEach(() => {
    host = createMemoryPlatform({ isReady: false, userDataDir: userData });
    host.instance.isHeldElsewhere = true;
    log = [];
    meanwhile = () => {};
  });
  const requests = () => host.asked("requestInstanceLock");

  it("takes the lock as soon as an instance that is leaving lets go", () => {
    const end = now + 1000;
    meanwhile = () => {
      host.instance.isHeldElsewhere = now < end;
    };
    expect(launch().acquireSingleInstanceLockWithRetry()).toBe(true);
    expect([requests().length, log]).toEqual([4, ["single_instance_lock_acquired"]]);
  });

  it.each([
    ["goes", 3000, 3000],
    ["stays after all", Number.POSITIVE_INFINITY, 20_000],
  ])("asks for no lock in a folder that is about to be deleted, until it %s", (_, goesAfter, askedAfter) => {
    const start = now;
    host.instance.isHeldElsewhere = false;
    departure.note("deleting");
    meanwhile = () => {
      if (now - start >= goesAfter) rmSync(userData, { recursive: true, force: true });
      expect(requests()).toEqual([]);
    };
    expect(launch().acquireSingleInstanceLockWithRetry()).toBe(true);
    expect([now - start, existsSync(userData)]).toEqual([askedAfter, true]);
  });

  it("waits for no deletion whose process has ended, and knows that something is left", () => {
    host.instance.isHeldElsewhere = false;
    departure.note("deleting");
    departure.nameDeleter(process.pid);
    expect(departure.isFolderGoing).toBe(true);
    departure.nameDeleter(spawnSync(process.execPath, ["--version"]).pid);
    meanwhile = () => expect.unreachable();
    expect(launch().acquireSingleInstanceLockWithRetry()).toBe(true);
    expect([notes.hasUnfinishedDeletion, notes.read()]).toEqual([true, null]);
  });

  it("leaves in silence when the running instance shows a window", async () => {
    const holder = new ActivationReceipts(clock);
    meanwhile = () => holder.acknowledgeDesktopActivation(userData, requests().at(-1));
    const lock = launch();
    expect(lock.acquireSingleInstanceLockWithRetry()).toBe(false);
    await lock.leaveToExistingInstance();
    expect(log).toEqual(["single_instance_activation_accepted", "launch_forwarded_to_existing_instance"]);
    expect([requests().length, host.asked("showErrorBox"), host.asked("quit").length]).toEqual([1, [], 1]);
    expect(readdirSync(join(userData, "desktop-activation"))).toEqual([]);
  });

  it("gives up after five seconds, and says so", async () => {
    const start = now;
    const lock = launch();
    expect(lock.acquireSingleInstanceLockWithRetry()).toBe(false);
    await lock.leaveToExistingInstance();
    expect([now - start, requests().length]).toEqual([5000, 14]);
    expect(host.asked("showErrorBox")).toMatchObject([{ title: "Pellowmarsh is already running" }]);
  });

  it.each([[[]], [["pellowmarsh://open"]]])(
    "waits for an instance that says it is leaving, also with %j",
    (links) => {
      const end = now + 19_000;
      departure.note("quitting");
      meanwhile = () => {
        host.instance.isHeldElsewhere = now < end;
      };
      expect(launch(...links).acquireSingleInstanceLockWithRetry()).toBe(true);
      expect(departure.read()).toBeNull();
    },
  );

  it("goes to the running instance when that one stays after all", async () => {
    const holder = new ActivationReceipts(clock);
    const end = now;
    // Receipts bear the time of the real clock.
    now -= 10_000;
    departure.note("quitting");
    meanwhile = () => {
      if (now < end) return;
      departure.forget();
      holder.acknowledgeDesktopActivation(userData, requests().at(-1));
    };
    expect(launch().acquireSingleInstanceLockWithRetry()).toBe(false);
    expect(log).toEqual(["single_instance_activation_accepted"]);
    departure.note("quitting");
    expect(launch("pellowmarsh://open").acquireSingleInstanceLockWithRetry()).toBe(false);
    expect(log.at(-1)).toBe("single_instance_deep_link_forwarded");
  });

  it("hands its links over with one request", async () => {
    const lock = launch("pellowmarsh://open");
    expect(lock.acquireSingleInstanceLockWithRetry()).toBe(false);
    await lock.leaveToExistingInstance();
    expect([requests(), host.asked("showErrorBox")]).toEqual([[undefined], []]);
  });
});

describe("a receipt", () => {
  const acknowledge = (desktopActivation: object) =>
    new ActivationReceipts(clock).acknowledgeDesktopActivation(userData, { desktopActivation });

  it("is written once for each request, and removed by the holder when nobody fetches it", () => {
    const receipts = new ActivationReceipts(clock);
    const data = { desktopActivation: createDesktopActivationRequest(clock) };
    expect(receipts.acknowledgeDesktopActivation(userData, data)).toBe(true);
    expect(receipts.acknowledgeDesktopActivation(userData, data)).toBe(false);
    const folder = join(userData, "desktop-activation");
    expect(readdirSync(folder)).toHaveLength(1);
    timers[0]?.();
    expect([readdirSync(folder), timers]).toEqual([[], []]);
  });

  it.each([
    ["expires too late", { expiresAt: Number.MAX_SAFE_INTEGER }],
    ["has expired", { expiresAt: 1 }],
    ["names a path", { nonce: "../../../../../../../etc/passwd0" }],
    ["has capital letters", { nonce: "A".repeat(32) }],
    ["is of another version", { version: 2 }],
  ])("is refused to a request that %s", (_, change) => {
    expect(acknowledge({ ...createDesktopActivationRequest(clock), ...change })).toBe(false);
  });

  it("never goes through a link", () => {
    const elsewhere = join(userData, "elsewhere");
    mkdirSync(elsewhere);
    symlinkSync(elsewhere, join(userData, "desktop-activation"));
    expect(acknowledge(createDesktopActivationRequest(clock))).toBe(false);
    expect(readdirSync(elsewhere)).toEqual([]);
  });
});
