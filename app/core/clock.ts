/** Time, as far as a test must be able to change it. */
export interface Clock {
  /** Wall-clock milliseconds since 1970. */
  wall(): number;
  /** Monotonic milliseconds with fractions. */
  monotonic(): number;
  /** Runs the action once after the time; the answer cancels it. The process waits for the timer only when the options say so. */
  after(
    milliseconds: number,
    action: () => void,
    options?: { readonly keepsProcessAlive: boolean },
  ): () => void;
}

export const systemClock: Clock = {
  wall: () => Date.now(),
  monotonic: () => performance.now(),
  after(milliseconds, action, options) {
    const timer = setTimeout(action, milliseconds);
    if (!options?.keepsProcessAlive) timer.unref();
    return () => clearTimeout(timer);
  },
};

/** Resolves after the time; rejects with the signal's reason when it aborts first. */
export function sleep(clock: Clock, milliseconds: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) return reject(signal.reason);
    const onAbort = () => {
      cancel();
      reject(signal?.reason);
    };
    const cancel = clock.after(milliseconds, () => {
      signal?.removeEventListener("abort", onAbort);
      resolve();
    });
    signal?.addEventListener("abort", onAbort, { once: true });
  });
}

/** Waits for the work. When the time is over first, `tooLate` answers or throws in its place. */
export async function inTime<T, L>(
  clock: Clock,
  milliseconds: number,
  work: Promise<T>,
  tooLate: () => L,
): Promise<T | L> {
  let stopClock = () => {};
  const late = new Promise<void>((resolve) => {
    stopClock = clock.after(milliseconds, resolve);
  }).then(tooLate);
  try {
    return await Promise.race([work, late]);
  } finally {
    stopClock();
  }
}
