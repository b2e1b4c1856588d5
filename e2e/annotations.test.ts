import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, it } from "vitest";
import { browse, connectedUi, openView, pressButton } from "./control-ui.ts";
import { DevToolsPage, eventually } from "./devtools-page.ts";
import { click } from "./hands.ts";
import { Desk, type RunningApplication } from "./running-application.ts";
import { Surfaces } from "./surfaces.ts";

/** The user points at something on a page and writes what to change. */

/**
 * A page with difficulties: its title has a `::before`, its box a closed shadow root, and the names of its fields hide properties
 * of the form and the document.
 */
const PAGE = `<!doctype html><meta charset="utf-8"><title>Tides</title>
<style>
  body { margin: 0; height: 3000px; font: 16px sans-serif; }
  h1, my-box { display: block; width: 200px; height: 60px; margin: 40px; }
  h1::before { content: "now "; }
</style>
<form id="trap" hidden></form><input type="hidden" form="trap" name="previousElementSibling">
<img hidden name="querySelectorAll">
<h1>High water</h1><my-box></my-box><my-dialog></my-dialog>
<script>
  const inside = '<button style="width: 200px; height: 60px">Inside</button>';
  document.querySelector("my-box").attachShadow({ mode: "closed" }).innerHTML = inside;
  const dialog = '<p style="position: fixed; left: 300px; top: 200px; width: 100px; margin: 0">Storm!</p>';
  document.querySelector("my-dialog").attachShadow({ mode: "open" }).innerHTML = dialog;
  onclick = () => document.title = "clicked";
  onmessage = ({ data }) => document.title = data;
  const shop = Object.assign(document.createElement("iframe"), { src: "http://localhost:" + location.port + "/shop" });
  shop.style = "position: fixed; left: 300px; top: 40px; width: 200px; height: 100px; border: 0";
  document.body.append(shop);
</script>`;

/** The page in the frame, which is from another site. */
const SHOP = `<!doctype html>
<button style="position: fixed; inset: 0" onclick="parent.postMessage('paid', '*')">Pay</button>`;

let site: Server;
let url: string;
let desk: Desk;
let application: RunningApplication;
let ui: DevToolsPage;
let surfaces: Surfaces;

