/** Runs a telemetry step that its caller must not depend on. Answers whether it worked. */
export async function runTelemetrySideEffectFailOpen(
  sideEffect: () => void | Promise<void>,
  onFailure: (error: unknown) => void,
): Promise<boolean> {
  try {
    await sideEffect();
    return true;
  } catch (error) {
    try {
      onFailure(error);
    } catch {
      // Telling about the failure may fail too; the product goes on.
    }
    return false;
  }
}
