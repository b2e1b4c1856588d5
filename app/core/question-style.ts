import type { Theme } from "../platform/theme.ts";

const SURFACE = { light: "#ffffff", dark: "#1d2220" };

/** What the window shows before its page is there. */
export function questionBackground({ isDark }: Theme): string {
  return SURFACE[isDark ? "dark" : "light"];
}

/** How the small windows look in which the application asks something for a web page. */
export const QUESTION_STYLE = `
:root {
  color-scheme: light dark;
  --surface: ${SURFACE.light};
  --well: #f6f5f0;
  --hover: #f0efe9;
  --text: #1f2624;
  --muted: #5d6864;
  --border: #dedcd2;
  --field-border: #84908b;
  --accent: #19695a;
  --accent-hover: #145648;
  --accent-foreground: #ffffff;
}
@media (prefers-color-scheme: dark) {
  :root {
    --surface: ${SURFACE.dark};
    --well: #161a18;
    --hover: #2b322f;
    --text: #e8ebe7;
    --muted: #9aa6a1;
    --border: #3a433f;
    --field-border: #7c8883;
    --accent: #69c3ad;
    --accent-hover: #7fd0bc;
    --accent-foreground: #0f1a17;
  }
}
* { box-sizing: border-box; }
html, body { height: 100%; margin: 0; overflow: hidden; }
body { font: 14px/1.45 system-ui, sans-serif; color: var(--text); background: var(--surface); cursor: default; }
form { display: flex; flex-direction: column; height: 100%; padding: 18px 28px 20px; }
label { display: block; font-size: 13px; font-weight: 500; }
input {
  display: block;
  width: 100%;
  height: 34px;
  margin-top: 4px;
  padding: 0 10px;
  border: 1px solid var(--field-border);
  border-radius: 7px;
  background: var(--surface);
  color: inherit;
  font: inherit;
  font-size: 14px;
  font-weight: 400;
}
footer { flex: none; display: flex; justify-content: flex-end; gap: 10px; padding-top: 14px; }
button {
  min-width: 92px;
  padding: 6px 16px;
  border: 1px solid var(--border);
  border-radius: 7px;
  background: var(--surface);
  color: inherit;
  font: inherit;
  line-height: 20px;
}
button:hover { background: var(--hover); }
button[type="submit"] { border-color: transparent; background: var(--accent); color: var(--accent-foreground); font-weight: 500; }
button[type="submit"]:hover { background: var(--accent-hover); }
:disabled { opacity: 0.6; }
:focus-visible { outline: 2px solid color-mix(in oklab, var(--accent), var(--text)); outline-offset: 1px; }
@media (forced-colors: active) { button[type="submit"] { border-color: ButtonBorder; } }
`;
