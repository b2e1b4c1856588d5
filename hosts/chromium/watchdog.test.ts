import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Signal } from "../../app/core/signal.ts";
import type { ChromiumFrame } from "./frames.ts";
import { Navigations } from "./navigations.ts";
import type { ChromiumPage } from "./page.ts";
import { Watchdog } from "./watchdog.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  ["waits for a slow server is left in peace", null, 0],
  ["hangs although the next document is there is told of", 200, 1],
])("a page that answers nothing while it is left and %s", async (_what, status, expected) => {
  const news = { started: () => {} } as unknown as ConstructorParameters<typeof Navigations>[0];
  const navigations = new Navigations(news);
  const unresponsive = new Signal<void>();
  let told = 0;
  unresponsive.listen(() => told++);
  const session = { send: () => new Promise(() => {}) };
  const page = { navigations, unresponsive, dialogs: {}, target: { ready: Promise.resolve({ session }) } };
  const watchdog = new Watchdog(page as unknown as ChromiumPage);
  navigations.started("next", "https://a.test/", { parent: null } as ChromiumFrame);
  if (status !== null) navigations.answered("next", status);
  await vi.advanceTimersByTimeAsync(25_000);
  expect(told).toBe(expected);
  watchdog.stop();
});
