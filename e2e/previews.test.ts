import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { afterAll, beforeAll, expect, it } from "vitest";
import { connectedUi } from "./control-ui.ts";
import { type DevToolsPage, eventually } from "./devtools-page.ts";
import { type } from "./hands.ts";
import { Desk, type RunningApplication } from "./running-application.ts";
import { Surfaces } from "./surfaces.ts";

interface Lease {
  readonly lease_id: string;
  readonly launch_url: string;
  readonly preview_origin: string;
}

/** A server outside, which counts its visits. */
let visits = 0;
const outside = createServer((socket) => {
  visits += 1;
  socket.on("error", () => {}).end("HTTP/1.1 200 OK\r\n\r\n");
});
/** A server that listens and never answers. */
const silent = createServer((socket) => socket.on("error", () => {}).unref());
/** Tries all ways in which a page can reach `place`; a frame can run it too. `tried` settles when all attempts have ended. */
const explorer = (place: string) => `
  const ended = (target, ...names) => new Promise((resolve) => {
    for (const name of names) target.addEventListener(name, resolve);
  });
  const call = async () => {
    if (!window.RTCPeerConnection) return;
    const urls = "turn:${place}?transport=tcp";
    const connection = new RTCPeerConnection({ iceServers: [{ urls, username: "a", credential: "b" }] });
    connection.createDataChannel("a");
    await connection.setLocalDescription();
    await Promise.race([ended(connection, "icecandidateerror"), new Promise((done) => setTimeout(done, 3000))]);
  };
  const tried = Promise.all([
    fetch("http://${place}/fetch", { mode: "no-cors" }).catch(() => {}),
    ended(new WebSocket("ws://${place}/socket"), "open", "error"),
    ended(Object.assign(new Image(), { src: "http://${place}/image" }), "load", "error"),
    call(),
  ]);`;

let desk: Desk;
let application: RunningApplication;
let ui: DevToolsPage;
let surfaces: Surfaces;
let place: string;

beforeAll(async () => {
  await once(outside.listen(0, "127.0.0.1"), "listening");
  place = `127.0.0.1:${(outside.address() as AddressInfo).port}`;
  desk = new Desk();
  application = await desk.launch();
  ui = await connectedUi(application);
  surfaces = await Surfaces.of(ui);
});
afterAll(async () => {
  outside.close();
  silent.close();
  await desk.clear();
});

async function makeArtifact(files: Readonly<Record<string, string>>): Promise<string> {
  const request = { method: "POST", body: JSON.stringify({ files }) };
  const made = `fetch("/api/companion/artifacts", ${JSON.stringify(request)}).then((answer) => answer.json())`;
  return (await ui.run<{ readonly id: string }>(made)).id;
}

async function save(artifactId: string, path: string, body: string): Promise<void> {
  const request = JSON.stringify({ method: "PUT", body });
  await ui.run(`fetch("/api/companion/artifacts/${artifactId}/${path}", ${request}).then(() => {})`);
}

async function leaseFor(artifactId: string, mode: "full" | "offline"): Promise<Lease> {
  const { authToken } = await surfaces.call<{ readonly authToken: string }>("getGatewayConnection");
  const request = { version: 1, artifactId, scopeId: "chat", mode, authToken };
  const answer = await surfaces.call<{ readonly payload: Lease }>("createArtifactPreviewLease", request);
  expect(answer).toMatchObject({ ok: true, status: 201 });
  return answer.payload;
}

function open(surfaceId: string, lease: Lease, mode: "full" | "offline"): Promise<unknown> {
  const { launch_url: launchUrl, preview_origin: expectedOrigin } = lease;
  const payload = { launchUrl, expectedOrigin, scopeId: "chat", mode };
  return surfaces.call("createWorkbenchSurface", {
    version: 4,
    surfaceId,
    kind: "artifact-preview",
    payload,
  });
}

const titleBecomes = (surfaceId: string, title: string) =>
  eventually(`the title "${title}"`, async () => {
    const state = await surfaces.state(surfaceId);
    if (state.title !== title) throw new Error(`The tab says ${JSON.stringify(state)}.`);
    return true;
  });

it("shows an HTML artifact from memory, which reaches nothing else", async () => {
  const html = `<!doctype html><title>Tides</title><script>${explorer(place)}
    tried.then(() => fetch("/told?" + document.title));
  </script>`;
  const data = `new TextEncoder().encode(${JSON.stringify(html)})`;
  const payload = `{ data: ${data}, name: "tides.html", mime: "text/html", scopeId: "chat" }`;
  const request = `{ version: 1, surfaceId: "artifact", kind: "artifact-html", payload: ${payload} }`;
  expect(await ui.run(`pellowmarshDesktop.createWorkbenchSurface(${request})`)).toMatchObject({ ok: true });
  const told = () => surfaces.told("artifact", "missing-resource");
  await eventually("the end of its attempts", async () => (await told()).length > 0);
  expect([await told(), visits]).toEqual([[{ path: "/told?Tides" }], 0]);
  expect(await surfaces.call("destroyWorkbenchSurface", "artifact")).toEqual({ ok: true });
});

