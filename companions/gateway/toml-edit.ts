/** Sets single values in a TOML text and leaves every other byte as it stands. */
import { isDeepStrictEqual } from "node:util";
import { parse } from "smol-toml";

export type TomlScalar = string | number | boolean;

interface Statement {
  /** A table header or a key path. */
  readonly kind: "table" | "list-table" | "pair";
  readonly path: readonly string[];
  readonly start: number;
  /** Behind the value, or behind the header's last bracket; a comment may follow. */
  readonly end: number;
  readonly valueStart: number;
}

/** The value that a table of the parsed document gets; `undefined` takes it away. */
export interface TomlChange {
  /** Empty for the top level. */
  readonly table: string;
  readonly key: string;
  readonly value: TomlScalar | undefined;
}

/** The position behind the string that opens at `from`. */
function skipString(text: string, from: number): number {
  const quote = text.charAt(from);
  const isLong = text.startsWith(quote.repeat(3), from);
  const close = isLong ? quote.repeat(3) : quote;
  let at = from + close.length;
  while (at < text.length && !text.startsWith(close, at)) at += quote === '"' && text[at] === "\\" ? 2 : 1;
  at += close.length;
  // A long string may end in one or two quotes of its own.
  while (isLong && text[at] === quote) at++;
  return at;
}

/** The position behind the value that begins at `from`. It goes on over the next lines while a bracket is open. */
function skipValue(text: string, from: number): number {
  let end = from;
  let depth = 0;
  for (let at = from; at < text.length; ) {
    const character = text.charAt(at);
    if (character === '"' || character === "'") {
      at = skipString(text, at);
      end = at;
      continue;
    }
    if (character === "#") {
      const line = text.indexOf("\n", at);
      at = line < 0 ? text.length : line;
      continue;
    }
    if (character === "\n" && depth === 0) break;
    if (character === "[" || character === "{") depth++;
    if (character === "]" || character === "}") depth--;
    at++;
    if (character.trim()) end = at;
  }
  return end;
}

/** The words of a key such as `a."b c".d`, and where it ends. */
function readKey(text: string, from: number, stop: string): { path: string[]; end: number } {
  let at = from;
  while (at < text.length && text[at] !== stop && text[at] !== "\n") {
    at = text[at] === '"' || text[at] === "'" ? skipString(text, at) : at + 1;
  }
  const source = text.slice(from, at);
  const path: string[] = [];
  // The parser knows how keys are quoted: a document of one key shows its words.
  let level: unknown = parse(`${source} = 0`);
  while (typeof level === "object" && level !== null) {
    const [entry] = Object.entries(level);
    if (!entry) break;
    path.push(entry[0]);
    level = entry[1];
  }
  return { path, end: at };
}

function statements(text: string): Statement[] {
  const found: Statement[] = [];
  for (let at = 0; at < text.length; ) {
    const character = text.charAt(at);
    if (!character.trim() || character === "\ufeff") {
      at++;
    } else if (character === "#") {
      const line = text.indexOf("\n", at);
      at = line < 0 ? text.length : line;
    } else if (character === "[") {
      const isList = text[at + 1] === "[";
      const key = readKey(text, at + (isList ? 2 : 1), "]");
      const end = key.end + (isList ? 2 : 1);
      found.push({ kind: isList ? "list-table" : "table", path: key.path, start: at, end, valueStart: end });
      at = end;
    } else {
      const key = readKey(text, at, "=");
      let valueStart = key.end + 1;
      while (text[valueStart] === " " || text[valueStart] === "\t") valueStart++;
      const end = skipValue(text, valueStart);
      found.push({ kind: "pair", path: key.path, start: at, end, valueStart });
      at = Math.max(end, at + 1);
    }
  }
  return found;
}

function lineEnd(text: string, from: number): number {
  const line = text.indexOf("\n", from);
  return line < 0 ? text.length : line + 1;
}

/** The header of a table, and the pairs below it. The top level has no header. */
function findTable(text: string, table: string) {
  const all = statements(text);
  const at = table ? all.findIndex(({ kind, path }) => kind === "table" && path.join(".") === table) : -1;
  if (table && at < 0) return null;
  const next = all.findIndex(({ kind }, index) => index > at && kind !== "pair");
  return { header: all[at], pairs: all.slice(at + 1, next < 0 ? undefined : next) };
}

/** Adds a line after a statement; without one, at the beginning. */
function insertLine(text: string, line: string, eol: string, after: Statement | undefined): string {
  const at = after ? lineEnd(text, after.end) : 0;
  const gap = at > 0 && text[at - 1] !== "\n" ? eol : "";
  return text.slice(0, at) + gap + line + text.slice(at);
}

function appendTable(text: string, table: string, line: string, eol: string): string {
  const gap = text && !text.endsWith("\n") ? eol : "";
  return `${text}${gap}${text ? eol : ""}[${table}]${eol}${line}`;
}

function applyChange(text: string, { table, key, value }: TomlChange): string {
  const found = findTable(text, table);
  const pair = found?.pairs.find(({ path }) => path.length === 1 && path[0] === key);
  if (value === undefined) {
    return pair ? text.slice(0, pair.start) + text.slice(lineEnd(text, pair.end)) : text;
  }
  const written = typeof value === "string" ? JSON.stringify(value) : String(value);
  if (pair) return text.slice(0, pair.valueStart) + written + text.slice(pair.end);
  const eol = text.includes("\r\n") ? "\r\n" : "\n";
  const line = `${key} = ${written}${eol}`;
  if (!found) return appendTable(text, table, line, eol);
  return insertLine(text, line, eol, found.pairs.at(-1) ?? found.header);
}

/** The document as it should read afterwards. */
function expected(document: object, { table, key, value }: TomlChange): object {
  // The parser's tables have no prototype.
  const level: Record<string, unknown> = Object.assign(Object.create(null), document);
  if (!table) {
    if (value === undefined) delete level[key];
    else level[key] = value;
    return level;
  }
  const inner = level[table];
  if (value === undefined && inner === undefined) return level;
  level[table] = expected(typeof inner === "object" && inner !== null ? inner : {}, {
    table: "",
    key,
    value,
  });
  return level;
}

/** Whether the edited text parses, and says the same as the old one, except for the change. */
function isAsMeant(before: string, after: string, change: TomlChange): boolean {
  try {
    return isDeepStrictEqual(parse(after), expected(parse(before), change));
  } catch {
    return false;
  }
}

/**
 * Applies changes to a valid text. Fails, and changes nothing, when the file writes a value in a form that can't be
 * edited in place.
 */
export function editToml(text: string, changes: readonly TomlChange[]): string {
  return changes.reduce((current, change) => {
    const edited = applyChange(current, change);
    if (!isAsMeant(current, edited, change)) throw new Error("This value can't be changed in place.");
    return edited;
  }, text);
}
