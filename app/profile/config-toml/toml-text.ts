/** Reads and writes pieces of TOML. Integers stay exact: they are read as bigint, so that a float stays a float. */
import { parse, stringify, type TomlTable, type TomlValue } from "smol-toml";

export type { TomlTable } from "smol-toml";

export function parseToml(text: string): TomlTable {
  return parse(text, { integersAsBigInt: true });
}

export function isToml(text: string): boolean {
  try {
    parseToml(text);
    return true;
  } catch {
    return false;
  }
}

/** Reads the user's file. The reader's own message is dropped: it quotes lines, which may hold keys. */
export function parseSavedConfig(
  text: string,
  purpose: "changing providers" | "saving settings" | "starting the gateway",
): TomlTable {
  try {
    return parseToml(text);
  } catch {
    throw new Error(`Saved configuration is invalid; repair it before ${purpose}.`);
  }
}

/** The value as a table; an empty one when it is anything else. */
export function tomlTableOf(value: TomlValue | undefined): TomlTable {
  return isPlainRecord(value) ? value : {};
}

/** The value as a text; an empty one when it is anything else. */
export function tomlTextOf(value: TomlValue | undefined): string {
  return typeof value === "string" ? value : "";
}

/** A document that holds one table, as lines without empty ones at the end. */
export function tomlTableLines(name: string, table: TomlTable): string[] {
  return stringify({ [name]: table }, { numbersAsFloat: true })
    .trimEnd()
    .split("\n");
}

/** JSON's strings are almost TOML's: it leaves DEL raw and escapes half surrogate pairs, and TOML refuses both. */
export function tomlString(text: string): string {
  return JSON.stringify(text.replace(/\p{Surrogate}/gu, "\ufffd")).replaceAll("\u007f", "\\u007f");
}

/** A value on one line, or undefined when TOML has no form for it that reads back the same. */
export function tomlValue(value: unknown): string | undefined {
  if (typeof value === "string") return tomlString(value);
  if (typeof value === "boolean") return String(value);
  if (typeof value === "number") {
    const isExact = Number.isFinite(value) && (!Number.isInteger(value) || Number.isSafeInteger(value));
    return isExact ? String(value) : undefined;
  }
  if (Array.isArray(value)) {
    const items = value.map(tomlValue);
    return items.includes(undefined) ? undefined : `[${items.join(", ")}]`;
  }
  if (!isPlainRecord(value)) return undefined;
  const members = Object.entries(value).map(([key, member]) => {
    const text = tomlValue(member);
    return text === undefined ? undefined : `${tomlString(key)} = ${text}`;
  });
  return members.includes(undefined) ? undefined : `{ ${members.join(", ")} }`;
}

function isPlainRecord(value: unknown): value is Readonly<Record<string, unknown>> {
  if (typeof value !== "object" || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}
