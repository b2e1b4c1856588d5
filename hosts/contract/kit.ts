import assert from "node:assert/strict";
import { createServer, type Server } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import type { Page } from "../../app/platform/pages.ts";
import type { Storage } from "../../app/platform/storage.ts";
import type { AppWindow } from "../../app/platform/windows.ts";
import type { HostUnderTest } from "./deeds.ts";

/** A promise that the application relies on, played on a host that is ready. It throws when the host breaks it. */
export interface Scenario {
  readonly name: string;
  run(host: HostUnderTest): Promise<void>;
}

export const HOME = "pellowmarsh-app://desktop/";
export const PAGE = { devTools: true, dialogs: "on", spellCheck: true } as const;

/** Takes a host from its start to ready, as an application does. The page's operations used here answer from then on. */
export async function prepare({ platform }: HostUnderTest, userDataDir: string): Promise<void> {
  platform.schemes.declareSchemes(["pellowmarsh-app", "pellowmarsh-artifact"]);
  platform.application.setUserDataDir(userDataDir);
  assert.equal(platform.application.userDataDir, userDataDir);
  assert.equal(platform.instance.requestInstanceLock(), true);
  await platform.application.whenReady();
  platform.bridge.handle("saveArtifact", ({ page, frame }, payload) => ({
    payload,
    page: page.id,
    frame: frame?.treeId,
    url: frame?.url,
  }));
  platform.bridge.handle("openArtifact", async () => {
    throw new Error("Untrusted request: “no”.");
  });
  const { mainStorage } = platform.storages;
  mainStorage.setRules({
    holdsPermission: ({ name, origin }) => mayNotify(name, origin),
    asksPermission: async ({ name, frameUrl }) => mayNotify(name, frameUrl),
    download: () => {},
  });
  await serveSite(mainStorage);
}

const mayNotify = (name: string, address: string) =>
  name === "notifications" && address.startsWith("pellowmarsh-app://desktop");

/** A small site: `/framed` holds a frame, `/words` some text, `/echo` tells what arrived, `/never` does not answer. */
export function serveSite(storage: Storage): Promise<void> {
  return storage.serve("pellowmarsh-app", async (request) => {
    const { pathname } = new URL(request.url);
    if (pathname === "/echo") {
      const seen = [request.method, request.headers.get("origin"), await request.text()];
      return new Response(seen.join(" "), { status: 201 });
    }
    if (pathname === "/never") return new Promise(() => {});
    const frame = pathname === "/framed" ? `<iframe src="/child"></iframe>` : "";
    const text = pathname === "/words" ? "<p>One word and an<b>oth</b>er Wo<i>r</i>d.<p>A sword." : "";
    return new Response(`<!doctype html><title>${pathname}</title>${frame}${text}`, {
      headers: { "content-type": "text/html" },
    });
  });
}

/** Returns when the page has answered: whatever was under way in it before has had its turn. */
export async function roundTrip({ deeds }: HostUnderTest, page: Page): Promise<void> {
  await deeds.call(page, "saveArtifact", "still there");
}

export function openWindow({ platform }: HostUnderTest): AppWindow {
  return platform.windows.createWindow({
    size: { width: 800, height: 600 },
    title: "Contract",
    page: { ...PAGE, script: "bridge" },
  });
}

/** A view of a storage of its own, which serves the site too. */
export async function openView({ platform: { views, storages } }: HostUnderTest, name: string) {
  const storage = storages.openStorage(name);
  await serveSite(storage);
  const view = views.createView({ ...PAGE, storage });
  await view.page.load(HOME);
  return { view, storage };
}

/** Waits for what a host may deliver a moment later; on a busy machine, with a whole browser in it, that can be long. */
export async function until(isTrue: () => boolean | Promise<boolean>, what: string): Promise<void> {
  for (let tries = 0; !(await isTrue()); tries++) {
    if (tries > 3000) throw new Error(`In vain waited for ${what}.`);
    await wait(20);
  }
}

export async function failureOf(promise: Promise<unknown>): Promise<Error & { readonly code?: unknown }> {
  try {
    await promise;
  } catch (error) {
    if (error instanceof Error) return error;
  }
  throw new Error("This should have failed.");
}

/** The events of a page's loads, in the order in which they come. */
export function recordLoads(page: Page): string[] {
  const events: string[] = [];
  page.navigationStarted.listen(({ url }) => events.push(`started ${url}`));
  page.willNavigate.listen(({ url }) => events.push(`asked ${url}`));
  page.navigationCommitted.listen(({ url, status }) => events.push(`committed ${status} ${url}`));
  page.documentReady.listen(() => events.push("document"));
  page.loadFinished.listen(() => events.push("finished"));
  page.loadFailed.listen(({ code }) => events.push(`failed ${code}`));
  return events;
}

export async function listen(server: Server): Promise<number> {
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = server.address();
  if (address === null || typeof address === "string") throw new Error("No port is free.");
  return address.port;
}

/** A loopback port that nobody listens on. */
export async function closedPort(): Promise<number> {
  const server = createServer();
  const port = await listen(server);
  await new Promise((resolve) => server.close(resolve));
  return port;
}
