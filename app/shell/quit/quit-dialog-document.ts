/*
 * Builds the quit dialog as a single HTML text and checks the two kinds of data that cross its
 * border: the colours that go in and the answer that comes out. Colours pass the palette check as
 * a whole set or are replaced by an empty one, and the builder lays them over the built-in style.
 * Labels are escaped, while style and script are embedded as they are and also given to the
 * document's policy. In the page, the script sends one object with the response and the state of
 * the box, which is the form that the answer parser accepts.
 */
import { singleDocumentPolicy } from "../../core/document-policy.ts";
import { recordOf } from "../../core/record.ts";

/**
 * The palette check demands each of these names, so adding one here makes every palette without it
 * count as empty. The built-in style needs a value for a new name too, in its light and its dark
 * block.
 */
export const QUIT_DIALOG_COLOR_TOKENS = [
  "--bg-surface",
  "--bg-hover",
  "--text",
  "--text-muted",
  "--border",
  "--accent",
  "--accent-hover",
  "--accent-foreground",
] as const;

/** Every colour of the dialog, or none: then it takes its own, light or dark as the system. */
export type DesktopQuitDialogPalette = Readonly<
  Partial<Record<(typeof QUIT_DIALOG_COLOR_TOKENS)[number], string>>
>;

/**
 * The type, the button values and the parser all rest on this list; an answer outside it is turned
 * into null.
 */
const QUIT_DIALOG_RESPONSES = ["confirm", "cancel", "background"] as const;
export type DesktopQuitDialogResponse = (typeof QUIT_DIALOG_RESPONSES)[number];

export interface DesktopQuitDialogCopy {
  readonly lang?: string;
  readonly title: string;
  readonly message: string;
  /**
   * An empty text leaves out the paragraph and its mention in the description for screen readers.
   */
  readonly detail: string;
  /** Answers "cancel". */
  readonly keepRunning: string;
  readonly confirm: string;
  /**
   * Its presence alone, even as an empty text, switches from two buttons to three and moves both
   * the emphasis and the first focus to the background button.
   */
  readonly background?: string;
  /** The label of a box that remembers the choice. */
  readonly remember?: string;
}

/** Accepts a whole set of plain colours; one that is missing or malformed gives the empty palette. */
export function normalizeDesktopQuitDialogPalette(value: unknown): DesktopQuitDialogPalette {
  // Keys beyond the known tokens are dropped from the result. A value such as #A0b1c2 passes in
  // either case of letters, while red, or a short form of three digits, empties the whole palette.
  // The builder writes these values into the style without escaping, so the pattern must stay this
  // narrow.
  const colours = recordOf(value);
  const isColour = (colour: unknown) => typeof colour === "string" && /^#[0-9a-f]{6}$/i.test(colour);
  return colours && QUIT_DIALOG_COLOR_TOKENS.every((token) => isColour(colours[token]))
    ? Object.fromEntries(QUIT_DIALOG_COLOR_TOKENS.map((token) => [token, colours[token]]))
    : {};
}

/**
 * Takes a bare word or an object with exactly two keys, one of them a boolean remember. An object
 * that misses this form is itself compared with the known words and matches none: response confirm
 * with remember 1 gives null. The remember value is checked but not returned.
 */
export function parseDesktopQuitDialogResponse(value: unknown): DesktopQuitDialogResponse | null {
  const answer = recordOf(value);
  const isAnswer = answer && Object.keys(answer).length === 2 && typeof answer.remember === "boolean";
  const response = isAnswer ? answer.response : value;
  return QUIT_DIALOG_RESPONSES.find((known) => known === response) ?? null;
}

/**
 * Replaces all five characters in one pass, so the ampersand of a new reference is not escaped
 * again. Both kinds of quotes are covered because the result also goes into attributes.
 */
