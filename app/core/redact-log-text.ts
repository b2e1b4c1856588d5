/**
 * Takes credentials and the home directory out of a text before it reaches a log. Every pattern is linear in the length
 * of the text: a page that logs in a loop must not freeze the main process.
 */

const MAX_SCAN_CHARS = 8_192;
const REDACTED = "[redacted]";

const KEYWORD =
  "(?:(?:api|access|private|signing)[_-]?key|(?:client)?secret|token|password|passwd|auth(?:orization)?|cookie|webhook|credential)";
/** A whole key name with its leading words ("openai_api_key"). Only used where something before it anchors the start. */
const SENSITIVE_KEY = `(?:[a-z0-9]+[_-])*${KEYWORD}`;
const VALUE = `(?:"[^"]*"|'[^']*'|[^\\s,;]+)`;

const URL_CREDENTIALS = /:\/\/[^/\s:@]+:[^@/\s]+@/g;
const AUTHORIZATION_HEADER = /(authorization[ \t]*:[ \t]*(?:bearer|basic)[ \t]+)[^\s"',;]+/gi;
const BEARER_OR_BASIC = /\b((?:bearer|basic)[ \t]+)[a-z0-9._~+/=-]{8,}/gi;
// A flag without a value must not take the next option for it: that one's secret would stay.
const OPTION = new RegExp(
  `(?<=[-/_])(${KEYWORD})(?:[ \\t]+|=)(?!(?:--?|/)${SENSITIVE_KEY}[ \\t=])${VALUE}`,
  "gi",
);
const JSON_MEMBER = new RegExp(`("${SENSITIVE_KEY}"\\s*:\\s*)"(?:[^"\\\\]|\\\\.)*"`, "gis");
// What the Bearer and Basic rule has replaced is left alone; any other value that begins with these words is a secret.
const ASSIGNMENT = new RegExp(
  `(?<![a-z0-9])(${KEYWORD}[ \\t]*[:=][ \\t]*)(?!(?:bearer|basic)[ \\t]+\\[redacted\\])(?:(?:bearer|basic)[ \\t]+[^\\s,;]+|${VALUE})`,
  "gi",
);
const QUERY_PARAMETER = new RegExp(`([?&]${SENSITIVE_KEY}=)[^&#\\s]+`, "gi");
const KNOWN_CREDENTIALS =
  /\b(?:sk-[a-z0-9_-]{8,}|sk_(?:live|test|proj)_[a-z0-9_]{8,}|gh[pousr]_[a-z0-9_]{12,}|github_pat_[a-z0-9_]{12,}|xox[abprs]-[a-z0-9-]{12,}|akia[a-z0-9]{12,}|aiza[a-z0-9_-]{12,})\b/gi;
const DOTTED_TEXT = /(?<![a-z0-9_-])[a-z0-9_-]+(?:\.[a-z0-9_-]+){2,}/gi;
const OPAQUE_VALUE = /[a-z0-9+/=_-]{32,}/gi;

export function redactRendererLogText(text: string | undefined, homeDirectory?: string): string {
  let result = (text ?? "").slice(0, MAX_SCAN_CHARS);
  if (homeDirectory) result = redactHomePath(result, homeDirectory);
  return result
    .replace(URL_CREDENTIALS, (match, offset: number, whole: string) =>
      hasScheme(whole, offset) ? `://${REDACTED}@` : match,
    )
    .replace(AUTHORIZATION_HEADER, `$1${REDACTED}`)
    .replace(BEARER_OR_BASIC, `$1${REDACTED}`)
    .replace(OPTION, (match, name: string, offset: number, whole: string) =>
      isOptionName(whole, offset) ? `${name} ${REDACTED}` : match,
    )
    .replace(JSON_MEMBER, `$1"${REDACTED}"`)
    .replace(ASSIGNMENT, `$1${REDACTED}`)
    .replace(QUERY_PARAMETER, `$1${REDACTED}`)
    .replace(KNOWN_CREDENTIALS, REDACTED)
    .replace(DOTTED_TEXT, redactWebTokens)
    .replace(OPAQUE_VALUE, REDACTED);
}

/** Replaces the home directory in either slash direction and any letter case. */
export function redactHomePath(text: string, homeDirectory: string): string {
  const home = homeDirectory.replace(/[\\/]+$/, "");
  if (!home) return text;
  const forms = new Set([home, home.replaceAll("\\", "/"), home.replaceAll("/", "\\")]);
  let result = text;
  for (const form of forms) {
    result = result.replace(new RegExp(form.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&"), "gi"), "~");
  }
  return result;
}

/** Whether an address scheme ends right before the offset. */
function hasScheme(text: string, offset: number): boolean {
  for (let index = offset - 1; index >= 0; index--) {
    const character = text[index] ?? "";
    if (/[a-z]/i.test(character)) return true;
    if (!/[0-9+.-]/.test(character)) return false;
  }
  return false;
}

/** Whether the word at the offset ends the name of an option: a dash or slash begins it, words and underscores follow. */
function isOptionName(text: string, offset: number): boolean {
  let index = offset - 1;
  while (text[index] === "_") {
    const end = index;
    while (index > 0 && /[a-z0-9]/i.test(text[index - 1] ?? "")) index--;
    if (index === end) return false;
    index--;
  }
  return text[index] === "-" || text[index] === "/";
}

/** A signed web token is three segments, the first of which encodes the beginning of a JSON object. */
function redactWebTokens(text: string): string {
  const segments = text.split(".");
  const length = (index: number) => segments[index]?.length ?? 0;
  for (let index = 0; index + 2 < segments.length; index++) {
    const first = segments[index] ?? "";
    const start = first.search(/\beyj/i);
    if (start < 0 || first.length - start < 11 || length(index + 1) < 8 || length(index + 2) < 8) continue;
    segments.splice(index, 3, first.slice(0, start) + REDACTED);
  }
  return segments.join(".");
}
