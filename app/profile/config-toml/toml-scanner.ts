/**
 * Finds the headers and assignments of a TOML text line by line, so that a part of a file can be replaced while the rest
 * stays as its owner wrote it. It never fails, but in a faulty file an open list or string can hide the headers after it.
 */
import { parseToml, type TomlTable, tomlString, tomlTableLines, tomlTableOf } from "./toml-text.ts";

/** One line. Key paths are joined with U+0000, so that a dot inside a quoted key stays part of it. */
export interface TomlLine {
  readonly text: string;
  /** The table that a header line opens. */
  readonly section: string | null;
  /** The key that the line assigns, relative to its table. */
  readonly key: string | null;
  /** Where the value of that key begins. */
  readonly valueStart: number;
  /** The line continues a string, list or inline table of an earlier line. */
  readonly startsInValue: boolean;
}

export function desktopTomlStructure(raw: string): TomlLine[] {
  const lines: TomlLine[] = [];
  const carried: OpenValue = { quotes: "", depth: 0 };
  for (const text of raw.replace(/^\ufeff/, "").split(/\r?\n/)) {
    const startsInValue = carried.quotes !== "" || carried.depth > 0;
    const section = startsInValue ? null : sectionOf(text);
    const assigned = startsInValue || section !== null ? null : assignmentOf(text);
    if (section === null) scanValue(text, assigned?.valueStart ?? 0, carried);
    lines.push({
      text,
      section,
      key: assigned?.key ?? null,
      valueStart: assigned?.valueStart ?? 0,
      startsInValue,
    });
  }
  return lines;
}

/** The first component of a key path: the top-level table or key that it belongs to. */
export function tomlPathRoot(path: string): string {
  return path.split("\0", 1)[0] ?? "";
}

/** The lines before the first header, each assignment together with the lines that its value spans. */
export function tomlPreamble(raw: string): TomlLine[][] {
  const statements: TomlLine[][] = [];
  for (const line of desktopTomlStructure(raw)) {
    if (line.section !== null) break;
    const open = statements.at(-1);
    if (line.startsInValue && open) open.push(line);
    else statements.push([line]);
  }
  return statements;
}

/**
 * One top-level table in whatever form the file gives it: headers, dotted keys or an inline table. The rest of the file
 * may be faulty. Null when there is no such table, or when it cannot be read.
 */
export function readTomlTable(raw: string, name: string): TomlTable | null {
  let section: string | null = null;
  let belongs = false;
  const lines = desktopTomlStructure(raw).filter((line) => {
    section = line.section ?? section;
    if (!line.startsInValue) belongs = tomlPathRoot(section ?? line.key ?? "") === name;
    return belongs;
  });
  try {
    const table = parseToml(lines.map(({ text }) => text).join("\n"))[name];
    return table === undefined ? null : tomlTableOf(table);
  } catch {
    return null;
  }
}

/** The whole file with other values in one top-level table, in whatever form it stood there. Every other line keeps its bytes. */
export function withTomlTable(raw: string, name: string, table: TomlTable): string {
  const lineEnd = raw.includes("\r\n") ? "\r\n" : "\n";
  const text = tomlTableLines(name, table)
    .map((line) => line + lineEnd)
    .join("");
  const rows = raw.split(/(?<=\n)/);
  const kept: string[] = [];
  let section: string | null = null;
  let belongs = false;
  let place = -1;
  for (const [index, line] of desktopTomlStructure(raw).entries()) {
    section = line.section ?? section;
    // Comments stay: one above a header may belong to the table that follows.
    if (!line.startsInValue) {
      const isStatement = line.section !== null || line.key !== null;
      belongs = isStatement && tomlPathRoot(section ?? line.key ?? "") === name;
    }
    if (belongs && line.section !== null && place < 0) place = kept.length;
    if (!belongs) kept.push(rows[index] ?? "");
  }
  if (place >= 0) return [...kept.slice(0, place), text, ...kept.slice(place)].join("");
  const before = kept.join("");
  const gap = before.trim() === "" ? "" : before.endsWith("\n") ? lineEnd : lineEnd.repeat(2);
  return before + gap + text;
}

