/** Names and numbers of this computer and its neighbours, which seldom have a certificate. */
const NEARBY = /^(?:localhost|.+\.localhost|.+\.local|127\..+|10\..+|192\.168\..+|\[.+\])$/;

/** The whole web address for what the user has typed; null when that is none. */
export function addressFrom(typed: string): string | null {
  const text = typed.trim();
  if (text === "" || /\s/.test(text)) return null;
  const isWhole = /^https?:\/\//i.test(text);
  const url = parsed(isWhole ? text : `http://${text}`);
  if (!url || url.username || url.password) return null;
  if (isWhole) return url.href;
  const isNearby = NEARBY.test(url.hostname);
  // A single word is something to look for, and "mailto:" no place on the web.
  if (!isNearby && !url.hostname.includes(".")) return null;
  return isNearby || url.port ? url.href : url.href.replace("http:", "https:");
}

/** Only the host of an address, for a tab without a title. */
export function placeOf(address: string): string {
  return parsed(address)?.host || address;
}

function parsed(text: string): URL | null {
  return URL.canParse(text) ? new URL(text) : null;
}
