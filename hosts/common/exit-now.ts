/** Thrown by `exitNow` where the process outlives the call for a moment: what stands after the call never runs. */
export class ExitNow extends Error {
  readonly status: number;

  constructor(status: number) {
    super(`The process ended at once, with status ${status}.`);
    this.name = "ExitNow";
    this.status = status;
  }
}

/** `exitAfterEngine` of a host whose engine is the process itself. */
export async function exitWithEngine(exitNow: () => unknown): Promise<never> {
  try {
    exitNow();
  } catch (error) {
    if (!(error instanceof ExitNow)) throw error;
  }
  return new Promise(() => {});
}
