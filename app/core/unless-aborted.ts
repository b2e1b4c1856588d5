/** Waits for the work. Fails with the signal's reason when the signal aborts first. */
export async function unlessAborted<T>(signal: AbortSignal, work: Promise<T>): Promise<T> {
  let stopListening = () => {};
  const aborted = new Promise<never>((_, reject) => {
    const fail = () => reject(signal.reason);
    if (signal.aborted) fail();
    signal.addEventListener("abort", fail);
    stopListening = () => signal.removeEventListener("abort", fail);
  });
  try {
    return await Promise.race([aborted, work]);
  } finally {
    stopListening();
  }
}
