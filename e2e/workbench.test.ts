import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { hostname } from "node:os";
import { text } from "node:stream/consumers";
import { afterAll, beforeAll, expect, it } from "vitest";
import { connectedUi } from "./control-ui.ts";
import { DevToolsPage, eventually } from "./devtools-page.ts";
import { click } from "./hands.ts";
import { Desk, type RunningApplication } from "./running-application.ts";
import { Surfaces } from "./surfaces.ts";

/**
 * Tells its server when it is clicked. Its address decides whether it asks before it is left, sends an order at once, or tries to
 * reach other addresses.
 */
const PAGE = `<!doctype html><title>A page</title><form method="post" action="/ordered"><input name="item" value="tea"></form><a href="mailto:shop@site.test">Write to us</a><script>
  const { pathname, searchParams } = new URL(location.href);
  const tell = (what) => fetch("/told" + pathname + "?" + encodeURIComponent(what), { keepalive: true });
  onclick = () => tell("clicked");
  if (pathname === "/letter") addEventListener("beforeunload", (event) => event.preventDefault());
  if (pathname === "/shop") document.forms[0].submit();
  if (pathname === "/made") location.href = URL.createObjectURL(new Blob(["Made"], { type: "text/html" }));
  for (const address of searchParams.getAll("reach")) {
    const socket = () => new Promise((resolve, reject) => {
      Object.assign(new WebSocket(address.replace("http", "ws") + "/ws"), { onopen: resolve, onerror: reject });
    });
    for (const attempt of [() => fetch(address + "/healthz", { mode: "no-cors" }), socket]) {
      attempt().then(() => tell("reached " + address), () => tell("refused"));
    }
  }
</script>`;

