import assert from "node:assert/strict";
import { setTimeout as wait } from "node:timers/promises";
import { failureOf, HOME, openWindow, PAGE, type Scenario, until } from "./kit.ts";

/** Between a page and the application. */
export const bridgeScenarios: readonly Scenario[] = [
  {
    name: "a call over the bridge carries plain data and its sender, and fails with exactly the handler's message",
    async run(host) {
      const { page } = openWindow(host);
      await page.load(HOME);
      const sender = { page: page.id, frame: page.topFrame?.treeId };
      const payload = { text: "é\n", list: [1, true, null], inner: { a: -0.5 } };
      assert.deepEqual(await host.deeds.call(page, "saveArtifact", payload), {
        payload,
        ...sender,
        url: HOME,
      });
      const failure = await failureOf(host.deeds.call(page, "openArtifact", payload));
      assert.equal(failure.message, "Untrusted request: “no”.");

      const url = `${HOME}elsewhere`;
      await page.load(url);
      assert.deepEqual(await host.deeds.call(page, "saveArtifact", ""), { payload: "", ...sender, url });
      page.window?.destroy();
    },
  },
  {
    name: "every kind of buffer arrives whole, however large",
    async run(host) {
      const { page } = openWindow(host);
      await page.load(HOME);
      host.platform.bridge.handle("saveAttachment", (_sender, data) => {
        const kind = Object.prototype.toString.call(data).slice(8, -1);
        const bytes = ArrayBuffer.isView(data)
          ? new Uint8Array(data.buffer, data.byteOffset, data.byteLength)
          : new Uint8Array(data as ArrayBuffer);
        return [kind, bytes.length, bytes.every((byte, index) => byte === index % 251)];
      });
      for (const kind of ["ArrayBuffer", "DataView", "Uint8Array", "Float64Array"] as const) {
        for (const size of [0, 4_000, 20_000_000]) {
          const arrived = await host.deeds.callWithBuffer(page, "saveAttachment", kind, size);
          assert.deepEqual(arrived, [kind, size, true]);
        }
      }
      page.window?.destroy();
    },
  },
  {
    name: "messages to a page arrive in order, and its own message tells who sent it",
    async run(host) {
      const { page } = openWindow(host);
      const answers: unknown[] = [];
      host.platform.bridge.hear("quitDialogRespond", (sender, value) => {
        answers.push([sender.page === page, value]);
      });
      page.send("onBootStatus", "dropped: nobody listens");
      await page.load(HOME);
      const heard = await host.deeds.subscribe(page, "onBootStatus");
      for (let number = 1; number <= 3; number++) page.send("onBootStatus", { number });
      const expected = [{ number: 1 }, { number: 2 }, { number: 3 }];
      for (let tries = 0; tries < 3000 && (await heard()).length < 3; tries++) await wait(20);
      assert.deepEqual(await heard(), expected);

      await host.deeds.answerQuitDialog(page, "cancel");
      await until(() => answers.length > 0, "the page's message");
      assert.deepEqual(answers, [[true, "cancel"]]);
      page.window?.destroy();
    },
  },
  {
    name: "only the top frame gets a bridge, and a window without a script has none",
    async run(host) {
      const { page } = openWindow(host);
      await page.load(`${HOME}framed`);
      assert.equal(await host.deeds.hasBridge(page, "top"), true);
      assert.equal(await host.deeds.hasBridge(page, "child"), false);
      page.window?.destroy();

      const plain = host.platform.windows.createWindow({ size: { width: 400, height: 300 }, page: PAGE });
      await plain.page.load(HOME);
      assert.equal(await host.deeds.hasBridge(plain.page, "top"), false);
      plain.destroy();
    },
  },
];
