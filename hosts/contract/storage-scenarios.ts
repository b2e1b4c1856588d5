import assert from "node:assert/strict";
import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { DownloadItem, StorageRules } from "../../app/platform/storage.ts";
import { failureOf, PAGE, type Scenario, until } from "./kit.ts";
import { openSite } from "./site.ts";

/** What an opened storage does with the requests of its pages. */
export const storageScenarios: readonly Scenario[] = [
  {
    name: "every request, redirect and WebSocket of an opened storage meets its rules first",
    async run(host) {
      const asked: { id: number; path: string; kind: string; page: number | undefined }[] = [];
      const ended: string[] = [];
      const site = await openSite(
        host,
        "judged",
        () => ({
          async request({ id, url, kind, page, frame }) {
            const { pathname: path } = new URL(url);
            if (path === "/favicon.ico") return "cancel";
            asked.push({ id, path, kind, page: frame?.treeId === page?.topFrame?.treeId ? page?.id : -1 });
            // A rule may look things up first.
            await new Promise((resolve) => setTimeout(resolve, 50));
            return path.startsWith("/refused") ? "cancel" : "allow";
          },
          ended: ({ url, status, error }) => ended.push(`${new URL(url).pathname} ${status ?? error}`),
        }),
        (request, response) => {
          if (request.url === "/moved") response.writeHead(302, { location: "/refused" });
          response.end("fine");
        },
      );
      const { origin, page, storage } = site;
      const { get, connect } = host.deeds;
      assert.equal((await get(page, `${origin}/allowed`))?.text, "fine");
      assert.equal(await get(page, `${origin}/refused`), null);
      assert.equal(await get(page, `${origin}/moved`), null);
      const socket = origin.replace("http", "ws");
      assert.equal(await connect(page, `${socket}/live`), true);
      assert.equal(await connect(page, `${socket}/refused-live`), false);
      await until(() => ended.length >= 4, "the ends of the requests");

      const { id } = page;
      assert.deepEqual(
        asked.map(({ path, kind, page }) => [path, kind, page]),
        [
          ["/", "mainFrame", id],
          ["/allowed", "xhr", id],
          ["/refused", "xhr", id],
          ["/moved", "xhr", id],
          ["/refused", "xhr", id],
          ["/live", "webSocket", id],
          ["/refused-live", "webSocket", id],
        ],
      );
      const ids = asked.map((request) => request.id);
      assert.equal(ids[3], ids[4]);
      assert.equal(new Set(ids).size, ids.length - 1);
      const received = site.received.filter((path) => path !== "/live");
      assert.deepEqual(received, ["/", "/allowed", "/moved"]);
      const blocked = "net::ERR_BLOCKED_BY_CLIENT";
      assert.deepEqual(
        ended.filter((end) => !/live|favicon/.test(end)),
        ["/ 200", "/allowed 200", `/refused ${blocked}`, `/refused ${blocked}`],
      );

      const failure = await page.load(`${origin}/refused`).catch((error) => error.code);
      assert.equal(failure, "ERR_BLOCKED_BY_CLIENT");
      assert.throws(() => storage.setRules({}));
      site.close();
    },
  },
  {
    name: "the rule for headers changes what the page gets, and makes a download of a document",
    async run(host) {
      const downloaded: string[] = [];
      const site = await openSite(host, "headers", () => ({
        headers({ url, headers }) {
          if (url.endsWith("/file")) return { ...headers, "Content-Disposition": ["attachment"] };
          if (!url.endsWith("/changed")) return undefined;
          return { ...headers, "X-Own": ["one", "two"], "Content-Type": ["text/changed"] };
        },
        download(item) {
          downloaded.push(item.url);
          item.refuse();
        },
      }));
      const { origin, page } = site;
      const changed = await host.deeds.get(page, `${origin}/changed`);
      assert.equal(changed?.headers["x-own"], "one, two");
      assert.equal(changed?.headers["content-type"], "text/changed");
      assert.equal((await host.deeds.get(page, `${origin}/same`))?.headers["x-own"], undefined);
      await failureOf(page.load(`${origin}/file`));
      await until(() => downloaded.length > 0, "the download");
      assert.deepEqual([downloaded, page.url], [[`${origin}/file`], `${origin}/`]);
      site.close();
    },
  },
  {
    name: "a server's question for a password comes again after a wrong answer, and is remembered after the right one",
    async run(host) {
      const answers = [
        { user: "ada", password: "wrong" },
        { user: "ada", password: "right" },
      ];
      const asked: unknown[] = [];
      const right = `Basic ${Buffer.from("ada:right").toString("base64")}`;
      const site = await openSite(
        host,
        "closed",
        () => ({
          async login({ page, isProxy, scheme, host: server, port, realm }) {
            asked.push([page?.id, isProxy, scheme.toLowerCase(), `http://${server}:${port}`, realm]);
            return answers.shift() ?? null;
          },
        }),
        ({ url, headers }, response) => {
          const isOpen = headers.authorization === right && url !== "/other/closed";
          const realm = url === "/other/closed" ? "other" : "home";
          if (!isOpen) response.writeHead(401, { "www-authenticate": `Basic realm="${realm}"` });
          response.end(isOpen ? "secret" : "closed");
        },
      );
      const { origin, page } = site;
      assert.equal((await host.deeds.get(page, `${origin}/home/closed`))?.text, "secret");
      const question = [page.id, false, "basic", origin, "home"];
      assert.deepEqual(asked, [question, question]);
      assert.equal((await host.deeds.get(page, `${origin}/home/closed`))?.text, "secret");
      assert.equal(asked.length, 2);
      assert.equal((await host.deeds.get(page, `${origin}/other/closed`))?.status, 401);
      assert.equal(asked.length, 3);
      site.close();
    },
  },
  {
    name: "a download goes where the rule says, tells where it came from, and how it ends",
    async run(host) {
      const folder = await mkdtemp(join(tmpdir(), "pellowmarsh-download-"));
      const items: DownloadItem[] = [];
      const ends: string[] = [];
      const site = await openSite(
        host,
        "downloads",
        () => ({
          download(item, page) {
            items.push(item);
            item.progress.listen((state) => {
              if (state === "progressing" && item.url.endsWith("/endless")) item.cancel();
            });
            item.done.listen((state) => ends.push(`${state} ${page?.id}`));
            if (item.url.endsWith("/unwanted")) item.refuse();
            else item.saveTo(join(folder, String(items.length)));
          },
        }),
        (request, response) => {
          if (request.url === "/moved") return response.writeHead(302, { location: "/file" }).end();
          response.writeHead(200, {
            "content-type": "application/zip; charset=x",
            "content-disposition": `attachment; filename="some file.zip"`,
          });
          if (request.url === "/endless") response.write("part");
          else if (request.url === "/broken") response.write("part", () => response.destroy());
          else response.end("bytes");
        },
      );
      const { origin, page } = site;
      await host.deeds.follow(page, `${origin}/moved`);
      await until(() => ends.length > 0, "the end of the download");
      assert.deepEqual(ends.splice(0), [`completed ${page.id}`]);
      const [item] = items;
      assert.deepEqual(
        [item?.url, item?.chain, item?.fileName, item?.mimeType, item?.hasUserGesture, item?.receivedBytes],
        [
          `${origin}/file`,
          [`${origin}/moved`, `${origin}/file`],
          "some file.zip",
          "application/zip",
          false,
          5,
        ],
      );
      assert.equal(item?.savePath, join(folder, "1"));
      assert.equal(await readFile(join(folder, "1"), "utf8"), "bytes");
      assert.equal(page.url, `${origin}/`);

      await host.deeds.follow(page, `${origin}/broken`);
      await until(() => ends.length > 0, "the end of the broken download");
      assert.deepEqual(ends.splice(0), [`interrupted ${page.id}`]);

      await host.deeds.press(page, "x");
      await host.deeds.follow(page, `${origin}/endless`);
      await until(() => ends.some((end) => end.startsWith("cancelled")), "the cancelled download");
      assert.equal(items[2]?.hasUserGesture, true);
      await host.deeds.follow(page, `${origin}/unwanted`);
      await until(() => items.length === 4, "the unwanted download");
      assert.deepEqual(await readdir(folder), ["1"]);
      site.close();
      await rm(folder, { recursive: true });
    },
  },
  {
    name: "nothing of a released storage reaches the next one: no data, password or rule",
    async run(host) {
      const login = { user: "ada", password: "right" };
      let asked = 0;
      const rules: StorageRules = {
        async login() {
          asked++;
          return login;
        },
      };
      const site = await openSite(
        host,
        "released",
        () => ({ ...rules, request: ({ url }) => (url.endsWith("/refused") ? "cancel" : "allow") }),
        ({ headers }, response) => {
          if (!headers.authorization) response.writeHead(401, { "www-authenticate": `Basic realm="home"` });
          response.end("fine");
        },
      );
      const { origin, page, storage } = site;
      const { get, recall, remember } = host.deeds;
      await remember(page, "secret");
      await get(page, `${origin}/closed`);
      await get(page, `${origin}/closed`);
      assert.equal(asked, 1);

      page.close({ askPage: false });
      await until(() => page.isDestroyed, "the closed page");
      await host.platform.storages.release(storage);
      const later = host.platform.storages.openStorage("released");
      later.setRules(rules);
      const next = host.platform.views.createView({ ...PAGE, storage: later }).page;
      await next.load(`${origin}/`);
      assert.equal(await recall(next), null);
      await get(next, `${origin}/closed`);
      assert.equal(asked, 2);
      assert.equal((await get(next, `${origin}/refused`))?.text, "fine");
      next.close({ askPage: false });
      site.close();
    },
  },
  {
    name: "what a page saves as it is closed arrives, although nobody needs its storage any more",
    async run(host) {
      // A rule may look things up first.
      const request = () => wait(50, "allow" as const);
      const site = await openSite(host, "saving", () => ({ request }));
      const { origin, page, storage, received } = site;
      await host.deeds.saveWhenLeft(page, `${origin}/saved`);
      page.close({ askPage: false });
      await until(() => page.isDestroyed, "the closed page");
      await host.platform.storages.release(storage);
      await until(() => received.includes("/saved"), "what the page has saved");
      site.close();
    },
  },
  {
    name: "a storage finds the addresses behind a name, and fails when there are none",
    async run({ platform }) {
      const storage = platform.storages.openStorage("names");
      assert.ok((await storage.resolve("any.localhost")).includes("127.0.0.1"));
      await assert.rejects(storage.resolve("nobody.invalid"));
    },
  },
];
