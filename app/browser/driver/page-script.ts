import { type Clock, inTime } from "../../core/clock.ts";
import type { Plain } from "../../platform/events.ts";
import type { Page } from "../../platform/pages.ts";

// biome-ignore lint/suspicious/noExplicitAny: whatever runs in pages.
type PageFunction = (...values: any[]) => unknown;

/** The text of a call that runs in a page. Functions go along as they are written. */
export function callInPage<F extends PageFunction>(work: F, ...values: Parameters<F>): string {
  const texts = values.map((value) => (typeof value === "function" ? `${value}` : JSON.stringify(value)));
  return `(${work})(${texts.join(", ")})`;
}

/**
 * Makes a function that the client can take to any page. It hands the tools, which are functions too, to the work before the
 * other arguments. Its text never changes, so a page compiles it only once.
 */
export function withTools<T extends Readonly<Record<string, PageFunction>>, A extends unknown[], R>(
  work: (tools: T, ...values: A) => R,
  tools: T,
): (...values: A) => R {
  const members = Object.entries(tools).map(([name, tool]) => `${name}: ${tool}`);
  return new Function("...values", `return (${work})({ ${members.join(", ")} }, ...values)`) as () => R;
}

/** Waits until the work has ended, well or badly, but no longer than the time limit. */
export async function settledWithin(
  clock: Clock,
  timeLimitMs: number,
  work: Promise<unknown>,
): Promise<void> {
  await inTime(clock, timeLimitMs, work, () => {}).catch(() => {});
}

/** How long a script of a document that has gone may still take to say so. */
const GRACE_MS = 500;

/** `runScript` may never settle when the page hangs or its document goes; this fails then. */
export function runPageScript(
  { clock, contents }: { readonly clock: Clock; readonly contents: Page },
  code: string,
  world: 1004 | 1005,
  timeLimitMs: number,
): Promise<Plain> {
  return new Promise((resolve, reject) => {
    const fail = () => reject(new Error("The page did not answer."));
    const stops = [
      clock.after(timeLimitMs, fail),
      contents.destroyed.listen(fail),
      contents.rendererGone.listen(fail),
      contents.navigationCommitted.listen(({ isTopFrame }) => {
        if (isTopFrame) stops.push(clock.after(GRACE_MS, fail));
      }),
    ];
    contents
      .runScript(code, world)
      .then(resolve, reject)
      .finally(() => {
        for (const stop of stops) stop();
      });
  });
}
