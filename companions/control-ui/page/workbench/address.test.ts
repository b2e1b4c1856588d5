import { expect, it } from "vitest";
import { addressFrom } from "./address.ts";

it.each([
  ["example.com", "https://example.com/"],
  [" example.com/a?b=c#d ", "https://example.com/a?b=c#d"],
  ["HTTP://Example.com", "http://example.com/"],
  ["example.com:8080/a", "http://example.com:8080/a"],
  ["localhost:3000", "http://localhost:3000/"],
  ["127.0.0.1", "http://127.0.0.1/"],
  ["[::1]:3000", "http://[::1]:3000/"],
  ["tides", null],
  ["tides at noon", null],
  ["mailto:anna@example.com", null],
  ["javascript:alert(1)", null],
  ["file:///etc/passwd", null],
  ["https://anna:secret@example.com/", null],
  ["", null],
])("takes %j for %j", (typed, address) => {
  expect(addressFrom(typed)).toBe(address);
});
