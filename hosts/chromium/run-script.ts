import type { Plain } from "../../app/platform/events.ts";
import { runScriptOver } from "../common/run-script.ts";
import type { Target } from "./browser.ts";
import type { Command } from "./protocol.ts";

/** Runs a script in the top document, among the page's own scripts or in a separate world, and answers its result. */
export function runScript({ session, id }: Target, code: string, world?: number): Promise<Plain> {
  const send = (method: string, parameters: object) => session.send(method as Command, parameters as never);
  return runScriptOver(send, id, code, world);
}
