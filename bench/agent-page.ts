/*
 * Starts a loopback server and a headless host, and opens each page twice, in two hidden-tab
 * measurements that share one window and one storage. The client alone and the agent's driver
 * answer objects with the same look and click, so the loop at the end tells them apart by
 * position: 0 is the client, 1 the driver. In each round the look comes before the click, because
 * the driver clicks with the reference that its look has stored. The medians are taken after the
 * last round.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { chromium } from "playwright-core";
import { createBrowserCompanions } from "../app/browser/browser-companions.ts";
import type { BrowserRun } from "../app/browser/driver/page-driver.ts";
import { RendererTransport } from "../app/browser/driver/renderer-transport.ts";
import { NOBODY } from "../app/browser/testing.ts";
import { systemClock } from "../app/core/clock.ts";
import { createChromiumPlatform } from "../hosts/chromium/host.ts";

/**
 * One look at a page and one click in it: by the automation client alone, and by the agent's driver, in turns. The tab is hidden,
 * so no visible mouse travels. Prints a line for each page: its name, both medians of the look and of the click in milliseconds,
 * and how many characters there were to read.
 */
const [, , userDataDir, rounds] = process.argv;

/**
 * Array.from passes an undefined value and the index, so the rows run from 0 to 399. Cells and
 * rows have no end tags: the HTML parser closes each where the next begins.
 */
const row = (_: unknown, number: number) =>
  `<tr><td>${number}<td><a href="/${number}">Member ${number}</a><td>since 20${number % 90}<td><button>Remove</button>`;
const table = `<table>${Array.from({ length: 400 }, row).join("")}</table>`;
/**
 * A key is at once the path to load and the first word of the printed line, so it must not contain
 * a space. The second page has 1250 times 4 elements, 5000 in all.
 */
const pages: Readonly<Record<string, string>> = {
  rows: `<form><label>Name <input></label></form>${table}`,
  elements: "<div><p>Some <b>words</b> of <i>text</i></p></div>".repeat(1250),
};
// The agent's look waits for a page that shows nothing of a click.
const button = `<button onclick="sent.value++">Send</button><output id="sent">0</output>`;
const site = createServer(({ url = "" }, response) => {
  // The path /rows selects the key rows. The Send button stands before the page's own content, so
  // the first button in the document is not one that says Remove.
  const page = `<!doctype html><title>A page</title>${button}${pages[url.slice(1)]}`;
  response.setHeader("content-type", "text/html").end(page);
});
// Port 0 lets the system choose a free port, which is known only once the server listens.
await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
const origin = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;

const { platform } = createChromiumPlatform({ userDataDir, headless: true });
platform.instance.requestInstanceLock();
await platform.application.whenReady();
const options = { devTools: false, dialogs: "on", spellCheck: true } as const;
const window = platform.windows.createWindow({ size: { width: 1360, height: 900 }, page: options });
await window.page.load("data:text/html;charset=utf-8,<title>bench</title>");
const storage = platform.storages.openStorage("bench");

/**
 * Each reader gets a view of its own, so the clicks of one do not change the counter that the
 * other reads.
 */
async function open(name: string) {
  const view = platform.views.createView({ ...options, storage });
  view.bounds = { x: 0, y: 0, width: 960, height: 720 };
  window.addView(view);
  // Waking a page costs this host much, and the released one nothing.
  view.page.throttlesInBackground = false;
  await view.page.load(`${origin}/${name}`);
  return view.page;
}

async function clientAlone(name: string) {
  const contents = await open(name);
  const transport = new RendererTransport(contents);
  await transport.initialize();
  const client = await chromium.connectOverCDP(transport, { noDefaults: true });
  const [page] = client.contexts().flatMap((context) => context.pages());
  if (!page) throw new Error("The client sees no page.");
  return {
    async look() {
      // The screenshot belongs to the measured time, but only the text of the snapshot is counted
      // as characters.
      const text = await page.locator(":root").ariaSnapshot({ mode: "ai" });
      await page.screenshot({ scale: "css" });
      return text.length;
    },
    click: () => page.locator("button").first().click(),
  };
}

async function agent(name: string) {
  const contents = await open(name);
  const { createPageDriver } = createBrowserCompanions(systemClock);
  const driver = createPageDriver({ contents, isVisible: () => false, hostPrompt: null });
  // This run stays current: both generations are 0, the assertion does nothing, and nobody keeps
  // the controller that could abort the signal.
  const run: BrowserRun = {
    generation: 0,
    user: NOBODY,
    presentGeneration: () => 0,
    assertCurrent: () => {},
    signal: new AbortController().signal,
  };
  let ref = "";
  return {
    async look() {
      const { observation } = await driver.observe(run);
      // An unsteady page ends the whole run, so no time of a failed look gets into the median.
      if (observation.consistency !== "consistent") throw new Error("The page did not stand still.");
      ref = observation.refs.find((element) => element.name === "Send")?.ref ?? "";
      return JSON.stringify(observation).length;
    },
    click: () =>
      driver.act({ operation: "act", sessionKey: "bench", targetRef: "tab", action: "click", ref }, run),
  };
}

async function timed(times: number[], work: () => Promise<unknown>): Promise<void> {
  const startedAt = performance.now();
  await work();
  times.push(performance.now() - startedAt);
}

for (const name of Object.keys(pages)) {
  const both = [await clientAlone(name), await agent(name)];
  // Each reader needs an array of its own, since timed appends to it.
  const looks = both.map((): number[] => []);
  const clicks = both.map((): number[] => []);
  const characters: number[] = [];
  for (let round = 0; round < Number(rounds); round++) {
    for (const [index, { click, look }] of both.entries()) {
      await timed(looks[index] ?? [], async () => {
        characters[index] = await look();
      });
      await timed(clicks[index] ?? [], click);
    }
  }
  // Numbers need the comparator, as the default order is that of strings. With 15 rounds this
  // takes index 7, the eighth; with an even count, the upper of the middle two.
  const median = (times: number[]) => Math.round(times.sort((a, b) => a - b)[times.length >> 1] ?? 0);
  // The order is a contract with bench/main.ts, which reads by position: client before driver for
  // looks, then clicks, then characters of the last round.
  console.log(name, ...looks.map(median), ...clicks.map(median), ...characters);
}
platform.application.exitNow(0);
