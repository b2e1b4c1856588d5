import { expect, test } from "vitest";
import { desktopTomlStructure, readTomlTable, withTomlString } from "./toml-scanner.ts";

/** Headers as "[path]", assignments as "path", continued lines as "…", with a bar between the parts of a path. */
function outline(raw: string): string[] {
  return desktopTomlStructure(raw).map(({ section, key, startsInValue }) => {
    const path = (section === null ? (key ?? "") : `[${section}]`).replaceAll("\0", "|");
    return startsInValue ? `…${path}` : path;
  });
}

test.each([
  ["a header with a comment", "[llm] # mine\r\n[[a . b]]", ["[llm]", "[a|b]"]],
  ["quoted keys", `["a.b".'c]'] # x\n"d\\u002ee" = 1\n'f=#' . g = 1`, ["[a.b|c]]", "d.e", "f=#|g"]],
  ["a header in a string", "a = '''\n[llm]\n'''\n[x]", ["a", "…", "…", "[x]"]],
  ["an escaped quote", 'a = """\n\\"""\n[llm]\n"""\n[x]', ["a", "…", "…", "…", "[x]"]],
  ["strings that end in quotes", 'a = ["""b"""", """c""""", "]"]\n[x]', ["a", "[x]"]],
  ["a list over lines", "a = [\n  [1], # ]\n  '[',\n[llm]\n]\n[x]", ["a", "…", "…", "…", "…", "[x]"]],
  ["a comment", "# [llm]\n#a = [\n[x]", ["", "", "[x]"]],
  ["a string that was never closed", "a = 'b\n]\n[x]", ["a", "", "[x]"]],
  ["a byte order mark", "\ufeff[llm]", ["[llm]"]],
])("sees through %s", (_name, raw, expected) => {
  expect(outline(raw)).toEqual(expected);
});

test.each([
  ["[other]\nx = = 1\n[a] # x\nb = 1\n[z]\n[a.c]\nd = 2"],
  ["a.b = 1\nz = [\n1]\na.c.d = 2\n[z.a]"],
  ['"a" = { b = 1, c = { d = 2 } }\n[z]\na = 3'],
])("reads one table out of %j", (raw) => {
  expect(readTomlTable(raw, "a")).toEqual({ b: 1n, c: { d: 2n } });
});

test("a table that cannot be read, or is not there, gives null", () => {
  expect(readTomlTable("[a]\nb = ", "a")).toBeNull();
  expect(readTomlTable("b.a = 1", "a")).toBeNull();
});

test.each([
  ["a name in double quotes", 'a = "C:\\\\x"\r\nb = 1', 'a = "C:\\\\new"\r\nb = 1'],
  ["one in single quotes", "'a'= 'C:\\x' # 'x'", "'a'= \"C:\\\\new\" # 'x'"],
  ["one over lines", '\ufeffa = """\nC:\\\\x""" # mine\n', '\ufeffa = "C:\\\\new" # mine\n'],
  ["only that of the top", "b = 'a = 1'\n[c]\na = 'x'", "b = 'a = 1'\n[c]\na = 'x'"],
  [
    "no other that says the same",
    "b = 'x'\na = 'x'\n[c]\na = 'x'",
    "b = 'x'\na = \"C:\\\\new\"\n[c]\na = 'x'",
  ],
])("replaces %s", (_name, raw, expected) => {
  expect(withTomlString(raw, "a", "C:\\new")).toBe(expected);
});
