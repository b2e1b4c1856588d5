/*
 * Checks `Connection` and its browser session over two in-memory streams, with the test playing
 * the browser. What `say` writes arrives as the browser's messages, and `input` carries the
 * commands that go out. The cases cover the order of answers and events, the cutting of huge
 * uploads, and which commands are repeated while a page has no document.
 */
import { PassThrough } from "node:stream";
import { expect, it } from "vitest";
import { Connection } from "./protocol.ts";

function connect() {
  const output = new PassThrough();
  const input = new PassThrough();
  const connection = new Connection(input, output, () => {});
  const say = (...messages: string[]) => output.write(messages.map((message) => `${message}\0`).join(""));
  return { browser: connection.browser, input, say };
}

it("settles an answer before the event that came right behind it, all in one piece", async () => {
  const { browser, say } = connect();
  const order: string[] = [];
  browser.on("Target.targetDestroyed", ({ targetId }) => order.push(`${targetId} gone`));
  const asked = browser.send("Browser.getVersion").then(async ({ product }) => {
    // One more turn of the promise queue, as a real caller may need. The answer must still come
    // before the next event.
    await null;
    order.push(product);
  });
  const gone = (targetId: string) =>
    JSON.stringify({ method: "Target.targetDestroyed", params: { targetId } });
  say(gone("first"), `{"id":1,"result":{"product":"answer"}}`, gone("second"));
  await asked;
  await new Promise((resolve) => setImmediate(resolve));
  expect(order).toEqual(["first gone", "answer", "second gone"]);
});

it("hears of a request without its upload when that is huge", async () => {
  const { browser, say } = connect();
  const held = new Promise((resolve) => browser.on("Fetch.requestPaused", resolve));
  // Looks like a field of its own and has backslashes before a quote, to mislead the search for
  // the closing quote. Each zero becomes six bytes in JSON, so the message far exceeds `LARGE`.
  const body = `\\"postData":"${"\\".repeat(3)}"`.padEnd(9_000_000, "\0");
  const request = { url: "http://site/", postData: body, method: "POST", postDataEntries: [{ bytes: body }] };
  say(JSON.stringify({ method: "Fetch.requestPaused", params: { request, requestId: "7" } }));
  expect(await held).toEqual({
    request: { url: "http://site/", postData: "", method: "POST", postDataEntries: [{ bytes: "" }] },
    requestId: "7",
  });
});

it("closes and draws a page also when its next document is long in coming, but doesn't stop that one", async () => {
  const { browser, input, say } = connect();
  const error = { message: "Not attached to an active page" };
  let isThere = false;
  input.on("data", (text) => {
    const { id } = JSON.parse(String(text).slice(0, -1));
    say(JSON.stringify(isThere ? { id, result: {} } : { id, error }));
  });
  // Not awaited yet: neither can succeed before `isThere` changes.
  const wanted = Promise.all([browser.send("Page.close"), browser.send("Page.startScreencast")]);
  // Gives up after 50 repeats, 10 ms apart, while the two above may go on for 6000.
  await expect(browser.send("Page.stopLoading")).rejects.toThrow(error.message);
  isThere = true;
  expect(await wanted).toEqual([{}, {}]);
});