it("keeps an offline preview within its own origin, whatever it tries", async () => {
  const frame = `<script>${explorer(place)} tried.then(() => top.postMessage("", "*"));</script>`;
  const artifactId = await makeArtifact({
    "index.html": `<!doctype html><title>Out</title><script src="out.js"></script>`,
    "out.js": `${explorer(place)}
      const own = new WebSocket(location.origin.replace("http", "ws"));
      onload = async () => {
        const sandbox = Object.assign(document.createElement("iframe"), { srcdoc: ${JSON.stringify(frame)} });
        sandbox.sandbox = "allow-scripts";
        document.body.append(sandbox);
        await Promise.all([tried, ended(window, "message"), own.readyState || ended(own, "open")]);
        document.title = "Alone";
      };`,
  });
  const lease = await leaseFor(artifactId, "offline");
  expect(await open("offline", lease, "full")).toMatchObject({ ok: false });
  expect(await open("offline", lease, "offline")).toMatchObject({ ok: true });
  await titleBecomes("offline", "Alone");
  expect(visits).toBe(0);
  expect(await surfaces.told("offline", "blocked-action")).toEqual([
    { action: "network", reason: "offline-policy" },
  ]);
  expect(await surfaces.told("offline", "missing-resource")).toEqual([]);
  expect(await surfaces.state("offline")).toMatchObject({ canGoBack: false });
});

it("shows a working copy as it was last saved, until somebody works in it", async () => {
  const page = (title: string, more = "") => `<!doctype html><title>${title}</title>
    <script>onclick = () => { document.title = "Clicked" }; ${more}</script>`;
  const artifactId = await makeArtifact({ "index.html": page("First") });
  expect(await open("working", await leaseFor(artifactId, "full"), "full")).toMatchObject({ ok: true });
  await surfaces.place("working", 100);
  await titleBecomes("working", "First");
  const asks = "onbeforeunload = (event) => event.preventDefault()";
  await save(artifactId, "index.html", page("Second", asks));
  await titleBecomes("working", "Second");

  const isClicked = async () => (await surfaces.state("working")).title === "Clicked";
  await surfaces.clickUntil(200, "the page's answer", isClicked);
  await save(artifactId, "index.html", page("Third"));
  // Long enough for the next check, which would reload the page.
  await wait(2500);
  expect(await isClicked()).toBe(true);
  await surfaces.call("navigateWorkbenchSurface", { version: 4, surfaceId: "working", action: "reload" });
  const question = await application.page(/^about:blank/);
  await question.until("document.activeElement?.textContent === 'Stay'");
  await type(question, "Tab", "Enter");
  await titleBecomes("working", "Third");
});

it("keeps what the user has written when the page stays after all, and when the way back brings it again", async () => {
  const page = (version: number) => `<!doctype html><input id="note"><script>
    const show = () => { document.title = "${version} " + note.value };
    onpageshow = () => setTimeout(show);
    onclick = () => {
      // Each further click would open one more window for the file, over all that comes after.
      onclick = null;
      note.value = "Tea";
      location.href = "letter.zip";
      show();
    };</script>`;
  const artifactId = await makeArtifact({
    "index.html": page(1),
    "letter.zip": "PK",
    "two.html": "<title>Two</title>",
  });
  const lease = await leaseFor(artifactId, "full");
  expect(await open("note", lease, "full")).toMatchObject({ ok: true });
  await surfaces.place("note", 100);
  const title = async () => (await surfaces.state("note")).title;
  await surfaces.clickUntil(200, "the note", async () => (await title()) === "1 Tea");
  const chooser = await application.page(/^about:blank/);
  await chooser.until("document.activeElement?.value");
  await type(chooser, "Escape");
  await save(artifactId, "index.html", page(2));
  await wait(2500);
  expect(await title()).toBe("1 Tea");

  const go = (action: string, url?: string) =>
    surfaces.call("navigateWorkbenchSurface", { version: 4, surfaceId: "note", action, url });
  expect(await go("navigate", `${lease.preview_origin}/two.html`)).toEqual({ ok: true });
  expect(await go("back")).toEqual({ ok: true });
  await titleBecomes("note", "2 Tea");
  await save(artifactId, "index.html", page(3));
  await wait(2500);
  expect(await title()).toBe("2 Tea");
  expect(await surfaces.call("destroyWorkbenchSurface", "note")).toEqual({ ok: true });
});

