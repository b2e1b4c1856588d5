/*
 * Drives a window built on a memory host, asking for each address both as a new window and as a
 * navigation, and checks that neither gets through.
 */
import { expect, it } from "vitest";
import { MemoryHost } from "../../hosts/memory/host.ts";
import { createOnboardingWindow } from "./onboarding-window.ts";

const registerUrl = "https://accounts.test/register";

it("opens nothing but the registration, and that in the browser", async () => {
  const host = new MemoryHost();
  createOnboardingWindow(host, { title: "", icon: "", parent: null, registerUrl });
  const page = host.windows.allWindows[0]?.page;
  await page?.load("data:text/html,set-up");
  for (const address of [
    registerUrl,
    `${registerUrl}?x`,
    "file:///tmp/dropped.html",
    "https://elsewhere.test/",
  ]) {
    page?.openWindow(address);
    page?.navigate(address);
  }
  // Two entries, one per route; the `?x` address fails the exact comparison.
  expect(host.asked("openLink")).toEqual([registerUrl, registerUrl]);
  expect([page?.url, host.windows.allWindows.length]).toEqual(["data:text/html,set-up", 1]);
});