function escapeQuitDialogHtml(text: string): string {
  const references: Readonly<Record<string, string>> = {
    "&": "&amp;",
    "<": "&lt;",
    ">": "&gt;",
    '"': "&quot;",
    "'": "&#39;",
  };
  return text.replace(/[&<>"']/g, (character) => references[character] ?? character);
}

/**
 * Heading, box and buttons keep their height while the section between them scrolls, so a long
 * text cannot push the buttons out of the window. The heading is also the handle for dragging, and
 * the transparent body lets the round corners of the main element show.
 */
const STYLE = `
:root {
  color-scheme: light dark;
  --bg-surface: #ffffff;
  --bg-hover: #f0efe9;
  --text: #1f2624;
  --text-muted: #5d6864;
  --border: #dedcd2;
  --accent: #19695a;
  --accent-hover: #145648;
  --accent-foreground: #ffffff;
}
@media (prefers-color-scheme: dark) {
  :root {
    --bg-surface: #1d2220;
    --bg-hover: #2b322f;
    --text: #e8ebe7;
    --text-muted: #9aa6a1;
    --border: #3a433f;
    --accent: #69c3ad;
    --accent-hover: #7fd0bc;
    --accent-foreground: #0f1a17;
  }
}
* { box-sizing: border-box; }
html, body { height: 100%; margin: 0; overflow: hidden; background: transparent; }
body {
  font: 14px/1.5 system-ui, sans-serif;
  color: var(--text);
  cursor: default;
  user-select: none;
}
main {
  display: flex;
  flex-direction: column;
  height: 100%;
  padding: 0 24px 20px;
  border: 1px solid var(--border);
  border-radius: 12px;
  background: var(--bg-surface);
}
h1 {
  flex: none;
  margin: 0 -24px;
  padding: 22px 24px 10px;
  font-size: 17px;
  line-height: 1.3;
  font-weight: 600;
  -webkit-app-region: drag;
}
section { flex: 1; min-height: 0; overflow: auto; overflow-wrap: anywhere; }
p { margin: 0 0 8px; white-space: pre-line; text-wrap: pretty; }
#detail { color: var(--text-muted); font-size: 13px; }
label { flex: none; display: flex; align-items: center; gap: 8px; width: fit-content; margin-top: 8px; }
input { width: 16px; height: 16px; margin: 0; accent-color: var(--accent); }
footer { flex: none; display: flex; justify-content: flex-end; gap: 10px; margin-top: 16px; }
button {
  min-width: 88px;
  padding: 6px 16px;
  border: 1px solid var(--border);
  border-radius: 7px;
  background: var(--bg-surface);
  color: inherit;
  font: inherit;
  line-height: 20px;
}
button:hover { background: var(--bg-hover); }
button.main { border-color: transparent; background: var(--accent); color: var(--accent-foreground); }
button.main:hover { background: var(--accent-hover); }
button.start { margin-inline-end: auto; }
button:disabled { opacity: 0.6; }
/* Half the text's colour, which always stands out, so it can be seen with every accent. */
:focus-visible { outline: 2px solid color-mix(in oklab, var(--accent), var(--text)); outline-offset: 2px; }
@media (forced-colors: active) { button.main { border-color: ButtonBorder; } }
`;

/** Answers once, and keeps the keyboard among its controls. Enter never quits by itself: the focus starts elsewhere. */
const SCRIPT = `
const buttons = [...document.querySelectorAll("button")];
const box = document.querySelector("input");
const controls = box ? [box, ...buttons] : buttons;
let isAnswered = false;
function answer(response) {
  if (isAnswered) return;
  isAnswered = true;
  const remember = box?.checked === true;
  for (const control of controls) control.disabled = true;
  pellowmarshDesktop.quitDialogRespond({ response, remember });
}
for (const button of buttons) button.addEventListener("click", () => answer(button.value));
addEventListener("keydown", (event) => {
  if (event.key === "Escape") answer("cancel");
  if (event.key !== "Tab") return;
  event.preventDefault();
  const count = controls.length;
  const at = controls.indexOf(document.activeElement);
  const next = event.shiftKey ? (at < 0 ? count : at) - 1 : at + 1;
  controls[(next + count) % count].focus();
});
document.querySelector("[data-first]").focus();
`;

/** The whole dialog in one document that loads nothing and runs nothing but its own style and script. */
export function buildDesktopQuitDialogHtml(
  copy: DesktopQuitDialogCopy,
  palette: DesktopQuitDialogPalette,
): string {
  const text = escapeQuitDialogHtml;
  const colours = Object.entries(palette).map(([token, colour]) => `${token}: ${colour};`);
  // The palette comes after the built-in rules with the same selector, so it wins over the light
  // and the dark values alike; a media query adds no weight.
  const style = colours.length > 0 ? `${STYLE}:root { ${colours.join(" ")} }\n` : STYLE;
  // The label is escaped, but the attributes are inserted as written, so they must remain literals
  // from this function. The value is what the script sends as the response.
  const button = (value: DesktopQuitDialogResponse, label: string, attributes: string) =>
    `<button type="button" value="${value}"${attributes}>${text(label)}</button>`;
  // Exactly one button in each set carries data-first, and it is never the confirming one. The
  // script focuses that button without checking that it exists.
  const buttons =
    copy.background === undefined
      ? [button("cancel", copy.keepRunning, " data-first"), button("confirm", copy.confirm, ' class="main"')]
      : [
          button("cancel", copy.keepRunning, ' class="start"'),
          button("background", copy.background, ' class="main" data-first'),
          button("confirm", copy.confirm, ""),
        ];
  // The policy is computed from the same style and script strings that are embedded below, so a
  // change to either must reach both places. Those two go in unescaped because the HTML parser
  // resolves no character references inside such elements, whereas it does in the policy's
  // attribute.
  return `<!doctype html>
<html lang="${text(copy.lang ?? "en")}">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${text(singleDocumentPolicy(style, SCRIPT))}">
<title>${text(copy.title)}</title>
<style>${style}</style>
</head>
<body>
<main role="dialog" aria-modal="true" aria-labelledby="title" aria-describedby="${copy.detail ? "message detail" : "message"}">
<h1 id="title">${text(copy.title)}</h1>
<section>
<p id="message">${text(copy.message)}</p>
${copy.detail ? `<p id="detail">${text(copy.detail)}</p>` : ""}
</section>
${copy.remember === undefined ? "" : `<label><input type="checkbox">${text(copy.remember)}</label>`}
<footer>${buttons.join("")}</footer>
</main>
<script>${SCRIPT}</script>
</body>
</html>`;
}