it("follows an application that gives its views addresses of their own", async () => {
  const page = (version: number) => `<!doctype html><script>
    document.title = "${version} " + localStorage.view;
    onclick = () => {
      localStorage.view = "About";
      for (const place of ["top", "end"]) history.pushState(place, "", "/about");
      document.title = "${version} About";
    };</script>`;
  const artifactId = await makeArtifact({ "index.html": page(1) });
  expect(await open("views", await leaseFor(artifactId, "full"), "full")).toMatchObject({ ok: true });
  const errors = await surfaces.told("views", "error");
  await surfaces.place("views", 100);
  const title = async () => (await surfaces.state("views")).title;
  await surfaces.clickUntil(200, "its other view", async () => (await title()) === "1 About");
  await surfaces.call("navigateWorkbenchSurface", { version: 4, surfaceId: "views", action: "reload" });
  await titleBecomes("views", "1 About");
  await save(artifactId, "index.html", page(2));
  await titleBecomes("views", "2 About");
  await surfaces.call("navigateWorkbenchSurface", { version: 4, surfaceId: "views", action: "back" });
  await eventually("the view before", async () => {
    const { canGoForward, pageState } = await surfaces.state("views");
    return canGoForward && pageState === "ready";
  });
  expect(await surfaces.told("views", "error")).toEqual(errors);
  expect(await surfaces.call("destroyWorkbenchSurface", "views")).toEqual({ ok: true });
});

it("stays with an artifact that goes on to another page, or is reloaded, while it still loads", async () => {
  const two = "<title>Two</title>";
  const forwards = await makeArtifact({
    "index.html": `<!doctype html><script>location.replace("two.html")</script>`,
    "two.html": two,
  });
  expect(await open("forwards", await leaseFor(forwards, "full"), "full")).toMatchObject({ ok: true });
  await titleBecomes("forwards", "Two");

  silent.listen(0, "127.0.0.1");
  await once(silent, "listening");
  const picture = `http://127.0.0.1:${(silent.address() as AddressInfo).port}/picture`;
  const slow = await makeArtifact({
    "index.html": `<!doctype html><title>Slow</title><img src="${picture}">`,
  });
  const opening = open("slow", await leaseFor(slow, "full"), "full");
  const request = { version: 4, surfaceId: "slow", action: "reload" };
  const reload = () => surfaces.call<{ ok: boolean }>("navigateWorkbenchSurface", request);
  // Before there is any document, and then in the middle of it.
  await eventually("a reload", async () => (await reload()).ok);
  await titleBecomes("slow", "Slow");
  expect(await reload()).toEqual({ ok: true });
  expect(await opening).toMatchObject({ ok: true });
  expect(await surfaces.call("destroyWorkbenchSurface", "slow")).toEqual({ ok: true });
  expect(await surfaces.told("slow", "error")).toEqual([]);
});

it("takes no lease of a gateway that has gone, and leaves alone who works in a preview of it", async () => {
  const artifactId = await makeArtifact({ "index.html": "<title>Here</title>" });
  const old = await leaseFor(artifactId, "full");
  const isClicked = async () => (await surfaces.state("working")).title === "Clicked";
  await surfaces.place("working", 100);
  await surfaces.clickUntil(200, "the page's answer", isClicked);
  const gateway = await desk.companions.until("started");
  process.kill(gateway.pid, "SIGKILL");
  await desk.nextGateway(gateway);
  // The open previews have such a lease, too.
  const ends = async (surfaceId: string) => (await surfaces.told(surfaceId, "capability-expired")).length;
  await eventually("its end", async () => (await ends("forwards")) === 1);
  expect([await ends("working"), await isClicked()]).toEqual([0, true]);
  await surfaces.call("navigateWorkbenchSurface", { version: 4, surfaceId: "working", action: "reload" });
  await eventually("its end", async () => (await ends("working")) === 1);
  expect(await surfaces.told("working", "error")).toEqual([]);
  const renewal = { version: 1, leaseId: old.lease_id, scopeId: "chat" };
  expect(await surfaces.call("renewArtifactPreviewLease", renewal)).toMatchObject({
    status: 404,
    code: "BROKER_LEASE_NOT_FOUND",
  });
  expect(await open("again", old, "full")).toEqual({
    ok: false,
    message: "The artifact preview lease is not authorized by this Desktop Gateway.",
  });
  expect(await open("again", await leaseFor(artifactId, "full"), "full")).toMatchObject({ ok: true });
  await titleBecomes("again", "Here");
});
