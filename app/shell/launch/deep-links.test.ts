import { expect, it } from "vitest";
import { createMemoryPlatform } from "../../../hosts/memory/host.ts";
import { desktopDeepLinkArguments, parseDesktopDeepLinkTarget } from "./deep-link-target.ts";
import { DeepLinks } from "./deep-links.ts";

it.each([
  ["pellowmarsh://open", ""],
  ["PELLOWMARSH://OPEN/", ""],
  ["pellowmarsh://open/session/agent%3Amain", "agent:main"],
  [`pellowmarsh://open/session/${"k".repeat(512)}`, "k".repeat(512)],
])("accepts %s", (link, sessionKey) => {
  expect(parseDesktopDeepLinkTarget(link)).toEqual({ action: "open", ...(sessionKey && { sessionKey }) });
});

it.each([
  "pellowmarsh://open/session/a%2Fb",
  "pellowmarsh://open/session/%2e%2E",
  "pellowmarsh://open/session/../..",
  "pellowmarsh://open/session/a/b",
  "pellowmarsh://open/session/",
  "pellowmarsh://open/session/%zz",
  "pellowmarsh://open/session/a%0Ab",
  `pellowmarsh://open/session/${"k".repeat(513)}`,
  "pellowmarsh://open/settings",
  "pellowmarsh://open?x=1",
  "pellowmarsh://open#x",
  "pellowmarsh://open:80",
  "pellowmarsh://user@open",
  "pellowmarsh://run",
  "pellowmarsh:open",
  "https://open",
  " pellowmarsh://open",
])("refuses %s", (link) => {
  expect(parseDesktopDeepLinkTarget(link)).toBeNull();
});

it("finds the links among a launch's arguments", () => {
  expect(desktopDeepLinkArguments(["app", " PellowMarsh://open", "--x=pellowmarsh:", null])).toEqual([
    " PellowMarsh://open",
  ]);
});

it("keeps the newest session until the Control UI takes it, and never logs a refused link", async () => {
  const log: unknown[] = [];
  const sent: unknown[] = [];
  const activated: string[] = [];
  const links = new DeepLinks({
    application: createMemoryPlatform({ isPackaged: false }).application,
    log: (event, detail) => void log.push([event, detail]),
    windows: { send: (_event, data) => sent.push(data) > 0 },
    documents: { isControlUiShown: () => true },
    activateMainWindow: async (source) => void activated.push(source),
  });
  links.handleDeepLink("pellowmarsh://open/session/one", "open-url");
  expect([activated, sent]).toEqual([[], []]);
  links.becomeReady();
  expect(await links.activatePendingDesktopDeepLink()).toBe(true);
  expect([activated, sent]).toEqual([["deep-link:pending"], ["one"]]);

  links.handleDeepLinksFromCommandLine(["pellowmarsh://open/session/two"], "second-instance");
  await Promise.resolve();
  expect([activated.at(-1), sent.at(-1)]).toEqual(["deep-link:second-instance", "two"]);
  expect([links.getPendingSessionDeepLink(), links.getPendingSessionDeepLink()]).toEqual(["two", null]);

  links.handleDeepLink("pellowmarsh://open/private?token=secret");
  expect(log.at(-1)).toEqual(["deep_link_ignored", { source: "unknown" }]);
});
