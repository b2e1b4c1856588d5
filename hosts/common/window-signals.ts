import { Signal } from "../../app/core/signal.ts";
import type { Refusable } from "../../app/platform/events.ts";
import type { WindowChange } from "../../app/platform/windows.ts";

/** Everything that a window can tell, for every host's window to build on. */
export class WindowSignals {
  readonly readyToShow = new Signal<void>();
  readonly closing = new Signal<Refusable>();
  readonly closed = new Signal<void>();
  readonly changed = new Signal<WindowChange>();
  readonly systemEndAsked = new Signal<void>();
  readonly systemEnding = new Signal<void>();
}
