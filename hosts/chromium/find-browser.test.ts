import { expect, test } from "vitest";
import { findBrowser } from "./find-browser.ts";

test.each([
  ["linux", { PATH: "/usr/local/bin:/home/me/bin" }, ["/home/me/bin/chromium"], "/home/me/bin/chromium"],
  ["linux", { PATH: "/a:/b" }, ["/b/chromium", "/a/google-chrome"], "/b/chromium"],
  ["linux", { PATH: "" }, ["/opt/google/chrome/chrome"], "/opt/google/chrome/chrome"],
  ["linux", { PATH: "/a", PELLOWMARSH_BROWSER: "/mine" }, ["/a/chromium", "/mine"], "/mine"],
  [
    "darwin",
    { PATH: "/usr/bin", HOME: "/Users/me" },
    ["/Users/me/Applications/Chromium.app/Contents/MacOS/Chromium"],
    "/Users/me/Applications/Chromium.app/Contents/MacOS/Chromium",
  ],
  [
    "win32",
    { Path: "C:\\Windows", "ProgramFiles(x86)": "C:\\Program Files (x86)" },
    ["C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe"],
    "C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe",
  ],
  ["linux", { PATH: "/a" }, [], null],
] as const)(
  "on %s with %o it finds the installed browser",
  (platform, env, installed: readonly string[], expected) => {
    expect(findBrowser({ platform, env, isProgram: (path) => installed.includes(path) })).toBe(expected);
  },
);

test("a browser that was chosen but is missing is not silently replaced by another", () => {
  const search = {
    env: { PATH: "/a", PELLOWMARSH_BROWSER: "/gone" },
    isProgram: (path: string) => path !== "/gone",
  };
  expect(() => findBrowser(search)).toThrow("/gone");
});
