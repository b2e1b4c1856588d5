/** How the work ends. Fails with the signal's reason when that comes first. */
export async function unlessAborted<T>(signal: AbortSignal, work: Promise<T>): Promise<T> {
  signal.throwIfAborted();
  let stopListening = () => {};
  const aborted = new Promise<never>((_, reject) => {
    const fail = () => reject(signal.reason);
    signal.addEventListener("abort", fail);
    stopListening = () => signal.removeEventListener("abort", fail);
  });
  try {
    return await Promise.race([work, aborted]);
  } finally {
    stopListening();
  }
}
