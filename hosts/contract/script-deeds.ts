import type { Page } from "../../app/platform/pages.ts";
import type { Deeds, WebAnswer } from "./deeds.ts";

/** For hosts with real pages: everything is done by script, and keys by the DevTools channel. */
export const scriptDeeds: Omit<Deeds, "decide"> = {
  async call(page, operation, ...arguments_) {
    const answer = await run(
      page,
      `pellowmarshDesktop[${json(operation)}](...${json(arguments_)})
        .then((value) => ({ value }), (error) => ({ message: error.message }))`,
    );
    if (isRecord(answer) && "message" in answer) throw new Error(String(answer.message));
    return isRecord(answer) ? answer.value : answer;
  },

  async callWithBuffer(page, operation, kind, size) {
    return run(
      page,
      `{
        const bytes = new Uint8Array(${size}).map((_, index) => index % 251);
        const { buffer } = bytes;
        pellowmarshDesktop[${json(operation)}](${kind === "ArrayBuffer" ? "buffer" : `new ${kind}(buffer)`});
      }`,
    );
  },

  async subscribe(page, subscription) {
    const name = json(`heard ${subscription}`);
    await run(
      page,
      `window[${name}] = []; pellowmarshDesktop[${json(subscription)}]((data) => window[${name}].push(data)); 0`,
    );
    return async () => {
      const heard = await run(page, `window[${name}]`);
      return Array.isArray(heard) ? heard : [];
    };
  },

  async answerQuitDialog(page, answer) {
    await run(page, `pellowmarshDesktop.quitDialogRespond(${json(answer)}); 0`);
  },

  async hasBridge(page, frame) {
    const owner = frame === "top" ? "window" : "frames[0]";
    return (await run(page, `typeof ${owner}.pellowmarshDesktop === "object"`)) === true;
  },

  async follow(page, url) {
    await run(page, `setTimeout(() => { location.href = ${json(url)}; }); 0`);
  },

  async sendAway(page, url) {
    await embed(page, `top.location = ${json(url)}`);
  },

  async mayNotify(page, who) {
    if (who === "page") return (await run(page, "Notification.permission")) === "granted";
    const told = run(
      page,
      `new Promise((resolve) => addEventListener("message", ({ data }) => resolve(data), { once: true }))`,
    );
    await embed(page, `top.postMessage(Notification.permission, "*")`);
    return (await told) === "granted";
  },

  async askToNotify(page) {
    return (await run(page, "Notification.requestPermission()")) === "granted";
  },

  async askForDevice(page) {
    await run(page, "navigator.usb.requestDevice({ filters: [] }).catch(() => {}); 0");
  },

  async askAsStranger(page, path) {
    await embed(page, `fetch(${json(path)})`);
  },

  async openWindow(page, url) {
    await run(page, `window.open(${json(url)}, "_blank"); 0`);
  },

  async pressToOpen(page, url) {
    await run(page, `addEventListener("mousedown", () => open(${json(url)}, "_blank")); 0`);
    if (!page.devTools.isAttached) page.devTools.attach("1.3");
    const common = { x: 5, y: 5, button: "left", clickCount: 1 };
    for (const type of ["mousePressed", "mouseReleased"]) {
      await page.devTools.send("Input.dispatchMouseEvent", { type, ...common });
    }
  },

  async drag(page) {
    if (!page.devTools.isAttached) page.devTools.attach("1.3");
    const events = ["mousePressed", "mouseMoved", "mouseReleased"].map((type, index) => {
      const buttons = type === "mouseReleased" ? 0 : 1;
      const event = { type, x: 5 + index, y: 5, button: "left", buttons, clickCount: 1 };
      return page.devTools.send("Input.dispatchMouseEvent", event);
    });
    // A page that nobody sees takes its time over a movement, unless something follows.
    await Promise.all(events);
  },

  async sendForm(page, path, field) {
    await run(
      page,
      `{
        const form = Object.assign(document.createElement("form"), { method: "post", target: "_blank" });
        form.action = ${json(path)};
        form.append(Object.assign(document.createElement("input"), { name: "field", value: ${json(field)} }));
        document.body.append(form);
        form.submit();
      } 0`,
    );
  },

  async read(page) {
    return String(await run(page, "document.body.innerText"));
  },

  async wantToStay(page) {
    await run(page, `addEventListener("beforeunload", (event) => event.preventDefault()); 0`);
    // An engine asks only where somebody has used the page.
    await scriptDeeds.press(page, "x");
  },

  async press(page, key) {
    await run(
      page,
      `window.keys = []; addEventListener("keydown", (event) => window.keys.push(event.key)); 0`,
    );
    const isAttachedHere = !page.devTools.isAttached;
    if (isAttachedHere) page.devTools.attach("1.3");
    const code = `Key${key.toUpperCase()}`;
    const windowsVirtualKeyCode = key.toUpperCase().charCodeAt(0);
    // Without the second code, an engine takes the press for the page's own affair.
    const codes = { windowsVirtualKeyCode, nativeVirtualKeyCode: windowsVirtualKeyCode };
    const common = { key, code, ...codes, modifiers: 2 };
    await page.devTools.send("Input.dispatchKeyEvent", { type: "rawKeyDown", ...common });
    await page.devTools.send("Input.dispatchKeyEvent", { type: "keyUp", ...common });
    if (isAttachedHere) page.devTools.detach();
    const keys = await run(page, "window.keys");
    return Array.isArray(keys) && keys.includes(key);
  },

  async post(page, path, body) {
    const answer = await run(
      page,
      `fetch(${json(path)}, { method: "POST", body: ${json(body)} })
        .then(async (response) => ({ status: response.status, text: await response.text() }))`,
    );
    if (!isRecord(answer)) throw new Error("The page's request has no answer.");
    return { status: Number(answer.status), text: String(answer.text) };
  },

  async get(page, url) {
    const answer = await run(
      page,
      `fetch(${json(url)}).then(async (response) => ({
        status: response.status,
        text: await response.text(),
        headers: Object.fromEntries(response.headers),
      }), () => null)`,
    );
    return answer as WebAnswer | null;
  },

  async saveWhenLeft(page, url) {
    await run(page, `addEventListener("pagehide", () => navigator.sendBeacon(${json(url)}, "draft")); 0`);
  },

  async connect(page, url) {
    const isOpen = await run(
      page,
      `new Promise((resolve) => {
        const socket = new WebSocket(${json(url)});
        socket.onopen = () => resolve(true);
        socket.onclose = () => resolve(false);
      })`,
    );
    return isOpen === true;
  },

  async fillScreen(page, on) {
    if (!page.devTools.isAttached) page.devTools.attach("1.3");
    const expression = on ? "document.documentElement.requestFullscreen()" : "document.exitFullscreen()";
    await page.devTools.send("Runtime.evaluate", { expression, userGesture: true, awaitPromise: true });
  },

  async begin() {},

  async askTwice(page, text) {
    return run(page, `askTwice(${json(text)})`);
  },

  async remember(page, text) {
    await run(page, `localStorage.setItem("text", ${json(text)}); 0`);
  },

  async recall(page) {
    const text = await run(page, `localStorage.getItem("text")`);
    return typeof text === "string" ? text : null;
  },

  crash(page) {
    if (!page.devTools.isAttached) page.devTools.attach("1.3");
    // The page never answers this.
    page.devTools.send("Page.crash").catch(() => {});
  },
};

const run = (page: Page, code: string): Promise<unknown> => page.runScript(code);
const json = (value: unknown) => JSON.stringify(value);
/** Runs a script in a new frame that has no origin. */
const embed = (page: Page, code: string) =>
  run(
    page,
    `document.body.append(Object.assign(document.createElement("iframe"), {
      sandbox: "allow-scripts allow-top-navigation",
      srcdoc: ${json(`<script>${code}</script>`)},
    })); 0`,
  );
const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null;
