import assert from "node:assert/strict";
import { HOME, openView, PAGE, type Scenario, serveSite, until } from "./kit.ts";

/** What the application does with the page of an embedded view, and hears from it. */
export const embeddedScenarios: readonly Scenario[] = [
  {
    name: "a page goes back and forward, also within a document, until its history is forgotten",
    async run(host) {
      const { view } = await openView(host, "history");
      const { page } = view;
      await page.load(`${HOME}second`);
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
    name: "nothing leads back to the empty document that a page began with, when it is forgotten in time",
    async run({ platform: { storages, views }, deeds }) {
      const storage = storages.openStorage("begun");
      await serveSite(storage);
      const { page } = views.createView({ ...PAGE, storage });
      await page.load("about:blank");
      page.navigationCommitted.listen(() => page.clearHistory());
      await page.load(HOME);
      await deeds.recall(page);
      assert.deepEqual([page.canGoBack, page.canGoForward], [false, false]);
      page.close({ askPage: false });
    },
  },
];
