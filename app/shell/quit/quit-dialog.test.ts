/*
 * Tests the quit dialog on an in-memory platform, without a real window. A helper opens a main
 * window, asks the question over it and hands back the pending decision with a way to send bridge
 * messages as a chosen page. The tests then answer, close or crash the dialog and look at the
 * decision. Placement, HTML, palette and parser are checked by direct calls.
 */
import { expect, it } from "vitest";
import { createMemoryPlatform, type MemoryOptions } from "../../../hosts/memory/host.ts";
import { placeOverParent } from "../../core/place-over-parent.ts";
import { DesktopQuitDialog, type DesktopQuitDialogOptions } from "./quit-dialog.ts";
import {
  buildDesktopQuitDialogHtml,
  normalizeDesktopQuitDialogPalette,
  parseDesktopQuitDialogResponse,
  QUIT_DIALOG_COLOR_TOKENS,
} from "./quit-dialog-document.ts";

const copy = { title: "Quit?", message: "Tasks run.", detail: "", keepRunning: "Cancel", confirm: "Quit" };
const page = { devTools: false, dialogs: "off", spellCheck: false } as const;
/**
 * Each token gets the same colour in mixed case, so the palette check has to accept capital and
 * small letters.
 */
const colours = Object.fromEntries(QUIT_DIALOG_COLOR_TOKENS.map((token) => [token, "#A0b1c2"]));

function ask(options: Partial<DesktopQuitDialogOptions> = {}, platform: MemoryOptions["platform"] = "linux") {
  const host = createMemoryPlatform({ platform });
  const main = host.windows.createWindow({ size: { width: 1000, height: 800 }, page });
  const dialog = new DesktopQuitDialog({
    windows: host.windows,
    bridge: host.bridge,
    theme: host.theme,
    platform,
    locale: { current: "de" },
    log: () => {},
    palette: () => colours,
  });
  const decision = dialog.showDesktopQuitConfirmation({ ...copy, parent: main, ...options });
  // The main window was created first and has index 0, so the dialog is at 1. Nothing is awaited
  // before this, which means that the dialog must create its window within the call itself.
  const window = host.windows.allWindows[1];
  if (!window) throw new Error("There is no dialog.");
  const answer = (value: Parameters<typeof host.tellBridge>[2], from = window.page) =>
    host.tellBridge(from, "quitDialogRespond", value);
  return { host, main, window, decision, answer };
}

it("takes the first valid answer, of its own page only", async () => {
  const { main, window, decision, answer } = ask();
  answer("confirm", main.page);
  // The word background is a known response, yet this question offers no such button. The two
  // objects fail on form: one lacks remember, the other has a number there.
  for (const invalid of [
    "background",
    "quit",
    null,
    { response: "confirm" },
    { response: "confirm", remember: 1 },
  ]) {
    answer(invalid);
  }
  // Three keys are one too many, so this is passed over and the next line is the first valid
  // answer. The cancel after it comes too late to change the decision.
  answer({ response: "confirm", remember: true, more: 1 });
  answer({ response: "confirm", remember: true });
  answer("cancel");
  // This question had no box for remembering the choice.
  expect(await decision).toEqual({ response: "confirm", remember: false });
  // The window goes away just after the decision settles, so one more microtask has to pass before
  // the check.
  await Promise.resolve();
  expect(window.isDestroyed).toBe(true);
});

it("offers the background and remembers the choice where it was asked to", async () => {
  const { decision, answer } = ask({ background: "Run in background", remember: "Remember" });
  answer({ response: "background", remember: true });
  expect(await decision).toEqual({ response: "background", remember: true });
});

it("is cancelled by whatever ends it", async () => {
  const cancelled = { response: "cancel", remember: false };
  const closed = ask();
  closed.window.close();
  expect(await closed.decision).toEqual(cancelled);
  const crashed = ask();
  // A lost renderer can no longer send an answer, so without this path the decision would stay
  // pending.
  crashed.window.page.rendererGone.raise({ reason: "crashed", exitCode: 1 });
  expect(await crashed.decision).toEqual(cancelled);
});

it("keeps its size on macOS, and stays whole on the screen", async () => {
  const { window, decision, answer } = ask({ detail: "Pages close." }, "darwin");
  // Lets one turn of the event loop pass, as the window is not shown within the call.
  await new Promise(setImmediate);
  expect(window.isVisible).toBe(true);
  expect(window.contentSize).toEqual({ width: 480, height: 256 });
  answer("cancel");
  await decision;

  const screen = { x: 0, y: 25, width: 1440, height: 875 };
  const size = { width: 480, height: 256 };
  // Centred first, then kept on the screen. For a parent at 100, 50 that is 100 + (1000 - 480) / 2
  // = 360 and 50 + (800 - 256) / 2 = 322. The far corner stops at 1440 - 480 = 960 and 25 + 875 -
  // 256 = 644.
  const over = (x: number, y: number) => placeOverParent({ x, y, width: 1000, height: 800 }, size, screen);
  expect(over(100, 50)).toEqual({ x: 360, y: 322, ...size });
  expect(over(-900, -700)).toEqual({ x: 0, y: 25, ...size });
  expect(over(1400, 800)).toEqual({ x: 960, y: 644, ...size });
});

it("shows every text as text, in whole palettes only", () => {
  // The message holds all five characters that need escaping, so a missing one shows in the
  // expected text.
  const html = buildDesktopQuitDialogHtml({ ...copy, message: `<img src="x" onerror='a&b'>` }, colours);
  expect(html).toContain("&lt;img src=&quot;x&quot; onerror=&#39;a&amp;b&#39;&gt;");
  expect(html).toContain("--accent: #A0b1c2;");
  expect(normalizeDesktopQuitDialogPalette({ ...colours, extra: "url(x)" })).toEqual(colours);
  // One bad or undefined token among good ones is enough to lose the whole palette, whereas the
  // unknown key above is merely dropped.
  for (const wrong of [null, {}, { ...colours, "--text": "red" }, { ...colours, "--text": undefined }]) {
    expect(normalizeDesktopQuitDialogPalette(wrong)).toEqual({});
  }
  expect(parseDesktopQuitDialogResponse("cancel")).toBe("cancel");
});
