import type { BoxCard } from "../../small-wire.ts";
import { draw, dress, make } from "../look.ts";
import { buttonRow, FRAME, onEscape, type SmallLine } from "./frame.ts";

const STYLE = `${FRAME}
html { overflow: hidden; }
main { display: grid; grid-template: minmax(0, 1fr) auto / 34px 1fr; gap: 0 16px; padding: 24px; }
svg { width: 34px; height: 34px; color: var(--accent); }
svg.warning { color: var(--wait); }
svg.error { color: var(--bad); }
.text { min-width: 0; align-self: center; max-height: 100%; overflow: auto; }
.detail { color: var(--quiet); }
input { margin-top: 14px; }
footer { grid-column: 1 / -1; margin-top: 22px; }
`;

/** How long the user must have pressed nothing before an answer counts: they may have been typing when the box came. */
const REST_MS = 500;

const SIGNS: Readonly<Record<BoxCard["kind"], string>> = {
  info: "M17 15v9M17 10v.5",
  question: "M12.5 13.2a4.5 4.5 0 1 1 6.3 4.1c-1.2.6-1.8 1.3-1.8 2.7M17 24v.5",
  warning: "M17 9v10M17 24v.5",
  error: "M12 12l10 10M22 12l-10 10",
};

/** A message box: a text, perhaps a field, and buttons. Enter presses the main one, Escape the one that cancels. */
export function showBox(line: SmallLine, card: BoxCard): void {
  const { kind, title, message, detail, field, buttons, defaultButton, cancelButton } = card;
  dress(document, STYLE);
  document.title = title;
  const input = field === undefined ? null : make("input", { value: field, spellcheck: false });
  const answer = (button: number) => line.tell({ kind: "answer", button, field: input?.value ?? "" });
  const heading = make("h1", { id: "message", textContent: message || title });
  const text = make("p", { id: "detail", className: "detail", textContent: detail ?? "" });
  const row = buttonRow(buttons, defaultButton, answer);
  const sign = draw(34, SIGNS[kind], "M17 0a17 17 0 0 1 0 34a17 17 0 0 1 0-34");
  sign.classList.add(kind);
  const main = make(
    "main",
    {},
    sign,
    make("div", { className: "text" }, heading, detail ? text : null, input),
    row,
  );
  main.setAttribute("role", "alertdialog");
  main.setAttribute("aria-labelledby", heading.id);
  if (detail) main.setAttribute("aria-describedby", text.id);
  input?.setAttribute("aria-labelledby", heading.id);
  input?.addEventListener("keydown", ({ key, isComposing, repeat }) => {
    if (key === "Enter" && !isComposing && !repeat) answer(defaultButton);
  });
  document.body.append(main);
  atRest(main, () => {
    onEscape(() => answer(cancelButton));
    (input ?? row.querySelector<HTMLElement>(".main"))?.focus();
    input?.select();
  });
  line.tell({ kind: "height", height: Math.ceil(main.getBoundingClientRect().height) });
  // A text that is longer than the screen scrolls, with the buttons in sight.
  main.style.height = "100vh";
}

/** Keys and clicks that were meant for what lay here before must answer nothing. */
function atRest(main: HTMLElement, begin: () => void): void {
  const settled = new AbortController();
  let timer = 0;
  const wait = () => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      settled.abort();
      main.inert = false;
      begin();
    }, REST_MS);
  };
  main.inert = true;
  for (const name of ["keydown", "mousedown"]) addEventListener(name, wait, { signal: settled.signal });
  wait();
}
