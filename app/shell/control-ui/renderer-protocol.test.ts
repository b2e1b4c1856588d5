import type { ChildProcess } from "node:child_process";
import { EventEmitter, once } from "node:events";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { brotliCompressSync, gzipSync } from "node:zlib";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { GatewayChildren } from "../../gateway/gateway-children.ts";
import { type GatewayState, initialGatewayState } from "../../gateway/gateway-state.ts";
import { desktopGatewayAuthToken } from "../../gateway/ownership/desktop-gateway-ownership.ts";
import { RendererProtocol } from "./renderer-protocol.ts";

type Answer = (request: IncomingMessage, response: ServerResponse, body: string) => void;

interface Seen {
  readonly headers: Readonly<Record<string, string>>;
}

let root: string;
let answer: Answer;
let launch: (nonce: string) => string;
let state: GatewayState;
let protocol: RendererProtocol;
const forwards: string[] = [];
const server = createServer(async (request, response) => {
  let body = "";
  for await (const chunk of request) body += chunk;
  answer(request, response, body);
});

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), "renderer-"));
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  state = { ...initialGatewayState(), status: "ready", owned: true, url: `http://127.0.0.1:${port}` };
  const children = new GatewayChildren();
  launch = (nonce) => {
    children.current = new EventEmitter() as ChildProcess;
    const context = { nonce, ownershipDir: "", profileFingerprint: "", port };
    children.ownershipContexts.set(children.current, context);
    return `Bearer ${desktopGatewayAuthToken(nonce)}`;
  };
  forwards.length = 0;
  const connection = { gatewayState: state, ownedGatewayControlUiBasePath: "/control" };
  const stop = {
    noteGatewayShutdownRequest: (url: string, method: string) => {
      forwards.push(`${method} ${new URL(url).pathname}`);
    },
  };
  protocol = new RendererProtocol({ desktopRendererDistPath: root, gateway: { children, connection, stop } });
});
afterEach(async () => {
  server.closeAllConnections();
  await new Promise((closed) => server.close(closed));
  await rm(root, { recursive: true });
});

const ask = (path: string, init?: RequestInit) =>
  protocol.handleDesktopRendererRequest(new Request(`pellowmarsh-app://desktop${path}`, init));

describe("a call to the gateway", () => {
  it("speaks for the owner, whatever the page sent", async () => {
    answer = ({ method, url, headers }, response, body) =>
      response.end(JSON.stringify({ method, url, headers, body }));
    const authorization = launch("one");
    const init = {
      method: "POST",
      body: "hello",
      headers: {
        origin: "pellowmarsh-app://desktop",
        authorization: "Bearer forged",
        "x-pellowmarsh-token": "forged",
        "x-other": "kept",
      },
    };
    const seen = (await (await ask("/api/things?q=1", init)).json()) as Seen;
    expect(seen).toMatchObject({ method: "POST", url: "/api/things?q=1", body: "hello" });
    expect(seen.headers).toMatchObject({ authorization, "x-other": "kept" });
    expect(seen.headers).not.toHaveProperty("x-pellowmarsh-token");
    expect(seen.headers).not.toHaveProperty("origin");

    state.owned = false;
    const external = (await (await ask("/api/things", init)).json()) as Seen;
    expect(external.headers).toMatchObject({
      authorization: "Bearer forged",
      "x-pellowmarsh-token": "forged",
    });
  });

  it.each(["https://evil.example", "null"])("is refused to the origin %s", async (origin) => {
    answer = (_, response) => response.end("reached");
    const response = await ask("/api/sessions", { method: "POST", body: "x", headers: { origin } });
    expect(response.status).toBe(404);
    expect(forwards).toEqual([]);
  });

  it("never sends an old launch's token to its successor", async () => {
    answer = ({ headers }, response) => response.end(headers.authorization);
    let push = (_text: string) => {};
    const body = new ReadableStream<Uint8Array>({
      start(controller) {
        push = (text) => {
          controller.enqueue(new TextEncoder().encode(text));
          controller.close();
        };
      },
    });
    launch("first");
    const reply = ask("/api/x", { method: "POST", body, duplex: "half" } as RequestInit);
    const successor = launch("second");
    push("late");
    expect(await (await reply).text()).toBe(successor);
  });

  it("is answered 503 with the reason while there is no gateway", async () => {
    Object.assign(state, { status: "error", error: "It fell over." });
    const response = await ask("/api/x");
    expect(response.status).toBe(503);
    expect(await response.json()).toEqual({
      error: "desktop_gateway_unavailable",
      status: "error",
      message: "It fell over.",
    });
  });
});