beforeAll(async () => {
  site = createServer(({ url }, response) =>
    response.setHeader("content-type", "text/html").end(url === "/shop" ? SHOP : PAGE),
  );
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  // This address can't be decoded, but is valid.
  url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/50%-off`;
  desk = new Desk();
  application = await desk.launch();
  ui = await connectedUi(application);
  surfaces = await Surfaces.of(ui);
  await openView(ui, "/sessions");
});
afterAll(async () => {
  site.close();
  site.closeAllConnections();
  await desk.clear();
});

const embedded = (address: RegExp) => DevToolsPage.find(application.port + 1, address);
const count = async (type: string) => (await surfaces.all(type)).length;
/** How often the picker was armed. It also tells when it is off, and that can come late. */
const armed = async () =>
  (await surfaces.all("annotation-picker-state")).filter(({ detail }) => detail.enabled).length;
const last = async (type: string) => (await surfaces.all(type)).at(-1)?.detail ?? {};
const press = async (key: string, windowsVirtualKeyCode: number, text?: string) => {
  for (const type of ["keyDown", "keyUp"]) {
    await ui.send("Input.dispatchKeyEvent", { type, key, code: key, windowsVirtualKeyCode, text });
  }
};
const pressEnter = () => press("Enter", 13, "\r");

/** The user closes the editor without a note. */
async function giveUp(): Promise<void> {
  const before = await count("annotation-cancel");
  await press("Escape", 27);
  await eventually("its end", async () => (await count("annotation-cancel")) > before);
}

/** Where the Control UI leaves room for the page. */
const stage = () =>
  ui.run<{ x: number; y: number }>(
    "{ const { x, y } = document.querySelector('.stage').getBoundingClientRect(); ({ x, y }) }",
  );

/** The user clicks there in the page. */
async function clickAt(x: number, y: number): Promise<void> {
  const { x: left, y: top } = await stage();
  for (const type of ["mouseMoved", "mousePressed", "mouseReleased"]) {
    const button = type === "mouseMoved" ? "none" : "left";
    await ui.send("Input.dispatchMouseEvent", { x: left + x, y: top + y, button, clickCount: 1, type });
  }
}

/**
 * Clicks until something has come of it: the engine drops clicks before it has drawn the page. One click too many would hit
 * whatever comes next.
 */
async function clickUntil(x: number, y: number, what: string, hasCome: () => Promise<boolean>) {
  await eventually(what, async () => {
    await clickAt(x, y);
    return eventually("its answer", hasCome, 10_000).catch(() => false);
  });
}

/** Clicks while the picker is armed, and waits until the editor has the keyboard. Answers the selection. */
async function pointAt(x: number, y: number): Promise<Readonly<Record<string, unknown>>> {
  const before = await count("annotation-selected");
  await clickUntil(x, y, "a selection", async () => (await count("annotation-selected")) > before);
  const editor = await embedded(/^data:text\/html/);
  await editor.until("document.hasFocus() && document.activeElement.id === 'annotation-body'");
  await eventually("its keyboard", hasEditorKeyboard);
  return (await last("annotation-selected")).selection as Readonly<Record<string, unknown>>;
}

async function startPointing(): Promise<void> {
  const before = await armed();
  const isArmed = async () => (await armed()) > before;
  await eventually("the picker", async () => {
    // A page that has just come may switch the picker off again.
    await ui.run(`document.querySelector('[aria-label^="Write about"][aria-pressed=false]')?.click()`);
    return eventually("its answer", isArmed, 10_000).catch(() => false);
  });
}

/** The editor closes only after the picker has come, and may still take the first Escape. */
async function stopPointing(): Promise<void> {
  const isOff = () => ui.run("!document.querySelector('[aria-pressed=true]')");
  await eventually("the picker's end", async () => {
    await press("Escape", 27);
    return eventually("its answer", isOff, 5000).catch(() => false);
  });
}

/** Saves the note, and waits for the picker that follows: until then a click would meet the page. */
async function saveAndGoOn(): Promise<void> {
  const before = await armed();
  await pressEnter();
  await eventually("the next picker", async () => (await armed()) > before);
}

interface DrawnNode {
  readonly nodeId: number;
  readonly parentId: number;
  readonly nodeName: string;
  readonly attributes?: readonly string[];
}

/** What the host draws of the editor in the window. */
async function editorCanvas(): Promise<DrawnNode | undefined> {
  await ui.send("DOM.enable");
  const parameters = { depth: -1, pierce: true };
  const { nodes } = (await ui.send("DOM.getFlattenedDocument", parameters)) as { nodes: DrawnNode[] };
  return nodes.find(
    ({ attributes, nodeName }) => nodeName === "CANVAS" && String(attributes).includes("width: 352px"),
  );
}

async function editorPlace(): Promise<{ readonly left: number; readonly top: number }> {
  const style = String((await editorCanvas())?.attributes);
  const read = (name: string) => Number(new RegExp(`\\b${name}: (-?[\\d.]+)px`).exec(style)?.[1]);
  return { left: read("left"), top: read("top") };
}

/** Whether the editor gets the keys. Its own page believes so from the start, but a busy window sends the keys there later. */
async function hasEditorKeyboard(): Promise<boolean> {
  const canvas = await editorCanvas();
  if (!canvas) return false;
  const parameters = { nodeId: canvas.parentId, selector: ":focus" };
  const { nodeId } = (await ui.send("DOM.querySelector", parameters)) as { readonly nodeId: number };
  return nodeId === canvas.nodeId;
}

async function openPage(address = url): Promise<void> {
  await ui.run("document.querySelector('#address').focus(), document.querySelector('#address').select()");
  await ui.send("Input.insertText", { text: address });
  await pressEnter();
  await eventually("the page", async () => {
    const { pageState, title, url: shown } = await last("navigation-state");
    return pageState === "ready" && title === "Tides" && shown === address;
  });
}

it("takes one note after the other on a web page, and finds their elements again", async () => {
  await openPage();
  await startPointing();
  expect(await pointAt(50, 50)).toMatchObject({ tagName: "h1", selectionText: "High water" });
  await ui.send("Input.insertText", { text: "Say when it is" });
  await saveAndGoOn();

  expect(await pointAt(60, 160)).toMatchObject({ tagName: "my-box" });
  await ui.send("Input.insertText", { text: "Larger" });
  await saveAndGoOn();
  await stopPointing();
  expect(
    await ui.run("[...document.querySelectorAll('.notes li span')].map((one) => one.textContent)"),
  ).toEqual(["Say when it is", "Larger"]);

  const page = await embedded(new RegExp(`^${url}$`));
  await page.run("scrollTo(0, 2000)");
  await ui.run("document.querySelector('.notes li button').click()");
  await page.until("scrollY === 0");
  // None of the clicks has reached the page. After a note is given up, they do again.
  expect(await page.run("document.title")).toBe("Tides");
  await startPointing();
  await pointAt(50, 50);
  await giveUp();
  await clickUntil(50, 50, "a click in the page", () => page.run("document.title === 'clicked'"));
  await page.run("document.title = 'Tides'");
});

it("presses nothing in a frame of another site, and lets the user pick something else", async () => {
  await startPointing();
  const [refusals, before] = [await count("blocked-action"), await armed()];
  await clickUntil(350, 90, "the refusal", async () => (await count("blocked-action")) > refusals);
  await eventually("the next picker", async () => (await armed()) > before);
  const page = await embedded(new RegExp(`^${url}$`));
  expect(await page.run("document.title")).toBe("Tides");
  expect(await pointAt(60, 160)).toMatchObject({ tagName: "my-box" });
  await giveUp();
});

it("stands beside what was clicked in a component that has no size itself", async () => {
  await startPointing();
  expect(await pointAt(310, 210)).toMatchObject({ tagName: "my-dialog" });
  expect((await editorPlace()).left - (await stage()).x).toBeCloseTo(300 + 100 + 8, 0);
  await giveUp();
});

it("stays beside the element while the page scrolls and zooms, whatever is being composed", async () => {
  await startPointing();
  await pointAt(60, 160);
  const editor = await embedded(/^data:text\/html/);
  await editor.run("addEventListener('compositionend', () => document.title = 'ended')");
  await editor.send("Input.imeSetComposition", { text: "なみ", selectionStart: 2, selectionEnd: 2 });
  await editor.until("document.querySelector('#annotation-submit').disabled");
  const before = await editorPlace();
  // Right beside its element, whatever the page's scrollbar takes.
  expect(before.left - (await stage()).x).toBeCloseTo(40 + 200 + 8, 0);
  const drafts = await count("annotation-draft-change");

  const page = await embedded(new RegExp(`^${url}$`));
  await page.run("scrollTo(0, 50)");
  await eventually("the editor further up", async () => (await editorPlace()).top === before.top - 50);
  await ui.run("document.querySelector('[aria-label=Larger]').click()");
  await eventually("the editor further right", async () => (await editorPlace()).left > before.left);
  expect(await editor.run("document.title")).toBe("Artifact annotation");
  expect(await count("annotation-draft-change")).toBe(drafts);

  await editor.send("Input.insertText", { text: "波" });
  await eventually("the draft", async () => (await last("annotation-draft-change")).body === "波");

  // The window goes away and comes back, and the user writes on.
  const { windowId } = (await ui.send("Browser.getWindowForTarget")) as { readonly windowId: number };
  for (const windowState of ["minimized", "normal"]) {
    await ui.send("Browser.setWindowBounds", { windowId, bounds: { windowState } });
    const isShown = async () => !Number.isNaN((await editorPlace()).left);
    await eventually("the editor, or none", async () => (await isShown()) === (windowState === "normal"));
  }
  await press("!", 49, "!");
  await eventually("more of the draft", async () => (await last("annotation-draft-change")).body === "波!");
});

it("keeps what was written when the page goes, in a field of the Control UI", async () => {
  const page = await embedded(new RegExp(`^${url}$`));
  await page.run("document.querySelector('my-box').remove()");
  await ui.until("document.querySelector('#note')?.value === '波!'");
  await ui.until("document.activeElement.id === 'note'");
  await pressEnter();
  await ui.until("document.querySelectorAll('.notes li').length === 3");
});

it("keeps what was written when a menu covers the page or the page is reloaded, and tells of which page a note is", async () => {
  const write = async (text: string) => {
    await startPointing();
    await pointAt(60, 30);
    await ui.send("Input.insertText", { text });
    await eventually("the draft", async () => (await last("annotation-draft-change")).body === text);
  };
  await write("Redder");
  const page = await embedded(new RegExp(`^${url}$`));
  await page.run("document.title = 'old'");
  await press("F5", 116);
  await page.until("document.title === 'Tides'");
  await ui.until("document.activeElement.id === 'note' && document.activeElement.value === 'Redder'");
  await press("Escape", 27);

  await write("Bigger");
  // A user isn't quicker: the editor asks for the keyboard until it has surely got it.
  await ui.run("new Promise((resolve) => setTimeout(resolve, 300))");
  await ui.run("document.querySelector('[aria-label=More]').click()");
  await ui.until("document.querySelector('#note')?.value === 'Bigger'");
  expect(await ui.run("document.activeElement.role")).toBe("menuitem");
  await press("Escape", 27);
  await ui.until("!document.querySelector('[role=menu]') && document.activeElement.id === 'note'");
  await pressEnter();
  await ui.until("document.querySelectorAll('.notes li').length === 4");

  await openPage(`${url}?other`);
  await ui.run("document.querySelector('.notes li button').click()");
  await ui.until(`document.querySelector('.notes [role=status]')?.textContent.includes('${url}')`);
  await openPage(`${url}#top`);
  await ui.run("document.querySelector('.notes li button').click()");
  await ui.until("!document.querySelector('.notes [role=status]')");

  // A double click removes one note, and not the one that has moved up.
  await click(ui, "Remove this note", 2);
  expect(await ui.run("document.querySelectorAll('.notes li').length")).toBe(3);
  await openPage();
});

