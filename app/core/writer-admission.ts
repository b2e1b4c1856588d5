import { Signal } from "./signal.ts";

/** Holds the gate closed. Unique by identity; the label is for people who debug. */
export interface CloseToken {
  readonly label: string;
}

interface Waiter {
  readonly maximumActive: number;
  readonly complete: () => void;
}

/**
 * The one gate between everything that writes to the profile and the operations during which nothing may write. It counts the
 * writers, so that an operation that has closed the gate can wait until the admitted ones have finished.
 */
export class DesktopWriterAdmission {
  readonly #closeOwners = new Set<CloseToken>();
  readonly #waiters = new Set<Waiter>();
  #active = 0;
  /** The last owner has reopened the gate. */
  readonly opened = new Signal<void>();

  get closed(): boolean {
    return this.#closeOwners.size > 0;
  }

  get activeCount(): number {
    return this.#active;
  }

  close(label: string): CloseToken {
    const token = { label: `desktop writer admission: ${label}` };
    this.#closeOwners.add(token);
    return token;
  }

  reopen(token: CloseToken): boolean {
    const wasOwner = this.#closeOwners.delete(token);
    if (wasOwner && !this.closed) this.opened.raise();
    return wasOwner;
  }

  hasOtherOwner(token: CloseToken): boolean {
    return this.#closeOwners.size > (this.#closeOwners.has(token) ? 1 : 0);
  }

  /** Admits one writer and answers what it must call on every outcome; throws while the gate is closed. */
  begin(label: string): () => void {
    if (this.closed) throw new Error(`Desktop writer admission is closed; ${label} was not started.`);
    return this.#admit();
  }

  /** Closes the gate and admits one writer in one step; null when somebody else holds the gate closed. */
  tryBeginExclusive(
    label: string,
  ): { readonly admissionToken: CloseToken; readonly finish: () => void } | null {
    if (this.closed) return null;
    return { admissionToken: this.close(label), finish: this.#admit() };
  }

  /** Completes as soon as nobody holds the gate closed. */
  async untilOpen(): Promise<void> {
    while (this.closed) {
      await new Promise<void>((resolve) => {
        const stopListening = this.opened.listen(() => {
          stopListening();
          resolve();
        });
      });
    }
  }

  /** Completes when at most that many writers are admitted. */
  waitForAtMost(maximumActive: number, signal?: AbortSignal): Promise<void> {
    if (!Number.isSafeInteger(maximumActive) || maximumActive < 0) {
      throw new Error("Desktop writer drain threshold must be a non-negative integer.");
    }
    if (signal?.aborted) return Promise.reject(signal.reason);
    if (this.#active <= maximumActive) return Promise.resolve();
    return new Promise((resolve, reject) => {
      const onAbort = () => {
        this.#waiters.delete(waiter);
        reject(signal?.reason);
      };
      const waiter: Waiter = {
        maximumActive,
        complete: () => {
          signal?.removeEventListener("abort", onAbort);
          resolve();
        },
      };
      this.#waiters.add(waiter);
      signal?.addEventListener("abort", onAbort, { once: true });
    });
  }

  #admit(): () => void {
    this.#active += 1;
    let isFinished = false;
    return () => {
      if (isFinished) return;
      isFinished = true;
      this.#active = Math.max(0, this.#active - 1);
      for (const waiter of [...this.#waiters]) {
        if (this.#active > waiter.maximumActive) continue;
        this.#waiters.delete(waiter);
        waiter.complete();
      }
    };
  }
}
