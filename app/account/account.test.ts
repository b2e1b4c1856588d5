import { expect, test } from "vitest";
import { resolveAccountOrigin } from "./account-origin.ts";

test("the account's origin is https and nothing more", () => {
  expect(resolveAccountOrigin("https://a.example", "HTTPS://B.example:443/")).toBe("https://b.example");
  expect(resolveAccountOrigin("https://a.example:8443", "")).toBe("https://a.example:8443");
  expect(resolveAccountOrigin("", undefined)).toMatch(/^https:/);
  for (const wrong of [
    "http://a.example",
    "https://a.example/x",
    "https://me@a.example",
    "https://a.example?",
  ]) {
    expect(() => resolveAccountOrigin(undefined, wrong), wrong).toThrow("INVALID_ACCOUNT_ORIGIN");
  }
  expect(() => resolveAccountOrigin(undefined, "a.example")).toThrow("Invalid URL");
  expect(() => resolveAccountOrigin(7, undefined)).toThrow("Invalid packaged Cindervault origin");
});
