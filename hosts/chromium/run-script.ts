import type { Plain } from "../../app/platform/events.ts";
import type { Target } from "./browser.ts";

/** Runs a script in the top document, among the page's own or in a world apart, and answers what it comes to. */
export async function runScript({ session, id }: Target, code: string, world?: number): Promise<Plain> {
  const own =
    world && (await session.send("Page.createIsolatedWorld", { frameId: id, worldName: `world ${world}` }));
  const { result, exceptionDetails } = await session.send("Runtime.evaluate", {
    expression: code,
    contextId: own ? own.executionContextId : undefined,
    awaitPromise: true,
    returnByValue: true,
  });
  if (!exceptionDetails) return result.value as Plain;
  const { exception, text } = exceptionDetails;
  throw new Error(exception?.description ?? (exception ? String(exception.value) : text));
}
