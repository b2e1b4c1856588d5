import type { FromSmallWindow, ToSmallWindow } from "../../small-wire.ts";
import type { HostLine } from "../host-line.ts";
import { make } from "../look.ts";

export type SmallLine = HostLine<FromSmallWindow, ToSmallWindow>;

/** What all small windows look like. */
export const FRAME = `
html { height: 100%; background: var(--panel); }
body { margin: 0; min-height: 100%; cursor: default; user-select: none; }
h1 { margin: 0; font-size: 15px; line-height: 1.4; font-weight: 620; }
h1, p { overflow-wrap: anywhere; white-space: pre-line; text-wrap: pretty; user-select: text; }
p { margin: 6px 0 0; }
:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
input {
  width: 100%; padding: 7px 10px; font: inherit; color: inherit;
  border: 1px solid var(--line); border-radius: 8px; background: var(--field);
}
footer { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 10px; }
input:focus-visible { outline-offset: -1px; }
button {
  min-width: 88px; padding: 6px 16px; font: inherit; line-height: 20px; color: inherit;
  border: 1px solid var(--line); border-radius: 8px; background: var(--panel);
}
button:hover { border-color: var(--accent); }
button.main { border-color: transparent; background: var(--accent); color: var(--on-accent); font-weight: 600; }
button.main:hover { filter: brightness(1.08); }
button:disabled { opacity: 0.5; }
@media (forced-colors: active) { button.main { border-color: ButtonBorder; } }
`;

/**
 * A row of buttons. The arrow keys move between them, too. The second press of a double click does nothing, and doesn't take the
 * focus: the first one may have turned this button into another.
 */
export function buttonRow(
  labels: readonly string[],
  main: number,
  pressed: (button: number) => void,
): HTMLElement {
  const buttons = labels.map((textContent, index) =>
    make("button", {
      type: "button",
      textContent,
      className: index === main ? "main" : "",
      onclick: ({ detail }) => detail > 1 || pressed(index),
    }),
  );
  const row = make("footer", {}, ...buttons);
  row.addEventListener("mousedown", (event) => event.detail > 1 && event.preventDefault());
  row.addEventListener("keydown", (event) => {
    const { key, repeat } = event;
    // The key may have been held since before the button was there.
    if ((key === "Enter" || key === " ") && repeat) event.preventDefault();
    const step = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 }[key];
    const at = buttons.indexOf(document.activeElement as HTMLButtonElement);
    if (step) buttons[(at + step + buttons.length) % buttons.length]?.focus();
  });
  return row;
}

export function onEscape(act: () => void): void {
  addEventListener("keydown", (event) => {
    if (event.key === "Escape" && !event.isComposing) act();
  });
}
