import { expect, test } from "vitest";
import { resolveAccountOrigin } from "./account.ts";

test("the account's origin is https and nothing more", () => {
  expect(resolveAccountOrigin("https://a.example", "https://b.example:8443/")).toBe("https://b.example:8443");
  expect(resolveAccountOrigin("https://a.example", undefined)).toBe("https://a.example");
  for (const wrong of ["http://a.example", "https://a.example/x", "https://me@a.example", "", 7]) {
    expect(() => resolveAccountOrigin(wrong, undefined)).toThrow("Invalid packaged Cindervault origin");
  }
});