describe("the gateway's answer", () => {
  it.each([
    ["gzip", gzipSync],
    ["br", brotliCompressSync],
  ])("arrives whole when it was compressed with %s", async (encoding, compress) => {
    const text = "Pellowmarsh ".repeat(50_000);
    answer = (_, response) => {
      const body = compress(text);
      response.writeHead(200, { "content-encoding": encoding, "content-length": body.length }).end(body);
    };
    const response = await ask("/api/x");
    expect(response.headers.get("content-encoding")).toBeNull();
    expect(response.headers.get("content-length")).toBeNull();
    expect(await response.text()).toBe(text);
  });

  it("keeps redirects, empty answers and cookies as they were sent, and is inert as a document", async () => {
    answer = ({ url }, response) => {
      if (url === "/api/none") return response.writeHead(204).end();
      response.writeHead(302, { location: "/elsewhere", "set-cookie": ["a=1", "b=2"] }).end("moved");
    };
    expect((await ask("/api/none")).status).toBe(204);
    const moved = await ask("/api/moved");
    expect([moved.status, moved.headers.get("location"), moved.headers.getSetCookie()]).toEqual([
      302,
      "/elsewhere",
      ["a=1", "b=2"],
    ]);
    expect(moved.headers.get("content-security-policy")).toMatch(/^sandbox; default-src 'none'/);
    expect(await moved.text()).toBe("moved");
  });

  it("is read although the gateway hangs up without reading the upload", async () => {
    // This server has an event loop of its own, as the gateway has.
    const gateway = new Worker(
      `const { parentPort } = require("node:worker_threads");
      const refuse = (_, response) => response.writeHead(413, { connection: "close" }).end("too large");
      const server = require("node:http").createServer(refuse);
      server.listen(0, "127.0.0.1", () => parentPort.postMessage(server.address().port));`,
      { eval: true },
    );
    try {
      const [port] = await once(gateway, "message");
      state.url = `http://127.0.0.1:${port}`;
      const body = new Uint8Array(5_000_000);
      // On an ordinary connection, most of these uploads fail.
      for (let upload = 0; upload < 8; upload += 1) {
        const response = await ask("/api/files", { method: "POST", body });
        expect([response.status, await response.text()]).toEqual([413, "too large"]);
      }
    } finally {
      await gateway.terminate();
    }
  });

  it("may be a part of a file, have no body at all, or very long headers", async () => {
    const long = "x".repeat(100_000);
    answer = ({ headers }, response) => {
      const more = { "x-asked-for": headers["accept-encoding"], "x-long": long };
      response.writeHead(200, { "content-encoding": "br", "content-length": 0, ...more }).end();
    };
    const response = await ask("/api/file", { headers: { range: "bytes=0-9" } });
    expect(response.headers.get("x-asked-for")).toBe("identity");
    expect(response.headers.get("x-long")).toBe(long);
    expect(await response.text()).toBe("");
  });

  it("streams, and ends at the gateway when the page gives up", async () => {
    let ended = () => {};
    const end = new Promise<void>((resolve) => {
      ended = resolve;
    });
    answer = (_, response) => {
      response.write("first");
      response.on("close", ended);
    };
    const page = new AbortController();
    const response = await ask("/api/events", { signal: page.signal });
    const reader = response.body?.getReader();
    expect(new TextDecoder().decode((await reader?.read())?.value)).toBe("first");
    page.abort();
    await end;
    await expect(reader?.read()).rejects.toThrow();
  });
});

it("serves the Control UI's files, with the policy on whatever can run", async () => {
  await writeFile(join(root, "app.js"), "run()");
  await writeFile(join(root, "module.wasm"), "wasm");
  expect(await (await ask("/chat")).text()).toBe("Desktop renderer entry is missing: desktop.html");
  await writeFile(join(root, "desktop.html"), "<p>here");

  const served = async (path: string) => {
    const { status, headers } = await ask(path);
    return [status, headers.get("content-type"), headers.has("content-security-policy")];
  };
  expect(await served("/sessions/abc")).toEqual([200, "text/html; charset=utf-8", true]);
  expect(await served("/desktop.html")).toEqual([200, "text/html; charset=utf-8", true]);
  expect(await served("/static/dist/app.js")).toEqual([200, "text/javascript; charset=utf-8", true]);
  expect(await served("/static/dist/module.wasm")).toEqual([200, "application/wasm", false]);
  expect((await served("/static/dist/none.js"))[0]).toBe(404);
  expect((await served("/static/dist/"))[0]).toBe(404);
});
