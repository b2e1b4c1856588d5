import { beforeEach, expect, it } from "vitest";
import type { MemoryWindow } from "../../../hosts/memory/windows.ts";
import { browserHostBlockers } from "../surface/browser-targets.ts";
import { SITE, settle, TestWorkbench } from "../testing.ts";
import type { LoginQuestion } from "./site-authentication.ts";

/** How the user answers in the window. */
let type: (answer: unknown) => void;
let bench: TestWorkbench;
beforeEach(async () => {
  bench = new TestWorkbench();
  bench.host.answers.runScript = (code) =>
    code === "answered" ? new Promise((resolve) => (type = (answer) => resolve(answer as never))) : null;
  await bench.openTab("tab");
});

async function ask(question: Partial<LoginQuestion> = {}) {
  const page = bench.page("tab");
  const asker = { url: `${SITE}private`, isProxy: false, host: "site.test", port: 443 };
  const answer = page.storage.rules?.login?.({
    page,
    scheme: "basic",
    realm: "Members",
    ...asker,
    ...question,
  });
  await settle();
  return { answer };
}

const signInWindow = () => bench.host.windows.allWindows[1] as MemoryWindow | undefined;
const refusals = () => bench.told("tab", "blocked-action");

it("asks in a window over the tab's own, and leaves nothing of it behind", async () => {
  const realm = `Members' <b>corner</b> \ud83d`;
  const { answer } = await ask({ realm });
  const window = signInWindow();
  expect(window).toMatchObject({ isVisible: true, options: { parent: bench.window, modal: true } });
  const [, challenger = ""] = window?.page.url.split("#") ?? [];
  expect(JSON.parse(decodeURIComponent(challenger))).toEqual({ asker: "https://site.test", realm });
  expect(browserHostBlockers(bench.record("tab"))).toEqual([{ kind: "authentication", requiresUser: true }]);
  type({ cancelled: false, user: "anna", password: "secret" });
  expect(await answer).toEqual({ user: "anna", password: "secret" });
  expect([window?.isDestroyed, bench.host.asked("releaseStorage")]).toEqual([
    true,
    [{ storage: window?.page.storage }],
  ]);
  expect(JSON.stringify(bench.events)).not.toContain("secret");
});

it("waits for 30 seconds after the last key", async () => {
  const { answer } = await ask();
  for (let key = 0; key < 3; key++) {
    await bench.clock.advance(29_999);
    signInWindow()?.page.press("a");
  }
  expect(signInWindow()?.isDestroyed).toBe(false);
  await bench.clock.advance(30_000);
  expect([await answer, signInWindow(), bench.clock.pending]).toEqual([null, undefined, 0]);
});

it.each([
  ["the user closes it", () => signInWindow()?.close()],
  ["its page crashes", () => signInWindow()?.page.crash()],
  ["the tab reloads", () => void bench.navigate("tab", "reload")],
  ["the tab closes", () => void bench.manager.destroySurface("tab", true)],
  ["the user thinks better of it", () => type({ cancelled: true })],
  ["the name is too long", () => type({ cancelled: false, user: "a".repeat(1025), password: "" })],
  ["the password is none", () => type({ cancelled: false, user: "anna", password: "a\0b" })],
])("answers once, with nothing, when %s", async (_what, end) => {
  const { answer } = await ask();
  end();
  type({ cancelled: false, user: "late", password: "late" });
  expect(await answer).toBeNull();
  await settle();
  expect(signInWindow()).toBeUndefined();
});

it("asks three times for one door, and then lets the site say what it has for strangers", async () => {
  for (let attempt = 0; attempt < 3; attempt++) {
    const { answer } = await ask();
    type({ cancelled: false, user: "anna", password: "wrong" });
    await answer;
  }
  expect(await (await ask()).answer).toBeNull();
  expect(refusals()).toEqual([
    { action: "authentication", targetUrl: "https://site.test", reason: "authentication-attempt-limit" },
  ]);
  await ask({ isProxy: true });
  expect(signInWindow()?.isVisible).toBe(true);
});

it("does not let a page go on asking under ever new names when nobody answers", async () => {
  let door = 0;
  const shut = async () => {
    let windows = 0;
    for (let attempt = 0; attempt < 5; attempt++) {
      const { answer } = await ask({ realm: `Door ${++door}` });
      windows += Number(signInWindow() !== undefined);
      // One is closed by the user, and the next by the page itself, which goes elsewhere.
      if (attempt % 2 === 0) signInWindow()?.close();
      else bench.page("tab").navigate(`${SITE}${door}`);
      expect(await answer).toBeNull();
      await settle();
    }
    return windows;
  };
  expect(await shut()).toBe(3);
  bench.page("tab").press("Enter");
  expect(await shut()).toBe(3);
  await bench.navigate("tab", "reload");
  await ask();
  expect(signInWindow()?.isVisible).toBe(true);
});

it("takes one question at a time, and only those that it can answer", async () => {
  expect(await (await ask({ scheme: "digest" })).answer).toBeNull();
  expect(await (await ask({ url: "https://me:secret@site.test/" })).answer).toBeNull();
  await ask();
  expect(await (await ask({ host: "other.test" })).answer).toBeNull();
  expect(refusals()).toEqual([
    { action: "authentication", targetUrl: `${SITE}private`, reason: "unsupported-authentication" },
    { action: "authentication", targetUrl: SITE, reason: "unsupported-authentication" },
    { action: "authentication", targetUrl: `${SITE}private`, reason: "authentication-already-pending" },
  ]);
});