it("asks for what the user presses, and waits for the answer", async () => {
  await startPointing();
  const { selectionId } = await pointAt(60, 30);
  const { surfaceId = "" } = (await surfaces.all("annotation-selected")).at(-1) ?? {};
  const own = { version: 4, surfaceId, annotationId: "own" };
  const editor = await embedded(/^data:text\/html/);
  const show = async (initialBody: string, more: object = {}) => {
    const request = { ...own, selectionId, initialBody, ...more };
    expect(await surfaces.call("showArtifactAnnotationOverlay", request)).toEqual({ ok: true });
    await editor.until(
      `document.hasFocus() && document.querySelector("textarea").value === "${initialBody}"`,
    );
  };
  const type = async (key: string, modifiers = 0) => {
    const windowsVirtualKeyCode = key === "Enter" ? 13 : 27;
    const text = key === "Enter" ? "\r" : undefined;
    const event = { key, code: key, windowsVirtualKeyCode, text, modifiers, type: "keyDown" };
    await editor.send("Input.dispatchKeyEvent", event);
  };
  const asked = async (name: string) => {
    const all = await surfaces.all(`annotation-${name}`);
    return all.filter(({ detail }) => detail.annotationId === "own").map(({ detail }) => detail.body ?? null);
  };
  const [ctrl, shift] = [2, 8];

  await show("one");
  await type("Enter", ctrl);
  await type("Escape");
  await eventually("a cancel", async () => (await asked("cancel")).length === 1);
  expect([await asked("submit"), await asked("cancel")]).toEqual([["one"], [null]]);

  const editorState = { batchCount: 3, busy: false, action: "submit" };
  const isBusy = "document.querySelector('form').ariaBusy === 'true'";
  await show("two", { overlayEditorVersion: 2, editorState });
  await type("Enter", ctrl);
  await type("Enter", shift);
  expect(await editor.run("document.querySelector('#annotation-submit').title")).toBe("Add annotation (3)");
  await editor.run("document.querySelector('#annotation-submit').click()");
  await type("Escape");
  expect(await editor.run(isBusy)).toBe(true);
  const failed = { ...editorState, error: "Not saved" };
  await surfaces.call("updateArtifactAnnotationOverlay", { ...own, editorState: failed });
  await editor.until(`!(${isBusy}) && document.querySelector("[role=alert]").textContent === "Not saved"`);
  await type("Enter");
  await eventually("a record", async () => (await asked("record-current")).length === 1);
  const intents = [await asked("batch-submit"), await asked("record-current"), await asked("cancel")];
  expect(intents).toEqual([["two\n"], ["two\n"], [null]]);

  await show(" ", { overlayEditorVersion: 2, editorState });
  await type("Enter");
  await editor.until("document.querySelector('[role=alert]').textContent.includes('Describe')");
});

