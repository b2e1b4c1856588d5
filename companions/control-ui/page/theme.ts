/*
 * Keeps the chosen theme in local storage, applies it to the page, and passes it to the desktop
 * with the page's own colours. Both a choice and a restored theme go through chooseTheme.
 */
import type { Desktop } from "./desktop.ts";

export const THEMES = { system: "Like the system", light: "Light", dark: "Dark" };

/** The colours that the desktop's own dialogs take over. */
const SHARED_COLOURS = [
  "--bg-surface",
  "--bg-hover",
  "--text",
  "--text-muted",
  "--border",
  "--accent",
  "--accent-hover",
  "--accent-foreground",
];

export const chosenTheme = () => localStorage.getItem("theme") ?? "system";

export async function chooseTheme(desktop: Desktop, source: string): Promise<void> {
  localStorage.setItem("theme", source);
  const { style } = document.documentElement;
  // Must come before palette(), so that the colours are read under the new scheme. An empty string
  // takes the inline setting away.
  style.colorScheme = source === "system" ? "" : source;
  await desktop.call("setNativeTheme", { source, palette: palette() });
}

export function restoreTheme(desktop: Desktop): void {
  if (chosenTheme() !== "system") void chooseTheme(desktop, chosenTheme());
}

/** The shared colours as plain `#rrggbb`. */
function palette(): Readonly<Record<string, string>> {
  const probe = document.body.appendChild(document.createElement("i"));
  const hex = (token: string) => {
    probe.style.color = `var(${token})`;
    // The browser resolves the variable: rgb(255, 128, 0) gives 255, 128 and 0, and so #ff8000.
    const channels = getComputedStyle(probe).color.match(/\d+/g) ?? [];
    return `#${channels.map((channel) => Number(channel).toString(16).padStart(2, "0")).join("")}`;
  };
  const colours = Object.fromEntries(SHARED_COLOURS.map((token) => [token, hex(token)]));
  probe.remove();
  return colours;
}