/** A site in the world outside, which hears what its pages tell. */
class Site {
  readonly told: string[] = [];
  readonly orders: string[] = [];
  readonly #server: Server = createServer(async (request, response) => {
    const { method, url = "" } = request;
    if (url === "/mail") response.setHeader("location", "mailto:shop@site.test").statusCode = 302;
    if (method === "POST" && url === "/ordered") this.orders.push(await text(request));
    if (url.startsWith("/told")) this.told.push(decodeURIComponent(url.slice("/told".length)));
    response.setHeader("content-type", "text/html").end(PAGE);
  });

  async open(): Promise<void> {
    await new Promise<void>((resolve) => this.#server.listen(0, "127.0.0.1", resolve));
  }

  get origin(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  close(): void {
    this.#server.close();
    this.#server.closeAllConnections();
  }
}

const site = new Site();
let desk: Desk;
let application: RunningApplication;
let ui: DevToolsPage;
let surfaces: Surfaces;

beforeAll(async () => {
  desk = new Desk();
  await site.open();
  application = await desk.launch();
  ui = await connectedUi(application);
  surfaces = await Surfaces.of(ui);
});
afterAll(async () => {
  site.close();
  await desk.clear();
});

const call = (operation: string, request: unknown) => surfaces.call(operation, request);
const state = (surfaceId: string) => surfaces.state(surfaceId);
const place = (surfaceId: string, x: number) => surfaces.place(surfaceId, x);

const create = (surfaceId: string, path: string) =>
  call("createWorkbenchSurface", {
    version: 4,
    surfaceId,
    kind: "url-preview",
    payload: { url: site.origin + path, scopeId: "chat" },
  });

const act = (surfaceId: string, action: string, fields: object = {}) =>
  call("navigateWorkbenchSurface", { version: 4, surfaceId, action, ...fields });

/** The user clicks there until the page notices. */
function clickUntilTold(x: number, told: string): Promise<void> {
  const before = site.told.length;
  return surfaces.clickUntil(x, told, () => site.told.slice(before).includes(told));
}

it("opens a tab, moves it, goes back and forward in it, and shows one tab at a time", async () => {
  expect(await create("first", "/one")).toMatchObject({ ok: true });
  await place("first", 100);
  await clickUntilTold(200, "/one?clicked");
  await place("first", 600);
  await clickUntilTold(700, "/one?clicked");

  expect(await act("first", "navigate", { url: `${site.origin}/two` })).toEqual({ ok: true });
  await eventually("the way back", async () => (await state("first")).canGoBack);
  await act("first", "back");
  await eventually("the first page", async () => (await state("first")).url === `${site.origin}/one`);
  await eventually("nothing before it", async () => {
    const { canGoBack, canGoForward, pageState, title } = await state("first");
    return pageState === "ready" && title === "A page" && canGoForward && !canGoBack;
  });

  expect(await create("second", "/other")).toMatchObject({ ok: true });
  await place("second", 600);
  await clickUntilTold(700, "/other?clicked");
  await call("activateWorkbenchSurface", "first");
  await clickUntilTold(700, "/one?clicked");
});

it("keeps the gateway from every page, whatever it is called", async () => {
  const { port } = await ui.run<{ port: number }>("pellowmarshDesktop.getGatewayStatus()");
  const names = ["127.0.0.1", "localhost", "0.0.0.0", "127.1.2.3", "[::1]", "[::ffff:127.0.0.1]", "[::]"];
  const addresses = names.map((name) => `http://${name}:${port}`);
  for (const url of addresses) {
    expect(await act("first", "navigate", { url })).toMatchObject({ ok: false, code: "NAVIGATION_BLOCKED" });
  }
  // Many computers find themselves under their own name.
  addresses.push(`http://${hostname()}:${port}`);
  const query = addresses.map((address) => `reach=${encodeURIComponent(address)}`).join("&");
  await act("first", "navigate", { url: `${site.origin}/spy?${query}` });
  const answers = () => site.told.filter((told) => told.startsWith("/spy"));
  await eventually("all answers", () => answers().length === 2 * addresses.length);
  expect(new Set(answers())).toEqual(new Set(["/spy?refused"]));
});

it("shows an error in the place of a dead host, and goes on from there", async () => {
  const dead = new Site();
  await dead.open();
  const url = `${dead.origin}/`;
  dead.close();
  expect(await act("first", "navigate", { url })).toMatchObject({
    ok: false,
    code: "NAVIGATION_FAILED",
    navigationError: { url, code: "ERR_CONNECTION_REFUSED" },
  });
  expect(await state("first")).toMatchObject({ url, pageState: "navigation_failed" });
  expect(await act("first", "navigate", { url: `${site.origin}/again` })).toEqual({ ok: true });
  await clickUntilTold(700, "/again?clicked");
});

it("stays on its page when a server or the page itself leads out of the web", async () => {
  const before = await state("first");
  expect(await act("first", "navigate", { url: `${site.origin}/mail` })).toMatchObject({
    ok: false,
    message: "This address leads to another one, which tabs may not open.",
  });
  expect((await state("first")).url).toBe(before.url);
  await act("first", "navigate", { url: `${site.origin}/made` });
  const blocked = () => surfaces.told("first", "blocked-action");
  await eventually("the refusal of what the page has made", async () => (await blocked()).length > 1);
  expect((await blocked()).slice(-2)).toMatchObject([
    { action: "redirect", targetUrl: "mailto:shop@site.test" },
    { action: "navigation", targetUrl: expect.stringMatching(/^blob:/) },
  ]);
  await clickUntilTold(700, "/made?clicked");
});

async function answer(button: string): Promise<void> {
  const box = await application.page(/^about:blank/);
  await box.until("document.querySelector('button')");
  const found = `[...document.querySelectorAll("button")].find((one) => one.textContent === "${button}")`;
  await box.run(`void setTimeout(() => ${found}.click())`);
  await eventually("the end of the question", () => box.hasGone);
}

it("sends no form again before the user says so, and then with all that was in it", async () => {
  await act("first", "navigate", { url: `${site.origin}/shop` });
  await eventually("the order", async () => {
    const { pageState, url } = await state("first");
    return url === `${site.origin}/ordered` && pageState === "ready";
  });
  await act("first", "navigate", { url: `${site.origin}/again` });
  await act("first", "back");
  await eventually("the empty place of the order", async () => {
    const { canGoForward, pageState } = await state("first");
    return canGoForward && pageState === "navigation_failed";
  });
  const kept = act("first", "reload");
  await answer("Cancel");
  expect(await kept).toMatchObject({ ok: false, code: "NAVIGATION_CANCELLED" });
  expect(site.orders).toEqual(["item=tea"]);
  const sent = act("first", "reload");
  await answer("Send again");
  expect([await sent, site.orders]).toEqual([{ ok: true }, ["item=tea", "item=tea"]]);
});

it("lets the user stay on a page that asks before it is left", async () => {
  await act("first", "navigate", { url: `${site.origin}/letter` });
  await clickUntilTold(700, "/letter?clicked");
  // A link to write a mail doesn't leave the page, so there is only one question to answer.
  await click(await DevToolsPage.find(application.port + 1, /\/letter$/), "Write to us");
  await answer("Cancel");
  const closing = call("destroyWorkbenchSurface", "first");
  await answer("Stay");
  expect(await closing).toMatchObject({ ok: false, code: "CLOSE_CANCELLED" });
  await clickUntilTold(700, "/letter?clicked");
  const leaving = call("destroyWorkbenchSurface", "first");
  await answer("Leave");
  expect(await leaving).toEqual({ ok: true });
});

it("refuses a ninth tab until another one has closed", async () => {
  for (let tab = 2; tab <= 8; tab++)
    expect(await create(`tab-${tab}`, `/${tab}`)).toMatchObject({ ok: true });
  expect(await create("tab-9", "/9")).toMatchObject({ ok: false, code: "RESOURCE_LIMIT" });
  expect(await call("destroyWorkbenchSurface", "tab-8")).toEqual({ ok: true });
  expect(await create("tab-9", "/9")).toMatchObject({ ok: true });
});