/** The whole file with another text in a top-level key that holds one, in whatever quotes. Every other character stays. */
export function withTomlString(raw: string, key: string, text: string): string {
  const lines = tomlPreamble(raw).flat();
  const index = lines.findIndex((line) => line.key === key);
  const line = lines[index];
  if (!line) return raw;
  const rows = raw.split(/(?<=\n)/).slice(0, index);
  const value = raw.indexOf(line.text, rows.join("").length) + line.valueStart;
  const start = value + raw.slice(value).search(/["']/);
  return raw.slice(0, start) + tomlString(text) + raw.slice(tomlStringEnd(raw, start));
}

/** The index after the string that begins at `start`; the end of the text when the string stays open. */
export function tomlStringEnd(text: string, start: number): number {
  const quotes = quotesAt(text, start);
  return skipString(text, start + quotes.length, quotes) ?? text.length;
}

/** The delimiter of the string that begins here, empty when none does. */
function quotesAt(text: string, at: number): string {
  const quote = text.charAt(at);
  if (quote !== '"' && quote !== "'") return "";
  return text.startsWith(quote.repeat(3), at) ? quote.repeat(3) : quote;
}

interface OpenValue {
  /** The delimiter of an open multi-line string, else empty. */
  quotes: string;
  /** Open lists and inline tables. */
  depth: number;
}

function scanValue(text: string, start: number, open: OpenValue): void {
  let at = start;
  if (open.quotes) {
    const end = skipString(text, 0, open.quotes);
    if (end === null) return;
    open.quotes = "";
    at = end;
  }
  while (at < text.length) {
    const character = text.charAt(at);
    if (character === "#") return;
    const quotes = quotesAt(text, at);
    if (quotes) {
      const end = skipString(text, at + quotes.length, quotes);
      if (end === null) {
        // A string on one line that was never closed ends with its line.
        if (quotes.length === 3) open.quotes = quotes;
        return;
      }
      at = end;
      continue;
    }
    if (character === "[" || character === "{") open.depth += 1;
    if (character === "]" || character === "}") open.depth = Math.max(0, open.depth - 1);
    at += 1;
  }
}

/** The index after the closing quotes, or null when they are not in the text. */
function skipString(text: string, start: number, quotes: string): number | null {
  for (let at = start; at < text.length; at += 1) {
    if (quotes.startsWith('"') && text[at] === "\\") at += 1;
    else if (text.startsWith(quotes, at)) {
      let end = at + quotes.length;
      // A multi-line string may end in one or two quotes of its own before the three that close it.
      if (quotes.length === 3) while (end < at + 5 && text[end] === quotes[0]) end += 1;
      return end;
    }
  }
  return null;
}

const KEY_PART = /\s*("(?:[^"\\]|\\.)*"|'[^']*'|[^\s"'[\]{}.,=#]+)\s*/y;

function keyPathAt(text: string, start: number): { readonly path: string; readonly end: number } | null {
  const parts: string[] = [];
  for (let at = start; ; at += 1) {
    KEY_PART.lastIndex = at;
    const part = KEY_PART.exec(text)?.[1];
    if (part === undefined) return null;
    parts.push(unquoteKey(part));
    at = KEY_PART.lastIndex;
    if (text[at] !== ".") return { path: parts.join("\0"), end: at };
  }
}

function unquoteKey(part: string): string {
  if (part.startsWith("'")) return part.slice(1, -1);
  if (!part.startsWith('"')) return part;
  try {
    return String(parseToml(`key = ${part}`).key);
  } catch {
    return part.slice(1, -1);
  }
}

function sectionOf(text: string): string | null {
  const brackets = /^\s*(\[\[?)/.exec(text);
  if (!brackets) return null;
  const name = keyPathAt(text, brackets[0].length);
  const closing = brackets[1] === "[[" ? "]]" : "]";
  if (!name || !text.startsWith(closing, name.end)) return null;
  return /^\s*(?:#.*)?$/.test(text.slice(name.end + closing.length)) ? name.path : null;
}

function assignmentOf(text: string): { readonly key: string; readonly valueStart: number } | null {
  const key = keyPathAt(text, 0);
  return key && text[key.end] === "=" ? { key: key.path, valueStart: key.end + 1 } : null;
}
