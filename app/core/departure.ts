import {
  closeSync,
  lstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { isProcessAlive } from "./process-alive.ts";

/** When there are notes for both, the first one counts. */
const REASONS = ["deleting", "quitting"] as const;
/** Why the application ends: an ordinary quit, or one after which its user-data folder is deleted. */
export type DepartureReason = (typeof REASONS)[number];

/** Where the running application and a launch leave notes for each other. Always our own folder, and never a link. */
export function activationFolder(userDataDir: string, isCreating = false): string {
  const folder = join(realpathSync(userDataDir), "desktop-activation");
  if (isCreating) mkdirSync(folder, { recursive: true, mode: 0o700 });
  if (!lstatSync(folder).isDirectory()) throw new Error("Unsafe activation directory");
  return folder;
}

/**
 * The running application's note for a launch that finds it still there: it is about to end, and the launch may wait for that.
 * The note outlives the process that has left it; the next process that gets the instance lock removes it. Nothing here fails:
 * without a note, a launch waits as briefly as for an application that stays.
 */
export class Departure {
  readonly #application: { readonly userDataDir: string };
  #isOurs = false;
  /** Left by the run before. */
  hasUnfinishedDeletion = false;

  constructor(application: { readonly userDataDir: string }) {
    this.#application = application;
  }

  /** This process has got the instance lock. Before that it leaves no notes: a launch that only hands over also quits. */
  holdsInstance(): void {
    this.#isOurs = true;
    this.hasUnfinishedDeletion = this.read() === "deleting";
    this.forget();
  }

  /** The note is there when this returns: a launch may look at any moment. */
  note(reason: DepartureReason): void {
    if (!this.#isOurs) return;
    try {
      closeSync(openSync(this.#pathOf(reason, true), "wx", 0o600));
    } catch {
      // It stands there already, or the launch will say that the application is still running.
    }
  }

  /** Adds to the note who deletes the folder. A launch waits for that process, and for nothing once it has ended. */
  nameDeleter(pid: number | undefined): void {
    try {
      writeFileSync(this.#pathOf("deleting"), `${pid ?? ""}`, { flag: "r+" });
    } catch {
      // On a full disk the note stays empty, and a launch waits as long as it may.
    }
  }

  /** The application stays after all. */
  forget(): void {
    if (!this.#isOurs) return;
    for (const reason of REASONS) {
      try {
        rmSync(this.#pathOf(reason), { force: true });
      } catch {
        // There is no folder yet.
      }
    }
  }

  /** The note of the process that holds the instance lock, be it this one or another. */
  read(): DepartureReason | null {
    return REASONS.find((reason) => this.#isNoted(reason)) ?? null;
  }

  /** Whether the folder is about to go: nobody may begin anything in there. */
  get isFolderGoing(): boolean {
    if (this.read() !== "deleting") return false;
    try {
      const deleter = Number(readFileSync(this.#pathOf("deleting"), "utf8"));
      return !deleter || isProcessAlive(deleter);
    } catch {
      // The note has just gone.
      return false;
    }
  }

  #isNoted(reason: DepartureReason): boolean {
    try {
      return lstatSync(this.#pathOf(reason)).isFile();
    } catch {
      return false;
    }
  }

  /** A file whose name is the word: it is there or it isn't, also on a full disk. */
  #pathOf(reason: DepartureReason, isCreating = false): string {
    return join(activationFolder(this.#application.userDataDir, isCreating), `${reason}.now`);
  }
}
