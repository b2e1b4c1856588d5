import type { Desk } from "./desk.ts";
import { SmallWindow, type SmallWindowsDeps } from "./small-window.ts";

/** Opens the desk for a developer. When its window is closed, every open question is cancelled. */
export function openDesk(deps: SmallWindowsDeps, desk: Desk): void {
  const show = () => window.tell({ kind: "desk", entries: desk.entries });
  const stop = desk.changed.listen(show);
  const window = new SmallWindow(deps, {
    card: { look: "desk" },
    size: { width: 420, height: 560 },
    over: null,
    heard: (message) => {
      if (message.kind === "desk") desk.press(message.item, message.button, message.field);
      else show();
    },
    closed: () => {
      stop();
      desk.cancelAll();
    },
  });
}
