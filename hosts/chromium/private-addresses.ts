/**
 * The browser knows no schemes of ours. To it, `pellowmarsh-app://desktop/x` is
 * `https://desktop.pellowmarsh-app.invalid/x`, an address that no network can answer. The application never sees that
 * second form.
 */

const INSIDE = /https:\/\/([a-z0-9.-]+?)\.(pellowmarsh-[a-z]+)\.invalid(?::443)?(?![a-z0-9.:-])/gi;
const OUTSIDE = /\b(pellowmarsh-[a-z]+):\/\/([a-z0-9.-]+)/gi;

/** Translates every address in a text, which may also be a header with several of them. */
export function toBrowserForm(text: string): string {
  return text.replace(OUTSIDE, (_whole, scheme, host) => `https://${host}.${scheme}.invalid`);
}

/** The other way round. */
export function toShellForm(text: string): string {
  return text.replace(INSIDE, (_whole, host, scheme) => `${scheme}://${host}`);
}

/** An address of a page or a request: only its beginning counts, never what stands in its query. */
export function addressToBrowser(url: string): string {
  const origin = /^pellowmarsh-[a-z]+:\/\/[^/?#]*/i.exec(url)?.[0];
  return origin === undefined ? url : toBrowserForm(origin) + url.slice(origin.length);
}

export function addressToShell(url: string): string {
  const origin = /^(?:blob:)?https:\/\/[^/?#]*\.invalid(?::443)?(?=[/?#]|$)/i.exec(url)?.[0];
  return origin === undefined ? url : toShellForm(origin) + url.slice(origin.length);
}

/** The scheme of ours that a host name under `.invalid` stands for. */
export function schemeOfHost(host: string): string | null {
  return /\.(pellowmarsh-[a-z]+)\.invalid(?::443)?$/i.exec(host)?.[1]?.toLowerCase() ?? null;
}
