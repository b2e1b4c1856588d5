/*
 * Gives small lists to the parser and compares what comes back: the digest in lower case for a
 * good list, or part of the error message for a bad one.
 */
import { expect, it } from "vitest";
import { parseSha256SumsForAsset } from "./installer-checksum.ts";

const A = "a".repeat(64);
const B = "b".repeat(64);

it.each([
  ["upper case and a star", `${A.toUpperCase()} *setup.exe\n`, A],
  ["Windows line ends, empty lines and others", `${B}  other.exe\r\n  \r\n${A}\tsetup.exe\r\n`, A],
  ["a name that goes on", `${A}  setup.exe \n`, "does not list setup.exe"],
  ["nothing", "", "does not list setup.exe"],
  ["the same line twice", `${A}  setup.exe\n${A}  setup.exe`, "lists setup.exe more than once"],
  // Read in more than one way, this takes minutes.
  ["a line of blanks that has no end", `${A}${" ".repeat(500_000)}\r`, "is malformed"],
  ["a line of something else", `${A}  setup.exe\n404: Not Found`, "is malformed"],
])("reads a list of checksums with %s", (_, contents, expected) => {
  const read = () => parseSha256SumsForAsset(contents, "setup.exe");
  // A row that expects A must succeed; with other text, toThrow looks for it inside the message.
  if (expected === A) expect(read()).toBe(A);
  else expect(read).toThrow(expected);
});
