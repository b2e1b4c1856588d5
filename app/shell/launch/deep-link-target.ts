export const DESKTOP_DEEP_LINK_SCHEME = "pellowmarsh";

export interface DesktopDeepLinkTarget {
  readonly action: "open";
  readonly sessionKey?: string;
}

const MAX_LINK_LENGTH = 2048;
const MAX_SESSION_KEY_LENGTH = 512;
// biome-ignore-start lint/suspicious/noControlCharactersInRegex: control characters are what must not pass.
const FORBIDDEN_IN_LINK = /[\u0000-\u0020\u007f?#]/;
const FORBIDDEN_IN_KEY = /[\u0000-\u001f\u007f/\\]/;
// biome-ignore-end lint/suspicious/noControlCharactersInRegex: see above.
const DOT_SEGMENT = /(?:^|\/)(?:\.|%2e){1,2}(?:\/|$)/i;

/** Reads a link that any program may send: it can open the application, at most on one chat session, and nothing else. */
export function parseDesktopDeepLinkTarget(link: unknown): DesktopDeepLinkTarget | null {
  if (typeof link !== "string" || link === "" || link.length > MAX_LINK_LENGTH) return null;
  // Dot segments are refused before the parser can fold them: a folded ".." would turn a session link into a plain one.
  if (FORBIDDEN_IN_LINK.test(link) || DOT_SEGMENT.test(link) || !URL.canParse(link)) return null;
  const url = new URL(link);
  const isOpen =
    url.protocol === `${DESKTOP_DEEP_LINK_SCHEME}:` &&
    url.hostname.toLowerCase() === "open" &&
    url.username === "" &&
    url.password === "" &&
    url.port === "";
  if (!isOpen) return null;
  if (url.pathname === "" || url.pathname === "/") return { action: "open" };
  const [root, kind, encodedKey, ...more] = url.pathname.split("/");
  if (root !== "" || kind !== "session" || !encodedKey || more.length > 0) return null;
  const sessionKey = decodeSessionKey(encodedKey);
  return sessionKey === null ? null : { action: "open", sessionKey };
}

function decodeSessionKey(encoded: string): string | null {
  let key: string;
  try {
    key = decodeURIComponent(encoded);
  } catch {
    return null;
  }
  const isSafe = key !== "." && key !== ".." && !FORBIDDEN_IN_KEY.test(key);
  return isSafe && key.length <= MAX_SESSION_KEY_LENGTH ? key : null;
}

/** The links among the arguments of a launch. */
export function desktopDeepLinkArguments(commandLine: readonly unknown[]): string[] {
  return commandLine.filter(
    (argument): argument is string =>
      typeof argument === "string" &&
      argument.trim().toLowerCase().startsWith(`${DESKTOP_DEEP_LINK_SCHEME}:`),
  );
}
