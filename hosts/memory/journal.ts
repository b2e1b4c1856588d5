/** One command that the application gave. */
export interface Asked {
  /** The member's name: "openLink". For a thing such as a window or a page, its kind comes first: "window.show", "page.load". */
  readonly what: string;
  /** The argument. Several arguments, and the thing itself, come as an object that names each. */
  readonly with: unknown;
}

/** Everything asked of the desktop, in order. Any command can be made to fail. */
export class Journal {
  readonly record: Asked[] = [];
  readonly #failures = new Map<string, Error>();

  note(what: string, argument?: unknown): void {
    this.record.push({ what, with: argument });
    const failure = this.#failures.get(what);
    if (failure) throw failure;
  }

  /** What came with each command of this name. */
  asked(what: string): unknown[] {
    return this.record.filter((entry) => entry.what === what).map((entry) => entry.with);
  }

  /** From now on this command fails with this error. With null, it works again. */
  fail(what: string, error: Error | null): void {
    if (error) this.#failures.set(what, error);
    else this.#failures.delete(what);
  }
}
