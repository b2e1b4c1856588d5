import type { DesktopLog } from "./desktop-log.ts";
import { messageOf } from "./message-of.ts";

/** What a room has while the application leaves. */
export interface LeavingTime {
  /** Aborts when the time for a clean end is over. */
  readonly signal: AbortSignal;
  /** Completes when no gateway needs the room any more, or the time for a clean end is over. Never fails. */
  readonly gatewaysSettled: Promise<unknown>;
}

/** A room that has something to do when the application leaves. Every member is optional work. */
export interface LeavingRoom {
  readonly id: string;
  /** Ends what the room has started, at the same time as all others. A repeated quit calls it again. */
  drain?(time: LeavingTime): Promise<unknown>;
  /** Whether something would be lost without a drain that succeeds. The application stays rather than lose it. */
  mustDrain?(): boolean;
  /** Lets go of everything because there is no time for a drain. Nobody waits for it. */
  drop?(): unknown;
  /** The last duty of every exit. Nobody waits for it, and it may be asked for twice. */
  leave?(): unknown;
  /** Removes what the room keeps outside of the user-data folder, when the user deletes everything. The deletion waits for it. */
  erase?(): Promise<unknown>;
}

/** The rooms that take part in the end of the application, in the order in which they joined. */
export class Leaving {
  readonly rooms: LeavingRoom[] = [];
  readonly #log: DesktopLog;

  constructor(log: DesktopLog) {
    this.#log = log;
  }

  join(room: LeavingRoom): void {
    this.rooms.push(room);
  }

  roomsThatMustDrain(): LeavingRoom[] {
    return this.rooms.filter((room) => room.mustDrain?.());
  }

  drop(): void {
    this.#each("drop");
  }

  leave(): void {
    this.#each("leave");
  }

  /** Never fails: what cannot be removed keeps nobody from deleting the rest. */
  async erase(): Promise<void> {
    await Promise.allSettled(this.rooms.map(async (room) => room.erase?.()));
  }

  /** A room that fails keeps no other from its duty. */
  #each(duty: "drop" | "leave"): void {
    for (const room of this.rooms) {
      const failed = (error: unknown) =>
        this.#log("quit_finalize_failed", { room: room.id, error: messageOf(error) });
      try {
        Promise.resolve(room[duty]?.()).catch(failed);
      } catch (error) {
        failed(error);
      }
    }
  }
}
