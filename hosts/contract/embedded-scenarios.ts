import assert from "node:assert/strict";
import {
  closedPort,
  failureOf,
  HOME,
  openView,
  openWindow,
  PAGE,
  type Scenario,
  serveSite,
  until,
} from "./kit.ts";

/** What the application does with the page of an embedded view, and hears from it. */
export const embeddedScenarios: readonly Scenario[] = [
  {
    name: "a page goes back and forward, also within a document, until its history is forgotten",
    async run(host) {
      const { view } = await openView(host, "history");
      const { page } = view;
      await page.load(`${HOME}second#part`);
      assert.equal(page.url, `${HOME}second#part`);
      await until(() => page.canGoBack, "the way back");
      page.goBack();
      await until(() => page.url === HOME && page.canGoForward, "the first document");

      const steps: unknown[] = [];
      page.navigatedInPage.listen(({ url }) => steps.push([url, page.canGoBack, page.canGoForward]));
      await host.deeds.follow(page, `${HOME}#part`);
      await until(() => steps.length > 0, "the step within the document");
      assert.deepEqual(steps, [[`${HOME}#part`, true, false]]);

      page.clearHistory();
      assert.equal(page.canGoBack, false);
      await host.deeds.recall(page);
      assert.deepEqual([page.canGoBack, page.url], [false, `${HOME}#part`]);
      page.close({ askPage: false });
    },
  },
  {
    name: "each step counts from where the one before leads, and a newer load takes their place",
    async run(host) {
      const { view } = await openView(host, "steps");
      const { page } = view;
      for (const path of ["a", "b", "c"]) await page.load(HOME + path);
      await until(() => page.canGoBack, "the way back");
      page.goBack();
      page.goBack();
      await until(() => page.url === `${HOME}a` && !page.isLoading, "the document before the last one");
      page.goForward();
      await page.load(`${HOME}d`);
      await host.deeds.recall(page);
      await until(() => !page.isLoading, "the end of the load");
      assert.deepEqual([page.url, page.canGoForward], [`${HOME}d`, false]);
      page.close({ askPage: false });
    },
  },
  {
    name: "nothing leads back to the empty document that a page began with, when it is forgotten in time",
    async run({ platform: { storages, views }, deeds }) {
      const storage = storages.openStorage("begun");
      await serveSite(storage);
      const { page } = views.createView({ ...PAGE, storage });
      await page.load("about:blank");
      const forget = page.loadFailed.listen(() => page.clearHistory());
      await failureOf(page.load(`http://127.0.0.1:${await closedPort()}/`));
      await until(() => !page.isLoading, "the engine's own page");
      assert.equal(page.canGoBack, false);
      forget();
      page.navigationCommitted.listen(() => page.clearHistory());
      await page.load(HOME);
      await deeds.recall(page);
      assert.deepEqual([page.canGoBack, page.canGoForward], [false, false]);
      page.close({ askPage: false });
    },
  },
  {
    name: "an embedded page keeps its own zoom wherever it goes",
    async run(host) {
      const { view, storage } = await openView(host, "zoomed");
      const other = host.platform.views.createView({ ...PAGE, storage });
      await other.page.load(HOME);
      view.page.zoom = 1.5;
      await view.page.load(`${HOME}on`);
      await view.page.load("about:blank");
      assert.deepEqual([view.page.zoom, other.page.zoom], [1.5, 1]);
      other.page.zoom = 9;
      assert.equal(other.page.zoom, 3);
      for (const { page } of [view, other]) page.close({ askPage: false });
    },
  },
  {
    name: "a search tells how much it has found and where it stands, goes round, and on in the next document",
    async run(host) {
      const { view } = await openView(host, "searched");
      const { page } = view;
      await page.load(`${HOME}words`);
      const results: unknown[] = [];
      page.findResult.listen(({ requestId, matches, activeMatch, final }) => {
        if (final) results.push([requestId, matches, activeMatch]);
      });
      const find = async (text: string, next?: "forward" | "backward") => {
        const requestId = page.find(text, next);
        await until(() => results.length > 0, "the search's result");
        return results
          .splice(0)
          .map((result) => [...(result as number[]).slice(1), (result as number[])[0] === requestId]);
      };
      assert.deepEqual(await find("word"), [[3, 1, true]]);
      assert.deepEqual(await find("word", "forward"), [[3, 2, true]]);
      assert.deepEqual(await find("word", "backward"), [[3, 1, true]]);
      assert.deepEqual(await find("word", "backward"), [[3, 3, true]]);
      assert.deepEqual(await find("another"), [[1, 1, true]]);
      assert.deepEqual(await find("nothing"), [[0, 0, true]]);

      const searchId = page.find("wor");
      // This comes so early that the engine may answer the search itself.
      page.find("wor", "forward");
      const hasFound = (count: number) =>
        results.some((result) => {
          const [requestId = 0, matches] = result as number[];
          return requestId >= searchId && matches === count;
        });
      await until(() => hasFound(3), "the answer to who goes on at once");
      await page.load(HOME);
      await until(() => hasFound(0), "the search in the next document");
      page.stopFind();
      page.close({ askPage: false });
    },
  },
  {
    name: "an embedded page asks for the whole screen, and its window stays as it is",
    async run(host) {
      const window = openWindow(host);
      await window.page.load(HOME);
      window.show();
      const { view } = await openView(host, "filling");
      window.addView(view);
      view.bounds = { x: 10, y: 10, width: 300, height: 200 };
      view.isVisible = true;
      const { bounds } = window;
      const changes: boolean[] = [];
      view.page.fullScreenChanged.listen(({ entered }) => changes.push(entered));
      for (const on of [true, false]) {
        await host.deeds.fillScreen(view.page, on);
        await until(() => changes.at(-1) === on, "the page's wish");
        assert.deepEqual([window.isFullScreen, window.bounds], [false, bounds]);
      }
      window.destroy();
    },
  },
  {
    name: "scripts of the application share the document with the page, and no variable",
    async run(host) {
      const { view } = await openView(host, "scripted");
      const { page } = view;
      const run = (code: string, world?: 1004 | 1005) => page.runScript(code, world);
      await run(`var mark = "the page's"; document.body.id = "shared"; 0`);
      await run(`var mark = "the application's"; 0`, 1004);
      assert.equal(await run("typeof mark + document.body.id", 1005), "undefinedshared");
      assert.equal(await run("mark", 1004), "the application's");
      assert.equal(await run("mark"), "the page's");
      assert.deepEqual(await run("Promise.resolve({ list: [1, null] })", 1004), { list: [1, null] });
      assert.match((await failureOf(run(`throw new Error("broken")`))).message, /broken|failed to execute/);
      page.close({ askPage: false });
    },
  },
  {
    name: "several users of one DevTools channel hear each only what is theirs",
    async run(host) {
      const { view } = await openView(host, "inspected");
      const { devTools } = view.page;
      devTools.attach("1.3");
      const heard = new Set<string | null>();
      devTools.message.listen(({ method, sessionId }) => {
        if (method === "Runtime.executionContextCreated") heard.add(sessionId);
      });
      const { targetInfo } = (await devTools.send("Target.getTargetInfo")) as {
        targetInfo: { targetId: string };
      };
      const { targetId } = targetInfo;
      const { sessionId } = (await devTools.send("Target.attachToTarget", { targetId, flatten: true })) as {
        sessionId: string;
      };
      await devTools.send("Runtime.enable", {}, sessionId);
      await until(() => heard.size > 0, "the news of the second user");
      assert.deepEqual([...heard], [sessionId]);
      await devTools.send("Target.detachFromTarget", { sessionId });
      await devTools.send("Runtime.enable");
      await until(() => heard.has(null), "the news of the first user");
      view.page.close({ askPage: false });
    },
  },
  {
    name: "the application's script in a page talks through a port, and lets the page ask and wait",
    async run(host) {
      const { ports, storages, views } = host.platform;
      const storage = storages.openStorage("talking");
      await serveSite(storage);
      const { page } = views.createView({ ...PAGE, script: "editor", storage });
      page.onQuestion(({ frame, value, reply }) => {
        const { text } = value as { readonly text: string };
        reply(frame.treeId === page.topFrame?.treeId ? `${text}!` : null);
      });
      await page.load(HOME);
      await host.deeds.begin(page);
      const long = "well ".repeat(8_000);
      assert.equal(await host.deeds.askTwice(page, long), `${long}${long}!`);

      const [own, theirs] = ports.createChannel();
      const heard: unknown[] = [];
      let ends = 0;
      own.message.listen(({ data }) => heard.push(data));
      own.closed.listen(() => ends++);
      page.sendPort("echo", "hello", theirs);
      own.post({ text: "early" });
      own.start();
      await until(() => heard.length === 2, "the page's answers");
      assert.deepEqual(heard, [{ begun: "hello" }, { heard: { text: "early" } }]);
      page.close({ askPage: false });
      await until(() => ends > 0, "the port's end");
      assert.equal(ends, 1);
    },
  },
  {
    name: "a press of the mouse is told before the page does anything about it",
    async run(host) {
      const { view } = await openView(host, "pressed");
      const { page } = view;
      const events: string[] = [];
      page.mousePressed.listen(() => events.push("mouse"));
      page.pressed.listen(() => events.push("press"));
      page.onWindowRequest(() => {
        events.push("window");
        return "refuse";
      });
      await host.deeds.pressToOpen(page, `${HOME}popup`);
      await until(() => events.includes("window"), "the page's wish");
      assert.deepEqual(events.slice(0, events.indexOf("window")).sort(), ["mouse", "press"]);
      page.close({ askPage: false });
    },
  },
  {
    name: "whoever holds a button of the mouse is heard, also the application, until it is up",
    async run(host) {
      const { view } = await openView(host, "dragged");
      const { page } = view;
      const events: string[] = [];
      page.mousePressed.listen(() => events.push("pressed"));
      page.mouseDragged.listen(() => events.push("dragged"));
      page.mouseReleased.listen(() => events.push("released"));
      await host.deeds.drag(page);
      await until(() => events.includes("released"), "the release");
      assert.deepEqual(events, ["pressed", "dragged", "released"]);
      page.close({ askPage: false });
    },
  },
];
