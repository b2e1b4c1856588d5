import { beforeEach, expect, it } from "vitest";
import { SITE, settle, TestWorkbench } from "../testing.ts";

let bench: TestWorkbench;
beforeEach(async () => {
  bench = new TestWorkbench();
  await bench.openTab("tab");
});

it("sends one command at a time, and waits for none longer than 5 s", async () => {
  const sent: string[] = [];
  bench.host.answers.devTools = (method) => {
    sent.push(method);
    return method === "Page.hangs" ? new Promise(() => {}) : { method };
  };
  const record = bench.record("tab");
  const send = (method: string, beforeSend?: () => void) =>
    record.channel.command(method, {}, beforeSend).catch((error: Error) => error.message);
  const tooLate = () => {
    throw new Error("Nobody wants to know any more.");
  };
  const answers = [send("Page.hangs"), send("DOM.late", tooLate), send("DOM.next")];
  await bench.clock.advance(4_999);
  expect(sent).toEqual(["Page.hangs"]);
  await bench.clock.advance(1);
  expect(await Promise.all(answers)).toEqual([
    "DOM inspector command timed out: Page.hangs",
    "Nobody wants to know any more.",
    { method: "DOM.next" },
  ]);
  expect(sent).toEqual(["Page.hangs", "DOM.next"]);
  bench.page("tab").devTools.end("replaced");
  expect(await send("DOM.gone")).toBe("The isolated DOM inspector is unavailable.");
});

it("ends the script of a page that hangs before the page is left, whoever waits for an answer of it", async () => {
  const page = bench.page("tab");
  const done: string[] = [];
  bench.host.answers.devTools = (method) => {
    done.push(method);
    return method === "Page.hangs" ? new Promise(() => {}) : {};
  };
  bench.host.answers.load = async (url) => {
    done.push(url);
    return { status: 200 };
  };
  const { channel } = bench.record("tab");
  channel.command("Page.hangs").catch(() => {});
  await settle();
  page.unresponsive.raise();
  expect(await bench.navigate("tab", "navigate", { url: `${SITE}away` })).toEqual({ ok: true });
  expect(done).toEqual(["Page.hangs", "Runtime.terminateExecution", "Runtime.evaluate", `${SITE}away`]);
});

it("gives a page 5 s to answer before it is left, unless it waits for an answer itself", async () => {
  const done: string[] = [];
  const { devTools } = bench.page("tab");
  /** The user has pressed the button twice that makes the page hang. */
  let scripts = 2;
  bench.host.answers.devTools = (method) => {
    if (method.startsWith("Runtime.")) done.push(method);
    if (method === "Runtime.terminateExecution") scripts -= 1;
    return method === "Runtime.evaluate" && scripts > 0 ? new Promise(() => {}) : {};
  };
  bench.host.answers.load = async (url) => {
    done.push(url);
    return { status: 200 };
  };
  const go = (path: string) => bench.navigate("tab", "navigate", { url: SITE + path });
  const given = [go("first"), go("second")];
  await bench.clock.advance(4_000);
  expect(bench.state("tab")).toMatchObject({ url: `${SITE}second`, loading: true });
  await bench.navigate("tab", "stop");
  // The user stays, and so does the page's script.
  await bench.clock.advance(10_000);
  expect((await Promise.all(given)).map(({ ok }) => ok)).toEqual([false, false]);
  expect(done).toEqual(["Runtime.evaluate", "Runtime.evaluate"]);

  done.length = 0;
  const third = go("third");
  // The page has been silent since the first time.
  for (const _ of [1, 2]) await bench.clock.advance(500);
  expect(await third).toEqual({ ok: true });
  const end = ["Runtime.evaluate", "Runtime.terminateExecution"];
  expect(done).toEqual([...end, ...end, "Runtime.evaluate", `${SITE}third`]);

  done.length = 0;
  devTools.message.raise({ method: "Page.javascriptDialogOpening", parameters: {}, sessionId: null });
  expect(await go("fourth")).toEqual({ ok: true });
  expect(done).toEqual([`${SITE}fourth`]);
});

it.each([
  ["navigate", { url: `${SITE}wanted` }, `${SITE}wanted`],
  ["reload", {}, `${SITE}here`],
  ["back", {}, SITE],
] as const)(
  "lets %s take the place of where a busy page goes by itself, which answers nothing more until it is there",
  async (action, fields, url) => {
    await bench.navigate("tab", "navigate", { url: `${SITE}here` });
    bench.host.answers.devTools = () => new Promise(() => {});
    bench.host.answers.load = async (address) =>
      address === `${SITE}away` ? new Promise(() => {}) : { status: 200 };
    const asked = bench.navigate("tab", action, fields);
    await settle();
    bench.page("tab").navigate(`${SITE}away`);
    expect(await asked).toEqual({ ok: true });
    await settle();
    expect(bench.state("tab")).toMatchObject({ url, loading: false, pageState: "ready" });
  },
);

it.each(["user", "agent"])(
  "leaves the user the way of a busy page that they went after an address of the %s",
  async (whose) => {
    bench.host.answers.devTools = () => new Promise(() => {});
    const request = { version: 4, surfaceId: "tab", action: "navigate", url: `${SITE}address` } as const;
    const signal = whose === "agent" ? new AbortController().signal : undefined;
    const page = bench.page("tab");
    if (whose === "agent") page.click();
    const asked = bench.manager.navigateSurface(request, { signal }).catch((error) => error);
    await settle();
    if (whose === "user") page.click();
    page.navigate(`${SITE}order`);
    expect(await asked).toMatchObject({ message: expect.stringContaining("replaced") });
    await settle();
    expect(bench.state("tab")).toMatchObject({ url: `${SITE}order`, loading: false, pageState: "ready" });
  },
);

it("tells when the engine takes the channel away, but not when the page or the surface ends", async () => {
  const lost = () =>
    bench.told("tab", "blocked-action").filter((detail) => JSON.stringify(detail).includes("picker"));
  await bench.manager.setArtifactAnnotationMode({ version: 4, surfaceId: "tab", enabled: true });
  bench.page("tab").devTools.end("");
  expect(lost()).toEqual([{ action: "annotation-picker", reason: "annotation-debugger-detached" }]);
  await settle();
  const ended = { enabled: false, reason: "debugger-detached" };
  expect(bench.told("tab", "annotation-picker-state").at(-1)).toMatchObject(ended);
  await bench.manager.destroySurface("tab");
  await bench.openTab("tab");
  bench.page("tab").devTools.end("target closed");
  await bench.openTab("tab");
  await bench.manager.destroySurface("tab", true);
  await settle();
  expect(lost()).toHaveLength(1);
});

it("ends an offline preview that has lost the guard on its channel", async () => {
  bench.host.answers.devTools = () => ({ result: { value: true } });
  await bench.createPreview("preview", "offline");
  bench.page("preview").devTools.end("replaced");
  expect(bench.told("preview", "error")).toEqual([
    { message: "The offline browser isolation guard stopped unexpectedly.", reason: "replaced" },
  ]);
  expect(bench.manager.surfaces.has("preview")).toBe(false);
});

it("keeps the agent's references when the page logs an error", () => {
  const { browserAnchors } = bench.record("tab");
  browserAnchors.set("e1", { objectId: "1", documentGeneration: 0 });
  const parameters = { type: "error" };
  bench
    .page("tab")
    .devTools.message.raise({ method: "Runtime.consoleAPICalled", parameters, sessionId: null });
  expect(bench.record("tab").browserRuntimeException).toBe(true);
  expect(browserAnchors.has("e1")).toBe(true);
});
