import { writeFile } from "node:fs/promises";
import { type Context, createContext, runInContext } from "node:vm";
import { exposeDesktopBridge } from "../../app/bridge/page/desktop-bridge.ts";
import type { Page } from "../../app/platform/pages.ts";
import type { Answers } from "../memory/answers.ts";
import { createMemoryPlatform, MemoryPage } from "../memory/host.ts";
import type { HostUnderTest } from "./deeds.ts";
import { describeHost } from "./describe-host.ts";
import { contractProgram } from "./page/program.ts";

describeHost("memory", async (): Promise<HostUnderTest> => {
  const host = createMemoryPlatform({ isReady: false });
  setImmediate(() => host.becomeReady());
  host.answers.load = async (url) => {
    const redirects: string[] = [];
    for (let next = url; ; redirects.push(next)) {
      const response = await fetch(next, { redirect: "manual" }).catch(() => null);
      if (!response) return { code: "ERR_CONNECTION_REFUSED", number: -102 };
      const { status, headers } = response;
      const location = headers.get("location");
      if (location === null) return { status, headers: Object.fromEntries(headers), redirects };
      next = new URL(location, next).href;
    }
  };
  host.answers.download = async (item) => {
    const parts: Uint8Array[] = [];
    try {
      for await (const part of (await fetch(item.url)).body ?? []) {
        parts.push(part);
        item.receivedBytes += part.length;
        item.progress.raise("progressing");
        if (item.isOver) return;
      }
      await writeFile(item.savePath, Buffer.concat(parts));
      item.end("completed");
    } catch {
      item.end("interrupted");
    }
  };

  host.answers.countMatches = (text, page) =>
    memory(page)
      .document.replace(/<title>.*<\/title>|<[^>]*>/g, "")
      .match(new RegExp(text, "gi"))?.length ?? 0;

  host.answers.runScript = runInWorlds();
  host.answers.devTools = (method, _parameters, page, sessionId) => {
    if (method === "Runtime.enable") {
      const message = { method: "Runtime.executionContextCreated", parameters: {}, sessionId };
      memory(page).devTools.message.raise(message);
    }
    return { targetInfo: { targetId: "page" }, sessionId: "second" };
  };

  const memory = (page: Page): MemoryPage => {
    if (page instanceof MemoryPage) return page;
    throw new Error("This page belongs to another host.");
  };
  /** Runs the page script in a frame, and answers the object that it exposed there. */
  const bridgeIn = (page: Page, where: "top" | "child" = "top") => {
    const own = memory(page);
    const top = own.topFrame;
    if (!top) throw new Error("The page is gone.");
    const { host: pageHost, exposed } = host.pageHost(
      own,
      where === "top" ? top : own.addFrame(`${own.url}child`),
    );
    if (own.options.script === "bridge") exposeDesktopBridge(pageHost);
    return exposed.pellowmarshDesktop;
  };
  const use = (page: Page, name: string, ...arguments_: unknown[]): unknown => {
    const member = bridgeIn(page)?.[name];
    if (typeof member !== "function") throw new Error(`The bridge has no "${name}".`);
    return member(...arguments_);
  };

  return {
    platform: host.platform,
    deeds: {
      call: async (page, operation, ...arguments_) => use(page, operation, ...arguments_),
      callWithBuffer: async (page, operation, kind, size) => {
        const { buffer } = new Uint8Array(size).map((_, index) => index % 251);
        return use(
          page,
          operation,
          kind === "ArrayBuffer" ? buffer : new (globalThis[kind] as typeof DataView)(buffer),
        );
      },
      subscribe: async (page, subscription) => {
        const heard: unknown[] = [];
        use(page, subscription, (data: unknown) => heard.push(data));
        return async () => heard;
      },
      answerQuitDialog: async (page, answer) => void use(page, "quitDialogRespond", answer),
      hasBridge: async (page, frame) => bridgeIn(page, frame) !== undefined,
      follow: async (page, url) => void memory(page).navigate(url),
      sendAway: async (page, url) => {
        const own = memory(page);
        own.navigate(url, { initiator: own.addFrame("about:srcdoc") });
      },
      mayNotify: async (page, who) => {
        const origin = who === "page" ? page.url : "";
        const about = { page, name: "notifications", origin, mediaType: null };
        return memory(page).storage.rules?.holdsPermission?.(about) ?? false;
      },
      askToNotify: async (page) => {
        const about = { page, name: "notifications", frameUrl: page.url, mediaTypes: [] };
        return (await memory(page).storage.rules?.asksPermission?.(about)) ?? false;
      },
      askForDevice: async (page) => {
        memory(page).storage.rules?.deviceRefused?.({ device: "usb", page, url: page.url });
      },
      askAsStranger: async (page, path) => {
        const request = new Request(new URL(path, page.url), { headers: { origin: "null" } });
        await memory(page).storage.answer(request);
      },
      openWindow: async (page, url) => void memory(page).openWindow(url),
      pressToOpen: async (page, url) => {
        memory(page).click();
        memory(page).openWindow(url);
      },
      drag: async (page) => {
        const { mouseDragged, mousePressed, mouseReleased } = memory(page);
        for (const signal of [mousePressed, mouseDragged, mouseReleased]) signal.raise();
      },
      sendForm: async (page, path, field) => {
        const body = new TextEncoder().encode(`field=${field}`);
        const url = new URL(path, page.url).href;
        memory(page).openWindow(url, { form: { contentType: "application/x-www-form-urlencoded", body } });
      },
      read: async (page) => memory(page).document,
      decide: (answer) => {
        host.answers.leavesPage = () => answer === "leave";
      },
      wantToStay: async (page) => {
        memory(page).wantsToStay = true;
      },
      press: async (page, key) => memory(page).press(key),
      post: async (page, path, body) => {
        const request = new Request(new URL(path, page.url), {
          method: "POST",
          body,
          headers: { origin: page.url.replace(/(?<=\w)\/$/, "") },
        });
        const response = await memory(page).storage.answer(request);
        return { status: response.status, text: await response.text() };
      },
      get: async (page, url) => {
        const response = await memory(page).get(url);
        if (!response) return null;
        const { status, headers } = response;
        return { status, text: await response.text(), headers: Object.fromEntries(headers) };
      },
      saveWhenLeft: async (page, url) => void page.destroyed.listen(() => fetch(url)),
      connect: (page, url) => memory(page).connect(url),
      fillScreen: async (page, on) => memory(page).fullScreenChanged.raise({ entered: on }),
      begin: async (page) => {
        const top = memory(page).topFrame;
        if (top) contractProgram.run(host.pageHost(memory(page), top).host);
      },
      askTwice: async (page, text) => memory(page).ask({ text: text + text }),
      remember: async (page, text) => void memory(page).storage.data.set("text", text),
      recall: async (page) => memory(page).storage.data.get("text") ?? null,
      crash: (page) => memory(page).crash(),
    },
    end: async () => {},
  };
});

/** Scripts run without a page, but with a document that all worlds of one page share. */
function runInWorlds(): Answers["runScript"] {
  const documents = new Map<Page, object>();
  const worlds = new Map<string, Context>();
  return (code, page, world) => {
    const document = documents.get(page) ?? { body: {} };
    documents.set(page, document);
    const name = `${page.id} ${world}`;
    const context = worlds.get(name) ?? createContext({ document });
    worlds.set(name, context);
    try {
      return runInContext(code, context);
    } catch (error) {
      throw new Error(String(error));
    }
  };
}
