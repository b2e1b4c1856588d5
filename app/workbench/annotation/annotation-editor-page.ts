/**
 * The page in which the user writes a note. It runs no script and loads nothing: `page/annotation-editor.ts` moves it, from a
 * world of its own.
 */
import { NATIVE_WORKBENCH_ANNOTATION_BODY_MAX_BYTES } from "./native-workbench-annotation-contract.ts";

/** Both themes stand side by side, so that none is forgotten. */
const STYLE = `
:root {
  color-scheme: light dark;
  --surface: light-dark(#ffffff, #1d2220);
  --hover: light-dark(#eceae2, #2f3733);
  --line: light-dark(#d3d0c4, #46504b);
  --text: light-dark(#1f2624, #e8ebe7);
  --muted: light-dark(#5a6561, #a0aca7);
  --accent: light-dark(#19695a, #69c3ad);
  --accent-hover: light-dark(#125346, #85d3c0);
  --accent-text: light-dark(#ffffff, #0f1a17);
  --tint: light-dark(#e5efe9, #26352f);
  --bad: light-dark(#b3261e, #ff9d92);
  font: 14px/20px system-ui, "Segoe UI", "Noto Sans", sans-serif;
  color: var(--text);
  background: var(--surface);
}
:root[data-theme="light"] { color-scheme: light; }
:root[data-theme="dark"] { color-scheme: dark; }
* { box-sizing: border-box; }
html, body { height: 100%; margin: 0; overflow: hidden; }
[hidden] { display: none !important; }
form {
  display: flex;
  flex-direction: column;
  gap: 6px;
  height: 100%;
  padding: 9px 11px 9px 15px;
  border: 1px solid var(--line);
  border-radius: 14px;
  background: linear-gradient(var(--accent), var(--accent)) left / 4px 100% no-repeat var(--surface);
  overflow: auto;
  scrollbar-width: none;
}
header { flex: none; height: 22px; }
h1 { display: flex; align-items: center; gap: 8px; margin: 0; font-size: 12px; font-weight: 400; line-height: 22px; }
#annotation-target {
  flex: none;
  max-width: 148px;
  padding: 0 7px;
  border-radius: 6px;
  background: var(--tint);
  font-family: ui-monospace, "Cascadia Mono", "DejaVu Sans Mono", monospace;
  font-size: 11px;
}
#annotation-context { min-width: 0; color: var(--muted); }
#annotation-target, #annotation-context { overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
textarea {
  flex: 1 1 auto;
  min-height: 0;
  margin: 0;
  padding: 4px 6px;
  border: 1px solid var(--line);
  border-radius: 7px;
  outline: none;
  resize: none;
  background: none;
  color: inherit;
  font: inherit;
  scrollbar-width: thin;
  caret-color: var(--accent);
}
textarea:focus { border-color: var(--accent); }
textarea:read-only { color: var(--muted); }
::placeholder { color: var(--muted); opacity: 1; unicode-bidi: plaintext; }
footer { display: flex; flex: none; align-items: center; gap: 6px; height: 32px; }
#annotation-newline-hint {
  display: -webkit-box;
  flex: 1;
  min-width: 0;
  overflow: hidden;
  color: var(--muted);
  font-size: 11px;
  line-height: 14px;
  -webkit-box-orient: vertical;
  -webkit-line-clamp: 2;
}
button {
  flex: none;
  max-width: 60%;
  height: 28px;
  padding: 0 10px;
  overflow: hidden;
  border: 0;
  border-radius: 8px;
  background: none;
  color: inherit;
  font: inherit;
  font-size: 13px;
  text-overflow: ellipsis;
  white-space: nowrap;
  transition: background-color 0.12s, opacity 0.12s;
}
button:hover { background: var(--hover); }
button[type="submit"] { background: var(--accent); color: var(--accent-text); font-weight: 600; }
button[type="submit"]:hover { background: var(--accent-hover); }
button:disabled { background: none; color: var(--muted); }
button[type="submit"]:disabled { background: var(--accent); color: var(--accent-text); opacity: 0.4; }
button:focus-visible { outline: 2px solid var(--accent); outline-offset: 1px; }
#annotation-error {
  flex: none;
  max-height: 64px;
  margin: 0;
  overflow: auto;
  color: var(--bad);
  font-size: 13px;
  line-height: 18px;
  overflow-wrap: anywhere;
  scrollbar-width: thin;
}

/* The editor that grows is nothing but a line to write in until there is something to do with it. */
[data-editor="2"] form { height: auto; min-height: 48px; max-height: 100%; padding: 13px 9px 13px 18px; }
[data-editor="2"] header { display: none; }
[data-editor="2"] textarea { flex: none; height: 20px; padding: 0; border: 0; scrollbar-gutter: stable; }
[data-editor="2"] footer { display: none; height: auto; min-height: 28px; }
[data-editor="2"] form[data-expanded] { gap: 8px; padding-bottom: 9px; }
[data-editor="2"] [data-expanded] footer { display: flex; }
[data-editor="2"] button[type="submit"] { width: 28px; padding: 0; font-size: 17px; line-height: 26px; }
[data-editor="2"] [aria-busy="true"] button[type="submit"] { animation: wait 1.1s ease-in-out 0.3s infinite alternate; }
@keyframes wait { to { opacity: 0.8; } }

@media (prefers-reduced-motion: reduce) { *, [data-editor="2"] [aria-busy="true"] button[type="submit"] { animation: none; transition: none; } }
@media (forced-colors: active) { button { border: 1px solid ButtonBorder; } }
`;

const NOTHING = ["default", "connect", "font", "frame", "img", "media", "object", "script"]
  .map((kind) => `${kind}-src 'none'`)
  .join("; ");
const POLICY = `${NOTHING}; base-uri 'none'; form-action 'none'; style-src 'unsafe-inline'`;

export const NATIVE_WORKBENCH_ANNOTATION_OVERLAY_HTML = `<!doctype html>
<html>
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${POLICY}">
<meta name="color-scheme" content="light dark">
<title>Artifact annotation</title>
<style>${STYLE}</style>
</head>
<body>
<form id="annotation-form" dir="auto" role="dialog" aria-modal="false" aria-labelledby="annotation-title" novalidate>
<header><h1 id="annotation-title"><span id="annotation-target">Selected area</span><span id="annotation-context">Current selection</span></h1></header>
<textarea id="annotation-body" dir="auto" required rows="1" maxlength="${NATIVE_WORKBENCH_ANNOTATION_BODY_MAX_BYTES}" aria-label="Page annotation" aria-describedby="annotation-error" placeholder="Describe what you want to change…"></textarea>
<footer>
<span id="annotation-newline-hint" dir="auto"></span>
<button type="button" id="annotation-cancel">Cancel</button>
<button type="submit" id="annotation-submit">Add annotation</button>
</footer>
<p id="annotation-error" dir="auto" role="alert" hidden></p>
</form>
</body>
</html>`;
