import type { Session } from "electron";
import { expect, test, vi } from "vitest";
import { applyRules } from "./storage-rules.ts";

vi.mock("electron", () => ({}));

test("a permission is asked for the frame that wants it, also where the engine names the whole page first", () => {
  type Check = (contents: null, name: string, origin: string, details: object) => boolean;
  let check: Check = () => true;
  const session = {
    setPermissionCheckHandler: (handler: Check) => {
      check = handler;
    },
    setPermissionRequestHandler: () => {},
    setDisplayMediaRequestHandler: () => {},
    on: () => {},
  };
  const ours = "pellowmarsh-app://desktop/";
  applyRules(session as unknown as Session, { holdsPermission: ({ origin }) => origin === ours }, () => null);
  expect(check(null, "notifications", ours, {})).toBe(true);
  expect(check(null, "media", ours, { mediaType: "video", securityOrigin: "https://a.test/" })).toBe(false);
});
