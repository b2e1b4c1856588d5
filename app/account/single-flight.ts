/** Lets one operation run at a time: a call that comes meanwhile gets the result of the one that runs. */
export class SingleFlight<T> {
  #running: Promise<T> | null = null;

  get isRunning(): boolean {
    return this.#running !== null;
  }

  run(work: () => Promise<T>): Promise<T> {
    this.#running ??= work().finally(() => {
      this.#running = null;
    });
    return this.#running;
  }

  /** Resolves once whatever runs now has ended, in whatever way. */
  async settled(): Promise<void> {
    await this.#running?.catch(() => {});
  }
}
