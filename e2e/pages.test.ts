import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { connectedUi, openView } from "./control-ui.ts";
import { type DevToolsPage, eventually } from "./devtools-page.ts";
import { Desk, type RunningApplication } from "./running-application.ts";

/** A stranger's page. Embedded in ours, it tries what it must not do, and tells its parent how that went. */
const STRANGER = `<!doctype html><title>stranger</title><script>
  const api = new URLSearchParams(location.search).get("origin") + "/api/companion/tasks";
  const body = "{}";
  const attempt = (action) => Promise.resolve().then(action).then(() => "answered", () => "failed");
  Promise.all([
    attempt(() => fetch(api, { method: "POST", mode: "no-cors", body })),
    attempt(() => fetch(api, { method: "POST", body })),
    navigator.sendBeacon(api, body),
  ]).then((requests) => top.postMessage({ requests, bridge: typeof pellowmarshDesktop }, "*"));
</script>`;

/** Another site. A request for "/never" gets no answer. */
class OtherSite {
  readonly asked: string[] = [];
  readonly #server: Server = createServer((request, response) => {
    const { url = "" } = request;
    this.asked.push(url);
    if (url === "/never") return;
    response.setHeader("content-type", "text/html");
    response.end(url.startsWith("/stranger") ? STRANGER : "<!doctype html><title>outside</title>");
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

describe("the main window's page", () => {
  const site = new OtherSite();
  let desk: Desk;
  let application: RunningApplication;
  let page: DevToolsPage;

  beforeAll(async () => {
    desk = new Desk();
    await site.open();
    application = await desk.launch();
    page = await connectedUi(application);
  });
  afterAll(async () => {
    site.close();
    await desk.clear();
  });

  it("speaks to the gateway as its owner, whatever it says itself", async () => {
    const body = "x".repeat(300_000);
    const answer = await page.run(`fetch("/api/companion/echo?a=%2F&b", {
      method: "PUT",
      headers: { authorization: "Bearer borrowed", "x-pellowmarsh-token": "borrowed", "x-other": "kept" },
      body: ${JSON.stringify(body)},
    }).then((answer) => answer.json())`);
    expect(answer).toMatchObject({
      method: "PUT",
      path: "/api/companion/echo?a=%2F&b",
      authorization: "owner",
      headers: { "x-other": "kept" },
      body: { bytes: body.length },
    });
    for (const name of ["x-pellowmarsh-token", "origin", "referer"]) {
      expect(answer).not.toHaveProperty(["headers", name]);
    }
  });

  it("receives every kind of answer whole", async () => {
    const read = (path: string) =>
      page.run(`fetch("/api/companion/${path}").then(async (answer) =>
        [answer.status, answer.redirected, new URL(answer.url).pathname, await answer.text()])`);
    expect(await read("gzip")).toEqual([
      200,
      false,
      "/api/companion/gzip",
      "This text came compressed.\n".repeat(100),
    ]);
    expect(await read("empty")).toEqual([204, false, "/api/companion/empty", ""]);
    expect(await read("redirect")).toEqual([
      200,
      true,
      "/api/companion/echo",
      expect.stringContaining('"authorization":"owner"'),
    ]);
    const stream = "chunk 1 of 3\nchunk 2 of 3\nchunk 3 of 3\n";
    expect(await read("stream?chunks=3&ms=10")).toEqual([200, false, "/api/companion/stream", stream]);
    // This answer would take hours, and its beginning is there at once.
    const first =
      await page.run(`fetch("/api/companion/stream?chunks=1000&ms=10000").then(async ({ body }) => {
      const reader = body.getReader();
      const { value } = await reader.read();
      await reader.cancel();
      return new TextDecoder().decode(value);
    })`);
    expect(first).toBe("chunk 1 of 1000\n");
  });

  it("lends nothing to a stranger's frame", async () => {
    desk.companions.setFaults([{ id: "heard", at: "gateway * /api/*", do: "delay", ms: 0 }]);
    const heard = () =>
      desk.companions.events().filter(({ event, id }) => event === "fault" && id === "heard");
    const told = await page.run(`new Promise((resolve) => {
      addEventListener("message", ({ data }) => resolve(data), { once: true });
      const frame = document.createElement("iframe");
      frame.src = "${site.origin}/stranger?origin=" + location.origin;
      document.body.append(frame);
    })`);
    // The first request did arrive, and was answered without asking the gateway.
    expect(told).toEqual({ requests: ["answered", "failed", true], bridge: "undefined" });
    await openView(page, "/health");
    await page.run("document.querySelector('#guard-frame').click()");
    await page.until("document.querySelector('[data-result=guard-frame]').textContent.startsWith('Refused')");
    expect(await page.run("fetch('/api/companion/empty').then(({ status }) => status)")).toBe(204);
    const calls = heard().map(({ at }) => at);
    expect(calls).toContain("gateway GET /api/companion/empty");
    expect(calls).not.toContain("gateway POST /api/companion/tasks");
  });

  it("runs workers and WebAssembly, but no text as code", async () => {
    await openView(page, "/health");
    const result = async (button: string) => {
      const text = `document.querySelector('[data-result=${button}]').textContent`;
      await page.run(`document.querySelector('#${button}').click()`);
      await page.until(text);
      return page.run(text);
    };
    expect(await result("guard-worker")).toBe("The worker answered 21.");
    expect(await result("guard-wasm")).toBe("WebAssembly says 42.");
    expect(await result("guard-eval")).toMatch(/^Refused: .*Content Security Policy/);
  });

  it("stays where it is when a link leads outside", async () => {
    await openView(page, "/health");
    await page.run("window.mark = 1");
    const click = (href: string, target = "") =>
      page.run(`{ const link = document.querySelector('#guard-link');
        link.href = "${href}"; link.target = "${target}"; link.click() }`);
    await click(`${site.origin}/link`);
    // A pop-up needs a true press, and each press opens one.
    const press = async (place: object) => {
      const button = { button: "left", clickCount: 1, ...place };
      for (const type of ["mousePressed", "mouseReleased"]) {
        await page.send("Input.dispatchMouseEvent", { type, ...button });
      }
    };
    await press({ x: 5, y: 5 });
    await click(`${site.origin}/popup`, "_blank");
    await click(`${site.origin}/unasked`, "_blank");
    // Ctrl sends the link into a tab of its own.
    const place = await page.run<{ x: number; y: number }>(`(() => {
      const link = document.querySelector("#guard-link");
      Object.assign(link, { href: "${site.origin}/sent", target: "" }).scrollIntoView();
      const { left, top } = link.getBoundingClientRect();
      return { x: left + 5, y: top + 5 };
    })()`);
    await press({ ...place, modifiers: 2 });
    await page.run("location.href = '/api/companion/page'");
    await page.run("location.href = 'data:text/html,gone'").catch(() => {});
    await eventually("all links outside", () =>
      ["/link", "/popup", "/sent"].every((path) => site.asked.includes(path)),
    );
    const api = await page.run("location.origin + '/api/companion/empty'");
    for (const address of [/\/link$/, /\/sent$/]) {
      const outside = await application.page(address);
      await outside.until("document.title === 'outside'");
      expect(await outside.run("typeof pellowmarshDesktop")).toBe("undefined");
      expect(
        await outside.run(`fetch("${api}", { mode: "no-cors" }).then(() => "answered", () => "failed")`),
      ).toBe("failed");
    }
    expect(await page.run("[window.mark, location.pathname]")).toEqual([1, "/health"]);
    expect(site.asked).not.toContain("/unasked");
    expect(site.asked.filter((path) => path === "/sent")).toHaveLength(1);
  });

  it("comes back when a page that it embeds sends the window away", async () => {
    const code = `open('${site.origin}/unasked'); top.location = 'about:blank'`;
    await page.run(`{ window.mark = 2;
      const frame = document.createElement("iframe");
      frame.sandbox = "allow-scripts allow-popups allow-top-navigation";
      frame.srcdoc = "<script>${code}</" + "script>";
      document.body.append(frame) }`);
    await page.until(
      "window.mark === undefined && document.querySelector('#pulse')?.textContent === 'Connected'",
    );
    expect(site.asked).not.toContain("/unasked");
  });
});

it("brings a crashed page back, but does not try for ever", async () => {
  const desk = new Desk();
  const site = new OtherSite();
  const logged = (event: string) => desk.log().filter((record) => record.event === event);
  try {
    await site.open();
    const application = await desk.launch();
    const page = await connectedUi(application);
    const crash = () => void page.send("Page.crash").catch(() => {});
    crash();
    await eventually("the page's return", () => logged("renderer_recovery_ready").length === 1);
    await page.until("document.querySelector('#pulse')?.textContent === 'Connected'");

    // From now on its documents never finish loading.
    await page.send("Page.enable");
    await page.send("Page.addScriptToEvaluateOnNewDocument", {
      source: `new Image().src = "${site.origin}/never"`,
    });
    for (let attempt = 1; attempt <= 3; attempt++) {
      crash();
      await eventually(`reload ${attempt}`, () => site.asked.length === attempt);
    }
    crash();
    await eventually("the end of the attempts", () => logged("renderer_recovery_exhausted").length === 1);
    expect(logged("renderer_recovery_scheduled").map(({ attempt }) => attempt)).toEqual([1, 1, 2, 3]);
    expect(await application.end("SIGTERM")).toBe(0);
  } finally {
    site.close();
    await desk.clear();
  }
});
