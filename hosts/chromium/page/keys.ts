import { RESENT_KEY_AGE, type WireKey } from "../wire.ts";
import { isEditable } from "./editable.ts";
import type { HostLine } from "./host-line.ts";

const READING_KEYS = ["a", "c", "Insert", "Home", "End", "PageUp", "PageDown", "ArrowUp", "ArrowDown"];
const EDITING_KEYS = [
  ...READING_KEYS,
  ...["v", "V", "x", "y", "z", "Z", "b", "i", "u", "ArrowLeft", "ArrowRight", "Backspace", "Delete", "Enter"],
];

/**
 * Holds back every key that could be a command of the application (with Control, Alt or Command, and the function keys)
 * until the main process has decided. A key that nobody refuses comes a second time, and then reaches the page. Plain
 * typing passes at once: a copy could fall behind what an input method writes.
 */
export function holdKeys(line: HostLine, belongsToView: (target: EventTarget | null) => boolean): void {
  addEventListener(
    "keydown",
    (event) => {
      if (!event.isTrusted || !isCommand(event) || belongsToView(event.target)) return;
      if (isResent(event)) return keepFromBrowser(event);
      event.preventDefault();
      event.stopImmediatePropagation();
      line.tell({ kind: "key", press: describeKey(event) });
    },
    { capture: true },
  );
}

function isCommand(event: KeyboardEvent): boolean {
  if (["Control", "Alt", "Meta", "Shift", "AltGraph"].includes(event.key)) return false;
  const { control, alt, meta } = describeKey(event);
  return control || alt || meta || /^F\d+$/.test(event.key);
}

/** If the page leaves such a key, the browser would reload the page, open a tab or zoom. Only the application may do that. */
function keepFromBrowser(event: KeyboardEvent): void {
  const own = isEditable(event.target) ? EDITING_KEYS : READING_KEYS;
  const isForMenu = event.key === "F10" && event.shiftKey;
  if (isForMenu || (!event.altKey && own.includes(event.key))) return;
  // Added only now, it comes after every listener that the page has on its window.
  addEventListener("keydown", (last) => last.preventDefault(), { once: true });
}

/** On a Mac, Option makes characters: "@" on a German keyboard. */
function isOptionTyping({ altKey, ctrlKey, key, metaKey }: KeyboardEvent): boolean {
  const makesText = [...key].length === 1 || key === "Dead";
  return navigator.platform.startsWith("Mac") && altKey && !ctrlKey && !metaKey && makesText;
}

/** With AltGr, some systems report Control and Alt for what is plain typing. */
export function describeKey(event: KeyboardEvent): WireKey {
  const isTyping = event.getModifierState("AltGraph") || isOptionTyping(event);
  return {
    key: event.key,
    code: event.code,
    control: event.ctrlKey && !isTyping,
    alt: event.altKey && !isTyping,
    meta: event.metaKey,
    shift: event.shiftKey,
    keyCode: event.keyCode,
    location: event.location,
    repeat: event.repeat,
  };
}

/** The host marks the keys that it sends on by an old date. Pages would stumble over any other mark in an event. */
function isResent(event: KeyboardEvent): boolean {
  return event.timeStamp === 0 || performance.now() - event.timeStamp > RESENT_KEY_AGE / 2;
}
