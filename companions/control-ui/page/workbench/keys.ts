import { focusField } from "./focus-field.ts";
import type { Workbench } from "./workbench.ts";

const isMac = /^Mac/.test(navigator.platform);
/** The key that goes with the letter of a command, as people write it. */
export const PRIMARY = isMac ? "⌘" : "Ctrl+";

/**
 * The keys of a browser, as long as this page has the keyboard. A page in a tab gets its own keys, and the desktop looks
 * after those few that are meant for the tab. Answers whether there is such a key.
 */
export function press(workbench: Workbench, event: KeyboardEvent): boolean {
  const { altKey, ctrlKey, key, metaKey, shiftKey } = event;
  const held = `${ctrlKey ? "Ctrl+" : ""}${metaKey ? "⌘" : ""}${altKey ? "Alt+" : ""}${shiftKey ? "Shift+" : ""}`;
  const run = commands(workbench)[held + (key.length === 1 ? key.toLowerCase() : key)];
  run?.();
  return run !== undefined;
}

function commands(workbench: Workbench): Readonly<Record<string, () => unknown>> {
  const { notes, shown, tabs } = workbench;
  const address = () => focusField("address");
  const back = () => workbench.act(shown, "back");
  const forward = () => workbench.act(shown, "forward");
  const next = () => workbench.step(1);
  const previous = () => workbench.step(-1);
  const numbered = tabs
    .slice(0, 8)
    .map((tab, index) => [`${PRIMARY}${index + 1}`, () => workbench.show(tab)]);
  return {
    ...Object.fromEntries(numbered),
    [`${PRIMARY}9`]: () => workbench.show(tabs.at(-1) ?? shown),
    [`${PRIMARY}t`]: () => newTab(workbench),
    [`${PRIMARY}Shift+t`]: () => workbench.reopenClosed(),
    [`${PRIMARY}w`]: () => workbench.close(shown),
    [`${PRIMARY}l`]: address,
    "Alt+d": address,
    F6: address,
    [`${PRIMARY}f`]: () => workbench.beginSearch(shown),
    [`${PRIMARY}g`]: () => workbench.findNext(shown, true),
    [`${PRIMARY}Shift+g`]: () => workbench.findNext(shown, false),
    F3: () => workbench.findNext(shown, true),
    "Shift+F3": () => workbench.findNext(shown, false),
    F5: () => workbench.reload(shown),
    ...(isMac ? { "⌘[": back, "⌘]": forward } : { "Alt+ArrowLeft": back, "Alt+ArrowRight": forward }),
    "Ctrl+Tab": next,
    "Ctrl+Shift+Tab": previous,
    "Ctrl+PageDown": next,
    "Ctrl+PageUp": previous,
    ...(notes.pickingIn === shown.id && { Escape: () => notes.pick(shown, false) }),
  };
}

export function newTab(workbench: Workbench): void {
  workbench.openTab();
  focusField("address");
}
