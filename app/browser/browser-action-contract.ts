/** The only address that is no web address and may still be opened in a browser tab. */
export const BROWSER_BLANK_URL = "about:blank";

/** The address as a URL parser writes it; null for anything but a web address without credentials, or the blank page. */
export function normalizeBrowserNavigationUrl(value: string): string | null {
  if (value === BROWSER_BLANK_URL) return value;
  if (!URL.canParse(value)) return null;
  const url = new URL(value);
  const isWeb = url.protocol === "http:" || url.protocol === "https:";
  return isWeb && url.username === "" && url.password === "" ? url.href : null;
}
