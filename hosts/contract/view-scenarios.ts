import assert from "node:assert/strict";
import type { View } from "../../app/platform/views.ts";
import { failureOf, HOME, openView, openWindow, PAGE, type Scenario, serveSite, until } from "./kit.ts";

/** Embedded views, their storages and popups. */
export const viewScenarios: readonly Scenario[] = [
  {
    name: "the DevTools channel of a view comes and goes without harm to its page",
    async run(host) {
      const { view } = await openView(host, "watched");
      const { devTools } = view.page;
      let ends = 0;
      devTools.detached.listen(() => ends++);
      for (const times of [1, 2]) {
        devTools.attach("1.3");
        assert.equal(devTools.isAttached, true);
        await devTools.send("Runtime.evaluate", { expression: "1" });
        devTools.detach();
        await until(() => ends === times, "the channel's end");
        assert.equal(devTools.isAttached, false);
        await failureOf(devTools.send("Runtime.evaluate", { expression: "1" }));
      }
      await view.page.load(`${HOME}on`);
      view.page.close({ askPage: false });
    },
  },
  {
    name: "a popup becomes the view that the application makes, and outlives its opener",
    async run(host) {
      const { view: opener, storage } = await openView(host, "popups");
      const url = `${HOME}popup`;
      const made: View[] = [];
      opener.page.onWindowRequest(() => (offer) => {
        const view = host.platform.views.createView({ ...PAGE, storage, offer });
        if (!offer.loads) setImmediate(() => view.page.load(url));
        made.push(view);
        return view;
      });
      await host.deeds.openWindow(opener.page, url);
      await until(() => made.some((view) => view.page.url === url), "the popup's page");
      assert.equal(made.length, 1);
      opener.page.close({ askPage: false });
      await until(() => opener.isDestroyed, "the opener's end");
      const [popup] = made;
      assert.equal(popup?.isDestroyed, false);
      await popup?.page.load(`${HOME}on`);
      popup?.page.close({ askPage: false });
    },
  },
  {
    name: "a form for a new window arrives there, whoever loads the address",
    async run(host) {
      const { view: opener, storage } = await openView(host, "forms");
      const url = `${HOME}echo`;
      let popup: View | null = null;
      const asked: unknown[] = [];
      opener.page.onWindowRequest(({ request, ...about }) => {
        asked.push([about.url, request?.form?.contentType]);
        return (offer) => {
          const view = host.platform.views.createView({ ...PAGE, storage, offer });
          // A popup whose page the engine has not made is loaded by the application.
          if (!offer.loads) setImmediate(() => view.page.load(url, request ?? undefined));
          popup = view;
          return view;
        };
      });
      await host.deeds.sendForm(opener.page, "/echo", "words");
      await until(() => popup?.page.url === url, "the popup's page");
      assert.deepEqual(asked, [[url, "application/x-www-form-urlencoded"]]);
      const { page } = popup ?? opener;
      await until(async () => /^POST .*field=words$/.test(await host.deeds.read(page)), "the form's answer");

      const body = new TextEncoder().encode("field=again");
      await page.load(url, { form: { contentType: "application/x-www-form-urlencoded", body } });
      assert.match(await host.deeds.read(page), /^POST .*field=again$/);
      for (const closing of [opener.page, page]) closing.close({ askPage: false });
    },
  },
  {
    name: "a page that wants to stay leaves only when its rule says so",
    async run(host) {
      const { view } = await openView(host, "staying");
      await host.deeds.wantToStay(view.page);
      let asked = 0;
      let answer: "leave" | "stay" = "stay";
      view.page.onUnloadRequest(() => {
        asked++;
        return answer;
      });
      view.page.close({ askPage: true });
      await until(() => asked === 1, "the question whether to leave");
      await host.deeds.recall(view.page);
      assert.equal(view.isDestroyed, false);
      answer = "leave";
      view.page.close({ askPage: true });
      await until(() => view.isDestroyed, "the view's end");
      assert.equal(asked, 2);
    },
  },
  {
    name: "the user decides whether to leave a page, and the application hears it before the page goes on",
    async run(host) {
      const { view } = await openView(host, "deciding");
      const { page } = view;
      const events: string[] = [];
      page.onUnloadRequest(() => ({
        title: "Leave this page?",
        message: "Changes may be lost.",
        stayButton: "Stay",
        leaveButton: "Leave",
        answered: (leaves) => events.push(leaves ? "leaves" : "stays"),
      }));
      page.navigationCommitted.listen(({ url }) => events.push(url));
      page.destroyed.listen(() => events.push("destroyed"));

      host.deeds.decide("stay");
      await host.deeds.wantToStay(page);
      assert.match(String((await failureOf(page.load(`${HOME}on`))).code), /^ERR_(ABORTED|FAILED)$/);
      // The engine has settled it when the page runs a script again.
      await host.deeds.recall(page);
      assert.equal(page.url, HOME);
      host.deeds.decide("leave");
      await page.load(`${HOME}on`);
      await host.deeds.wantToStay(page);
      page.close({ askPage: true });
      await until(() => view.isDestroyed, "the view's end");
      assert.deepEqual(events, ["stays", "leaves", `${HOME}on`, "leaves", "destroyed"]);
    },
  },
  {
    name: "two storages see nothing of each other, two views of one storage share it",
    async run(host) {
      const { views, storages } = host.platform;
      const [one, other] = [storages.openStorage("one"), storages.openStorage("other")];
      assert.equal(storages.openStorage("one"), one);
      await Promise.all([serveSite(one), serveSite(other)]);
      const made = [one, one, other].map((storage) => views.createView({ ...PAGE, storage }));
      for (const view of made) await view.page.load(HOME);
      const [first, second, third] = made.map((view) => view.page);
      assert.ok(first && second && third);
      await host.deeds.remember(first, "secret");
      assert.equal(await host.deeds.recall(second), "secret");
      assert.equal(await host.deeds.recall(third), null);

      one.stopServing("pellowmarsh-app");
      await failureOf(second.load(`${HOME}unserved`));
      await third.load(`${HOME}served`);
      for (const view of made) view.page.close({ askPage: false });
      await until(() => made.every((view) => view.isDestroyed), "the closed views");
    },
  },
  {
    name: "views lie in a window in the order in which they were added, and leave it whole",
    async run(host) {
      const window = openWindow(host);
      await window.page.load(HOME);
      window.show();
      const make = () =>
        host.platform.views.createView({ ...PAGE, storage: host.platform.storages.openStorage("views") });
      const [below, above] = [make(), make()];
      const bounds = { x: 10, y: 20, width: 300, height: 200 };
      below.bounds = bounds;
      assert.equal(below.isVisible, false);
      assert.equal(below.page.window, null);

      window.addView(below);
      window.addView(above);
      below.isVisible = true;
      assert.equal(below.page.window, window);
      assert.deepEqual(below.bounds, bounds);
      assert.deepEqual([...window.views], [below, above]);
      window.addView(below);
      assert.deepEqual([...window.views], [above, below]);

      window.removeView(below);
      assert.equal(below.page.window, null);
      assert.equal(below.isDestroyed, false);
      let ends = 0;
      above.page.destroyed.listen(() => ends++);
      above.page.close({ askPage: false });
      assert.equal(above.isDestroyed, false);
      await until(() => ends > 0, "the view's end");
      assert.equal(above.isDestroyed, true);
      assert.deepEqual([...window.views], []);
      below.page.close({ askPage: false });
      window.destroy();
    },
  },
];
