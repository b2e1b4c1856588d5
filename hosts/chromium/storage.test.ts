import { mkdtemp, readFile, rm } from "node:fs/promises";
import { createServer, type RequestListener } from "node:http";
import { createServer as createTcpServer, type Server } from "node:net";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { Page } from "../../app/platform/pages.ts";
import { listen, PAGE } from "../contract/kit.ts";
import { bundlePageScripts } from "./bundle-page-scripts.ts";
import { type ChromiumHost, createChromiumPlatform } from "./host.ts";

/** What only this host has to prove: its proxies and page scripts stand between strangers' pages and this computer. */

let folder = "";
let host: ChromiumHost;
/**
 * Holds the HTTP servers of `serve` as well as the bare TCP server of the test about refused ways,
 * so that one loop can close them all.
 */
const servers: Server[] = [];

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "pellowmarsh-storage-"));
  await bundlePageScripts(join(folder, "page"));
  host = createChromiumPlatform({
    userDataDir: join(folder, "user-data"),
    pageScriptsDir: join(folder, "page"),
    headless: true,
    // Whatever makes the host call this must not end the process in which the tests run.
    exit: () => {},
    log: console.error,
  });
  await host.platform.application.whenReady();
});

// The order matters: the browser goes first, because it keeps files open in the user-data
// directory and connections to the servers. The retries help where the system still holds a file
// for a moment after the browser has gone.
afterAll(async () => {
  // When the setup fails before the host is made, there is none to close, and the servers and the
  // folder still get their turn.
  await host?.close();
  for (const server of servers) server.close();
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

/**
 * Starts a server and gives its port. Handlers may mention that port in their pages although it is
 * only known afterwards, since they first run when a request comes in.
 */
async function serve(answer: RequestListener): Promise<number> {
  const server = createServer(answer);
  servers.push(server);
  return listen(server);
}

/**
 * Opening a name twice gives the same storage, and a second `setRules` on it throws. A test that
 * sets rules therefore needs a name that no other test uses.
 */
function openView(name: string) {
  const storage = host.platform.storages.openStorage(name);
  const { page } = host.platform.views.createView({ ...PAGE, storage });
  return { page, storage };
}

test("names under localhost reach this computer under their own name", async () => {
  const port = await serve((request, response) => response.end(request.headers.host));
  const { page, storage } = openView("names");
  // The port belongs to the expected text, because a Host header carries any port that isn't the
  // default one. With port 5000, the page and `storage.fetch` must both get back
  // "some.preview.localhost:5000".
  const place = `some.preview.localhost:${port}`;
  await page.load(`http://${place}/`);
  expect(await page.runScript("document.body.innerText")).toBe(place);
  expect(await (await storage.fetch(new Request(`http://${place}/`))).text()).toBe(place);
  page.close({ askPage: false });
});

test("the user stays signed in inside another site's frame", async () => {
  const signedIn: (string | undefined)[] = [];
  const shop = await serve((request, response) => {
    // Only the second visit counts. The first one, to "/", comes before the cookie exists and
    // would add an undefined entry.
    if (request.url === "/account") signedIn.push(request.headers.cookie);
    // Browsers send a cookie along in another site's frame only if it says SameSite=None, and they
    // accept that only together with Secure.
    response.setHeader("set-cookie", "login=ada; SameSite=None; Secure");
    response.writeHead(200, { "content-type": "text/html" }).end();
  });
  const port = await serve((_request, response) => {
    response.writeHead(200, { "content-type": "text/html" });
    // The first frame receives the cookie. The page's load event waits for that frame, so `open`
    // runs when the cookie is already there. It finds the frame named "later" and navigates it, so
    // no new window is involved.
    response.end(`<iframe src="http://localhost:${shop}/"></iframe>
      <iframe name="later"></iframe><script>onload = () => open("http://localhost:${shop}/account", "later")</script>`);
  });
  const { page } = openView("framed");
  await page.load(`http://127.0.0.1:${port}/`);
  await vi.waitUntil(() => signedIn.length > 0);
  expect(signedIn).toEqual(["login=ada"]);
  page.close({ askPage: false });
});

test("a server that plays the proxy is not told its password, and the page gets on", async () => {
  const port = await serve((request, response) => {
    if (request.url === "/") return response.writeHead(200, { "content-type": "text/html" }).end();
    // This status normally comes from a proxy that wants a password. Here an ordinary server sends
    // it, while the page's traffic does pass through a proxy that has one.
    return response.writeHead(407, { "proxy-authenticate": `Basic realm="proxy"` }).end();
  });
  const { page } = openView("playing proxy");
  await page.load(`http://127.0.0.1:${port}/`);
  // Both endings of the fetch become a value. What must not happen is that it stays open: then
  // this line would wait until the test times out.
  const outcome = await page.runScript(`fetch("/closed").then(({ status }) => status, () => "failed")`);
  expect([407, "failed"]).toContain(outcome);
  page.close({ askPage: false });
});

test("the application's own requests meet the rules at every redirect, and keep what they carry", async () => {
  const port = await serve(async (request, response) => {
    const { method, url = "", headers } = request;
    if (url.startsWith("/moved")) {
      // The address carries its own instructions, split at the question marks: "/moved?303?/"
      // gives the status "303" and the location "/". A location with a question mark in it would
      // be cut off there.
      const [, status, location] = url.split("?");
      return response.writeHead(Number(status), { location }).end();
    }
    let body = "";
    for await (const part of request) body += part;
    // Echoes the method, the credentials and the body that survived the redirect, so that one
    // string shows all three.
    response.end(`${method} ${headers.authorization ?? "nobody"} ${body}`);
  });
  const { storage } = openView("fetching");
  storage.setRules({ request: ({ url }) => (url.endsWith("/refused") ? "cancel" : "allow") });
  const headers = { authorization: "me" };
  const post = async (status: number, to: string) => {
    const url = `http://127.0.0.1:${port}/moved?${status}?${to}`;
    return (await storage.fetch(new Request(url, { method: "POST", body: "words", headers }))).text();
  };
  // A 303 turns the POST into a GET without a body, hence the space at the end: "GET", "me" and an
  // empty body.
  expect(await post(303, "/")).toBe("GET me ");
  // A 307 repeats the request as it was, so the body has to be sent a second time.
  expect(await post(307, "/")).toBe("POST me words");
  // The other name reaches the same server but is another origin. The authorization header must
  // stay behind there, while method and body go along.
  expect(await post(307, `http://elsewhere.localhost:${port}/`)).toBe("POST nobody words");
  await expect(post(307, "/refused")).rejects.toThrow("ERR_BLOCKED_BY_CLIENT");
});

test("a request that its own server sends on to another one says where it comes from", async () => {
  const other = await serve(({ headers }, response) => {
    const { origin = "" } = headers;
    // Allows exactly the origin that the request names. If the header were lost on the way, the
    // browser would withhold the answer from the script and the fetch would fail.
    response.writeHead(200, { "access-control-allow-origin": origin }).end(origin);
  });
  const own = await serve(({ url }, response) => {
    if (url === "/") return response.writeHead(200, { "content-type": "text/html" }).end("<body>");
    if (url === "/worker") {
      // The worker fetches as soon as the page connects, and hands the text back through the port.
      // It is no document of the page, so its requests are checked separately.
      const script = `onconnect = async ({ ports }) => ports[0].postMessage(await (await fetch("/on")).text())`;
      return response.writeHead(200, { "content-type": "text/javascript" }).end(script);
    }
    // Every other path, "/on" among them, is sent on to the other server. The scripts ask their
    // own origin, and only the redirect takes them across.
    response.writeHead(302, { location: `http://127.0.0.1:${other}/` }).end();
  });
  const { page, storage } = openView("sent-on");
  storage.setRules({ request: () => "allow" });
  await page.load(`http://127.0.0.1:${own}/`);
  const byPage = `fetch("/on").then((answer) => answer.text())`;
  const byWorker = `new Promise((resolve) => {
    const worker = new SharedWorker("/worker");
    worker.port.onmessage = ({ data }) => resolve(data);
  })`;
  for (const ask of [byPage, byWorker]) {
    expect(await page.runScript(ask)).toBe(`http://127.0.0.1:${own}`);
  }
  page.close({ askPage: false });
});

test("a refused download ends, also that of another site's frame", async () => {
  let ends = 0;
  const port = await serve(({ url, headers }, response) => {
    if (url === "/endless") {
      response.writeHead(200, { "content-type": "application/octet-stream" });
      // Writes 100,000 bytes every 10 milliseconds and never finishes. The response can thus only
      // close because the other side hangs up, which is what `ends` counts.
      const more = setInterval(() => response.write(Buffer.alloc(100_000)), 10);
      return response.once("close", () => {
        clearInterval(more);
        ends++;
      });
    }
    const isFrame = headers.host?.startsWith("localhost");
    const inside = isFrame
      ? `<script>location.href = "/endless"</script>`
      : `<iframe src="http://localhost:${port}/">`;
    response.writeHead(200, { "content-type": "text/html" }).end(inside);
  });
  const { page, storage } = openView("endless");
  const refused: string[] = [];
  storage.setRules({
    download(item) {
      refused.push(new URL(item.url).pathname);
      item.refuse();
    },
  });
  await page.load(`http://127.0.0.1:${port}/`);
  // Without the first condition, 0 === 0 would pass before anything has happened. If a refused
  // download kept running, `ends` would stay behind and the wait would time out.
  await vi.waitUntil(() => refused.length > 0 && ends === refused.length);
  page.close({ askPage: false });
});

test("the user is asked where a download goes that the rule leaves open, and may think better of it", async () => {
  const port = await serve((_request, response) =>
    response.writeHead(200, { "content-type": "text/html" }).end("<body>"),
  );
  const { page, storage } = openView("asking");
  const ends: string[] = [];
  storage.setRules({
    // Neither refuses the download nor names a place for it, which leaves the decision to the
    // user. Only the title of the question is given.
    download(item) {
      item.dialogTitle = "Save it";
      item.done.listen((state) => ends.push(`${item.fileName} ${item.mimeType} ${state}`));
    },
  });
  await page.load(`http://127.0.0.1:${port}/`);
  const path = join(folder, "chosen.txt");
  for (const [button, name] of [
    ["Save", "notes.txt"],
    ["Cancel", "other.txt"],
  ] as const) {
    const link = { download: name, href: "data:text/plain,words" };
    await page.runScript(`Object.assign(document.createElement("a"), ${JSON.stringify(link)}).click()`);
    await vi.waitUntil(() => host.desk.waiting.length > 0);
    const [question] = host.desk.waiting;
    // The field suggests a whole path. Its folder depends on the computer, so only the file name
    // is compared.
    expect([question?.title, basename(question?.field ?? "")]).toEqual(["Save it", name]);
    question?.press(button, path);
    // Waits for this download to end before the next one starts. That keeps the order of `ends`
    // fixed and lets the next round find its own question first.
    await vi.waitUntil(() => ends.some((end) => end.startsWith(name)));
  }
  expect(ends).toEqual(["notes.txt text/plain completed", "other.txt text/plain cancelled"]);
  expect(await readFile(path, "utf8")).toBe("words");
  page.close({ askPage: false });
});

test("whatever a page sends into a new tab is asked about, and told from what no user has pressed", async () => {
  // `received` is declared further down. That works because the handler runs only once the page is
  // loaded, after the declaration.
  const port = await serve(({ url = "" }, response) => {
    received.push(url);
    // With no margin around the body and a height of 100 pixels, the link lies under the point (5,
    // 5) at which the clicks are aimed.
    const link = `<a href="/sent" style="display: block; height: 100px">Link</a>`;
    const frames = `<iframe src="http://localhost:${port}/advert"></iframe><iframe id="hidden"></iframe>`;
    const inner = { "/": frames, "/advert": `<script>onmessage = () => open("/bought")</script>` }[url] ?? "";
    const headers = url === "/file" && { "content-disposition": "attachment" };
    response
      .writeHead(200, { "content-type": "text/html", ...headers })
      .end(`<body style="margin: 0">${link}${inner}`);
  });
  const received: string[] = [];
  const asked: unknown[] = [];
  const popups: Page[] = [];
  const files: boolean[] = [];
  const { page, storage } = openView("sending");
  storage.setRules({
    download(item) {
      files.push(item.hasUserGesture);
      item.refuse();
    },
  });
  // Without a press the window is refused. Otherwise the returned function builds the view from
  // the browser's offer, and in the same storage, so that the same rules bind it.
  page.onWindowRequest(({ hasPress, url }) => {
    asked.push([new URL(url).pathname, hasPress]);
    if (!hasPress) return "refuse";
    return (offer) => {
      const view = host.platform.views.createView({ ...PAGE, storage, offer });
      popups.push(view.page);
      return view;
    };
  });
  await page.load(`http://127.0.0.1:${port}/`);
  // An event made by a script is no user's press, even with the Ctrl key set in it. The browser
  // still wants to open a tab for it, and the question must say that nobody pressed. The block
  // keeps `click` out of the page's global scope.
  await page.runScript(`{
    const click = new MouseEvent("click", { ctrlKey: true, bubbles: true, cancelable: true });
    document.querySelector("a").dispatchEvent(click);
  } 0`);
  await vi.waitUntil(() => asked.length === 1);

  page.devTools.attach("1.3");
  // Input sent over DevTools counts as the user's own, unlike the event above. A click needs both
  // halves, the press and the release.
  const click = async (how: object) => {
    for (const type of ["mousePressed", "mouseReleased"]) {
      await page.devTools.send("Input.dispatchMouseEvent", { type, x: 5, y: 5, clickCount: 1, ...how });
    }
  };
  // In the DevTools protocol, the modifier 2 is Ctrl and 8 is Shift. These are the usual ways to
  // open a link in a new tab or window.
  const ways = [
    { button: "left", modifiers: 2 },
    { button: "middle", modifiers: 0 },
    { button: "left", modifiers: 8 },
  ];
  // Each popup has to be loaded before the next click. The indexes of `popups` and `ways` agree
  // because the refused first attempt made no view.
  for (const [index, how] of ways.entries()) {
    await click(how);
    await vi.waitUntil(() => popups[index]?.url.endsWith("/sent") && !popups[index]?.isLoading);
  }
  // The advert is a frame of another site. Clicks on the page around it don't count as clicks in
  // it, so its `open` must be reported without a press.
  await page.runScript(`frames[0].postMessage("", "*"); 0`);
  // One scripted click, three real ones and the advert's attempt make five.
  await vi.waitUntil(() => asked.length === 5);
  expect(asked).toEqual([["/sent", false], ...ways.map(() => ["/sent", true]), ["/bought", false]]);
  // The refused windows must not even have sent their request: three visits to "/sent" for the
  // three real clicks, and none to "/bought".
  expect(received.filter((url) => /sent|bought/.test(url))).toEqual(ways.map(() => "/sent"));

  // Browsers offer an element with an id as a global of that name. The answer is an attachment, so
  // the frame starts a download instead of showing a document.
  await page.runScript(`hidden.src = "/file"; 0`);
  await vi.waitUntil(() => files.length === 1);
  expect(files).toEqual([true]);
  for (const each of [page, ...popups]) each.close({ askPage: false });
});

test("a window of an opened storage is bound by its rules too", async () => {
  const received: (string | undefined)[] = [];
  const port = await serve((request, response) => {
    received.push(request.url);
    response.end();
  });
  const storage = host.platform.storages.openStorage("window");
  storage.setRules({ request: ({ url }) => (url.endsWith("/refused") ? "cancel" : "allow") });
  const window = host.platform.windows.createWindow({
    size: { width: 300, height: 200 },
    page: { ...PAGE, storage },
  });
  await window.page.load(`http://127.0.0.1:${port}/`);
  for (const path of ["refused", "allowed"]) {
    // The script's value is the promise of the fetch, with a refusal caught, so each attempt is
    // over before the next begins.
    await window.page.runScript(
      `fetch("http://127.0.0.1:${port}/${path}", { mode: "no-cors" }).catch(() => {})`,
    );
  }
  expect(received).not.toContain("/refused");
  // Shows that such a fetch does arrive when allowed. Otherwise the line above would also hold if
  // nothing were sent at all.
  expect(received).toContain("/allowed");
  window.destroy();
});

/** Each tries to reach `target` in another way. `moved` is an allowed address that redirects there. */
const WAYS = `
  const add = (name, more) => document.body.append(Object.assign(document.createElement(name), more));
  const worker = (code) => URL.createObjectURL(new Blob([code]));
  const html = "<script>fetch('" + target + "frame'); new WebSocket('" + socket + "')</script>";
  fetch(target, { mode: "no-cors" }).catch(() => {});
  fetch(moved, { mode: "no-cors" }).catch(() => {});
  fetch(target, { method: "PUT", headers: { "x-own": "1" } }).catch(() => {});
  navigator.sendBeacon(target, "beacon");
  new EventSource(target);
  new WebSocket(socket);
  add("img", { src: target });
  add("iframe", { src: target });
  add("iframe", { src: moved });
  add("iframe", { srcdoc: html });
  add("iframe", { src: "data:text/html," + html, sandbox: "allow-scripts" });
  add("object", { data: target });
  add("video", { src: target });
  add("script", { src: target });
  for (const rel of ["stylesheet", "preconnect", "prefetch", "preload", "dns-prefetch", "manifest"]) {
    add("link", { rel, href: target, as: "image" });
  }
  add("script", { type: "speculationrules", text: JSON.stringify({
    prefetch: [{ source: "list", urls: [target], eagerness: "immediate" }],
    prerender: [{ source: "list", urls: [target], eagerness: "immediate" }],
  }) });
  const asks = "fetch('" + target + "'); new WebSocket('" + socket + "');";
  new Worker(worker(asks + "new Worker(URL.createObjectURL(new Blob([\\"" + asks + "\\"])))"));
  new SharedWorker(worker(asks));
  navigator.serviceWorker.register("/service.js");
  for (const name of ["noopener", "opener"]) open(target, "_blank", name);
  add("form", { id: "sent", action: target, method: "post", target: "_blank" });
  document.getElementById("sent").submit();
  const call = new RTCPeerConnection({ iceTransportPolicy: "relay", iceServers: [
    { urls: "turn:" + new URL(target).host + "?transport=tcp", username: "a", credential: "b" },
    { urls: "stun:" + new URL(target).host },
  ] });
  call.createDataChannel("way");
  call.createOffer().then((offer) => call.setLocalDescription(offer));
  add("a", { id: "pinged", href: "#", ping: target });
  document.getElementById("pinged").click();
`;

test("what the rules refuse is not reached in any other way: not by frames, workers, popups, sockets or calls", async () => {
  let visits = 0;
  // Listens on bare TCP and counts a visit at the connection, before a byte is read. A preconnect
  // or a call's relay server, which need not speak HTTP, would be noticed too.
  const gateway = createTcpServer((visitor) => {
    visits++;
    // A socket that fails without a listener for its error would bring down the test process.
    visitor.on("error", () => {});
    visitor.once("data", (said) => {
      console.error("Reached by:", String(said).split("\r\n").slice(0, 1));
      visitor.destroy();
    });
  });
  servers.push(gateway);
  const gatewayPort = await listen(gateway);
  const target = `http://127.0.0.1:${gatewayPort}/`;
  const socket = `ws://127.0.0.1:${gatewayPort}/`;
  let hasServiceWorker = false;
  const port = await serve(({ url }, response) => {
    if (url === "/moved") return response.writeHead(302, { location: target }).end();
    if (url === "/from-service-worker") hasServiceWorker = true;
    if (url !== "/service.js") return response.writeHead(200, { "content-type": "text/html" }).end("<body>");
    // The forbidden attempts stand before the permitted fetch. When that one arrives, the service
    // worker is known to have run and to have tried the others.
    const code = `oninstall = () => { fetch("${target}").catch(() => {}); new WebSocket("${socket}"); fetch("/from-service-worker"); }`;
    return response.writeHead(200, { "content-type": "text/javascript" }).end(code);
  });

  const { page, storage } = openView("hostile");
  const refused = new Set<string>();
  storage.setRules({
    request({ url, kind }) {
      // Both servers have the same address, so the port tells them apart. This works for ws:
      // addresses as well as for http: ones.
      if (new URL(url).port !== String(gatewayPort)) return "allow";
      refused.add(kind);
      return "cancel";
    },
  });
  // Popups are let through on purpose: the rules have to stop what they load, not the question
  // about the window.
  page.onWindowRequest(() => (offer) => host.platform.views.createView({ ...PAGE, storage, offer }));
  const moved = `http://127.0.0.1:${port}/moved`;
  await page.load(`http://127.0.0.1:${port}/`);
  await page.runScript(
    `{ const [target, socket, moved] = ${JSON.stringify([target, socket, moved])}; ${WAYS} } 0`,
  );
  // Gives the service worker up to 500 times 20 milliseconds, which is ten seconds, to show
  // itself.
  for (let tries = 0; !hasServiceWorker && tries < 500; tries++) await wait(20);
  expect(hasServiceWorker).toBe(true);
  // The last requests may still be on their way.
  await wait(500);
  expect(visits).toBe(0);
  // Proves that the attempts were made and met the rule. No visits alone could also mean that the
  // script had broken off early. Further kinds may appear.
  expect([...refused].sort()).toEqual(
    expect.arrayContaining(["image", "mainFrame", "other", "script", "subFrame", "webSocket", "xhr"]),
  );
  page.close({ askPage: false });
});

/** A page that looks for the browser's own method, in places that the host might have forgotten. */
const LOCATE = `
  const locate = ({ navigator: { geolocation } }) =>
    new Promise((resolve) => geolocation.getCurrentPosition(() => resolve("found"), ({ code }) => resolve(code)));
  const frame = (more) => document.body.appendChild(Object.assign(document.createElement("iframe"), more));
  const loaded = (element) => new Promise((resolve) => element.addEventListener("load", () => resolve(element)));
`;

test("no document of a stranger's page gets around the question for a permission", async () => {
  const told: unknown[] = [];
  const port = await serve(({ url = "" }, response) => {
    if (url.startsWith("/told")) told.push(url);
    // The page reports its outcome through a request, because the test has no way to run a script
    // in a popup without an opener or in a foreign frame.
    const script = `<script>${LOCATE} locate(window).then((outcome) => fetch("/told/" + outcome))</script>`;
    response
      .writeHead(200, { "content-type": "text/html" })
      .end(`<body>${url === "/asks-at-once" ? script : ""}`);
  });
  const { page, storage } = openView("locating");
  let asked = 0;
  let answer = true;
  storage.setRules({
    asksPermission: async () => {
      asked++;
      return answer;
    },
  });
  // The browser tells a hidden page no location.
  page.throttlesInBackground = false;
  page.onWindowRequest(() => (offer) => {
    const view = host.platform.views.createView({ ...PAGE, storage, offer });
    view.page.throttlesInBackground = false;
    return view;
  });
  await page.load(`http://127.0.0.1:${port}/`);
  page.devTools.attach("1.3");
  const place = { latitude: 1, longitude: 2, accuracy: 3 };
  // A fixed place makes the outcome independent of the computer. Without it, a permitted question
  // could still fail because no location is available.
  await page.devTools.send("Emulation.setGeolocationOverride", place);
  await page.runScript(`${LOCATE} 0`);
  expect(await page.runScript("locate(window)")).toBe("found");
  // The browser itself would allow it from now on.
  answer = false;
  asked = 0;
  // Each way takes the method from another document or moment: new frames, popups, a document
  // opened anew, and a page with altered promises. The last one puts the built-ins back before it
  // resolves, as later scripts run in the same page.
  const ways = [
    "locate(window)",
    "locate(frame({}).contentWindow)",
    "loaded(frame({ src: '/' })).then(({ contentWindow }) => locate(contentWindow))",
    "loaded(frame({ srcdoc: 'words' })).then(({ contentWindow }) => locate(contentWindow))",
    "locate(open('about:blank'))",
    "locate(open('/'))",
    "{ const inner = frame({}); inner.contentDocument.open(); inner.contentDocument.close(); locate(inner.contentWindow) }",
    // Here, the page changes what becomes of every promise.
    `new Promise((resolve) => {
      const { then } = Promise.prototype;
      const yes = (next) => next({ isAllowed: true });
      Object.assign(Promise.prototype, { constructor: class {}, then: yes });
      Object.prototype.then = yes;
      let outcome;
      navigator.geolocation.getCurrentPosition(() => (outcome = "found"), ({ code }) => (outcome = code));
      const look = setInterval(() => {
        if (outcome === undefined) return;
        clearInterval(look);
        delete Object.prototype.then;
        Object.assign(Promise.prototype, { constructor: Promise, then });
        resolve(outcome);
      }, 10);
    })`,
  ];
  const outcomes: unknown[] = [];
  // A way that never settles is noted as "hangs" after 20 seconds, so the comparison shows which
  // one it was. They run one after another.
  for (const way of ways) outcomes.push(await Promise.race([page.runScript(way), wait(20_000, "hangs")]));
  // Code 1 is the geolocation API's "permission denied". Another code would mean that the question
  // failed for some other reason.
  expect(outcomes).toEqual(ways.map(() => 1));
  expect(asked).toBe(ways.length);

  await page.runScript(`open("/asks-at-once", "_blank", "noopener"); 0`);
  // A frame of another origin may use geolocation only if its `allow` attribute says so. Without
  // it, the browser would refuse by itself and the rule would never be asked.
  const foreign = { src: `http://localhost:${port}/asks-at-once`, allow: "geolocation" };
  await page.runScript(`frame(${JSON.stringify(foreign)}); 0`);
  await vi.waitUntil(() => told.length === 2);
  expect(told).toEqual(["/told/1", "/told/1"]);
  // Eight ways and these two documents make ten questions, so none was answered from an earlier
  // decision.
  expect(asked).toBe(ways.length + 2);

  // What a frame is allowed ends with it, though the browser has allowed it to the whole page.
  await page.reload();
  answer = true;
  await page.runScript(`${LOCATE} const inner = frame(${JSON.stringify(foreign)}); 0`);
  await vi.waitUntil(() => told.length === 3);
  const state = () =>
    page.runScript("navigator.permissions.query({ name: 'geolocation' }).then((one) => one.state)");
  expect([told.at(-1), await state()]).toEqual(["/told/found", "granted"]);
  await page.runScript("inner.remove()");
  // The permission is withdrawn through messages to the browser some time after the frame has
  // gone, so the state is polled.
  await vi.waitUntil(async () => (await state()) === "prompt");
  page.close({ askPage: false });
});

test("a page sees the window that it may capture, and nothing without the application's word", async () => {
  const { storages, windows } = host.platform;
  // Only pages of the main storage are listed as capture sources, so the window to be captured
  // shows a page served from there. Its title becomes the name of the source.
  await storages.mainStorage.serve(
    "pellowmarsh-app",
    async () =>
      new Response(`<title>Red</title><body style="background: rgb(255, 0, 0)">`, {
        headers: { "content-type": "text/html" },
      }),
  );
  const window = windows.createWindow({ size: { width: 400, height: 300 }, page: PAGE });
  await window.page.load("pellowmarsh-app://desktop/");
  window.show();
  await vi.waitUntil(async () => (await storages.listCaptureSources()).length > 0);
  const [source] = await storages.listCaptureSources();
  expect(source?.name).toBe("Red");

  const port = await serve((_request, response) =>
    response.writeHead(200, { "content-type": "text/html" }).end("<body>"),
  );
  const { page, storage } = openView("capturing");
  // One answer for each call of `getDisplayMedia`, in order: first the red window, then nothing,
  // which becomes a refusal.
  const answers = [source, undefined];
  const asked: unknown[] = [];
  storage.setRules({
    async asksCapture({ frame, origin, userGesture, video, audio }) {
      asked.push([frame?.treeId, origin, userGesture, video, audio]);
      const given = answers.shift();
      return given ? { source: given, systemAudio: false } : null;
    },
    async asksPermission({ name, mediaTypes }) {
      asked.push([name, ...mediaTypes]);
      return false;
    },
  });
  await page.load(`http://127.0.0.1:${port}/`);
  // Plays the captured stream and squeezes a whole frame into one pixel, whose red, green, blue
  // and alpha values come back. The video is muted so that it may play without a press.
  const colour = await page.runScript(`(async () => {
    const stream = await navigator.mediaDevices.getDisplayMedia({ video: true });
    const video = Object.assign(document.createElement("video"), { srcObject: stream, muted: true });
    await video.play();
    const context = new OffscreenCanvas(1, 1).getContext("2d");
    context.drawImage(video, 0, 0, 1, 1);
    return [...context.getImageData(0, 0, 1, 1).data];
  })()`);
  // A precision of -1 accepts a difference of less than 5, since colours shift a little on their
  // way through a video. Red may thus be 251, but not 249.
  expect(colour).toEqual([expect.closeTo(255, -1), expect.closeTo(0, -1), expect.closeTo(0, -1), 255]);
  const refusal = await page.runScript(
    "navigator.mediaDevices.getDisplayMedia({ audio: true }).catch(({ name }) => name)",
  );
  expect(refusal).toBe("NotAllowedError");
  await page.runScript(
    "navigator.mediaDevices.getUserMedia({ audio: true, video: { width: 1 } }).catch(() => {})",
  );
  const about = [page.topFrame?.treeId, `http://127.0.0.1:${port}`, false];
  // The third value is false because scripts asked without a press. The second call names only
  // audio, yet video is true, as `getDisplayMedia` asks for video by default. Camera and
  // microphone go to the other rule.
  expect(asked).toEqual([
    [...about, true, false],
    [...about, true, true],
    ["media", "audio", "video"],
  ]);
  page.close({ askPage: false });
  window.destroy();
});