it("takes a note on a live preview, and finds its element again", async () => {
  await ui.run(`document.querySelector('[aria-label="New tab"]').click()`);
  await pressButton(ui, "A live preview");
  await eventually("the preview", async () => {
    const { pageState, url: address } = await last("navigation-state");
    return pageState === "ready" && address !== url;
  });
  const page = await embedded(/^http:\/\/p-/);
  const { x, y } = await page.run<{ x: number; y: number }>(
    "{ const { x, y } = document.querySelector('h1').getBoundingClientRect(); ({ x: x + 5, y: y + 5 }) }",
  );
  await startPointing();
  expect(await pointAt(x, y)).toMatchObject({ tagName: "h1" });
  await ui.send("Input.insertText", { text: "Shorter" });
  await saveAndGoOn();
  await page.run("document.body.style.height = '3000px', scrollTo(0, 2000)");
  await ui.run("document.querySelector('.notes li button').click()");
  await page.until("scrollY === 0");
});

it("gives a note back when its element goes, its page crashes, or the agent closes its tab", async () => {
  await ui.run(`document.querySelector('[aria-label="New tab"]').click()`);
  const address = `${url}?again`;
  await openPage(address);
  const page = () => embedded(/\?again$/);
  const isGivenBack = (text: string) =>
    ui.until(`document.querySelector('#note')?.value === '${text}' && document.activeElement.id === 'note'`);
  const write = async (text: string) => {
    await ui.send("Input.insertText", { text });
    await eventually("the draft", async () => (await last("annotation-draft-change")).body === text);
  };

  await startPointing();
  await pointAt(60, 160);
  await (await page()).run("document.querySelector('my-box').remove()");
  await isGivenBack("");
  await ui.send("Input.insertText", { text: "Why?" });
  await pressEnter();

  await startPointing();
  await pointAt(50, 50);
  await write("Higher");
  void (await page()).send("Page.crash").catch(() => {});
  await isGivenBack("Higher");
  await pressEnter();
  const before = await count("navigation-state");
  await pressButton(ui, "Try again");
  // The new page begins with an empty document.
  await eventually("the page again", async () => {
    const [state] = (await surfaces.all("navigation-state")).slice(before).slice(-1);
    const { pageState, title, url: shown } = state?.detail ?? {};
    return pageState === "ready" && title === "Tides" && shown === address;
  });

  await startPointing();
  await pointAt(50, 50);
  await write("Lower");
  const { sessionKey, targetRef } = await last("navigation-state");
  await browse(ui, { sessionKey, tool: "browser_tab", arguments: { tabAction: "close", targetRef } });
  await isGivenBack("Lower");
  await pressEnter();
  await ui.until("document.querySelectorAll('.notes li').length === 3");
});
