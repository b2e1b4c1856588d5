/*
 * Checks that `editToml` changes one value and leaves the rest of the text alone. Most cases run
 * against one shared document: each names the piece that should change and what should stand there
 * afterwards, and the whole result is compared. Two further tests use short texts of their own,
 * for Windows line ends and for a form that is refused.
 */
import { parse } from "smol-toml";
import { expect, test } from "vitest";
import { editToml } from "./toml-edit.ts";

/**
 * Each oddity serves a case: a table header inside a string, a bracket in a comment within a list,
 * a quoted key, an empty table, and no line end at the end.
 */
const text = `# my settings
log_level = "info" # quiet
notes = """
[privacy]
disable_network_observability = false
"""

[tervane_router] # the router
tiers = [
  "c0", # ] not the end
  "c1",
]
"default_tier" = 'c1'

[privacy]
[other]
enabled = true`;

const cases = [
  {
    name: "replaces a value and keeps its comment",
    change: { table: "", key: "log_level", value: 'de"bug' },
    from: 'log_level = "info" # quiet',
    to: 'log_level = "de\\"bug" # quiet',
  },
  {
    name: "adds to the top level before the first table",
    change: { table: "", key: "timeout", value: 30 },
    from: '"""\n\n[tervane',
    to: '"""\ntimeout = 30\n\n[tervane',
  },
  {
    name: "finds a quoted key behind a list of several lines",
    change: { table: "tervane_router", key: "default_tier", value: "c0" },
    from: "'c1'",
    to: '"c0"',
  },
  {
    name: "fills the real table, not its picture in a string",
    change: { table: "privacy", key: "disable_network_observability", value: true },
    from: "[privacy]\n[other]",
    to: "[privacy]\ndisable_network_observability = true\n[other]",
  },
  {
    name: "takes a line away",
    change: { table: "", key: "log_level", value: undefined },
    from: 'log_level = "info" # quiet\n',
    to: "",
  },
  {
    name: "adds a missing table at the end",
    change: { table: "control_ui", key: "default_locale", value: "de" },
    from: "[other]\nenabled = true",
    to: '[other]\nenabled = true\n\n[control_ui]\ndefault_locale = "de"\n',
  },
];

test.each(cases)("$name", ({ change, from, to }) => {
  // Two parts mean that `from` occurs exactly once, so `replace` can't hit another place.
  expect(text.split(from)).toHaveLength(2);
  const edited = editToml(text, [change]);
  // A function as the replacement keeps any `$` in `to` literal.
  expect(edited).toBe(text.replace(from, () => to));
  expect(() => parse(edited)).not.toThrow();
});

test("keeps Windows line ends", () => {
  expect(editToml("a = 1\r\n[t]\r\nb = 2\r\n", [{ table: "t", key: "c", value: 3 }])).toBe(
    "a = 1\r\n[t]\r\nb = 2\r\nc = 3\r\n",
  );
});

test("refuses what stands in another form, and changes nothing", () => {
  const inline = "privacy = { a = 1 }\n";
  // There is no `[privacy]` header to find, so the edit appends one. That clashes with the inline
  // table, the result doesn't parse, and the edit throws.
  expect(() => editToml(inline, [{ table: "privacy", key: "a", value: 2 }])).toThrow(
    "can't be changed in place",
  );
});
