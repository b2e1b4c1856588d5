import type { Plain } from "../../app/platform/events.ts";

interface Evaluation {
  readonly result: { readonly value?: unknown };
  readonly exceptionDetails?: {
    readonly text: string;
    readonly exception?: { readonly description?: string; readonly value?: unknown };
  };
}

/** Runs a script over the DevTools protocol, among the frame's own scripts or in a separate world, and answers its result. */
export async function runScriptOver(
  send: (method: string, parameters: object) => Promise<unknown>,
  frameId: string,
  code: string,
  world?: number,
): Promise<Plain> {
  const own = world
    ? await send("Page.createIsolatedWorld", { frameId, worldName: `world ${world}` })
    : undefined;
  const { result, exceptionDetails } = (await send("Runtime.evaluate", {
    expression: code,
    contextId: (own as { readonly executionContextId: number } | undefined)?.executionContextId,
    awaitPromise: true,
    returnByValue: true,
  })) as Evaluation;
  if (!exceptionDetails) return result.value as Plain;
  const { exception, text } = exceptionDetails;
  throw new Error(exception?.description ?? (exception ? String(exception.value) : text));
}
