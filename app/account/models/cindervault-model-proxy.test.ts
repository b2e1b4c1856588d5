import { once } from "node:events";
import {
  createServer,
  type IncomingMessage,
  type OutgoingHttpHeaders,
  request as requestHttp,
  type ServerResponse,
} from "node:http";
import { type AddressInfo, connect } from "node:net";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, expect, test } from "vitest";
import { AccountError } from "../account-error.ts";
import { ServiceConnections } from "../service/service-connections.ts";
import {
  ACCOUNT_BRIDGE_TOKEN_ENV,
  ACCOUNT_BRIDGE_URL_ENV,
  CindervaultModelProxy,
  type ProxiedAccount,
} from "./cindervault-model-proxy.ts";

const CHAT = "/v1/chat/completions";
const VIDEOS = "/v1/videos/generations";
const MEBIBYTE = 1024 * 1024;
const CUT = "cut";

/** An account that is signed in; each part can be changed. */
class StandInAccount {
  readonly origin = "https://service.test";
  readonly videos: unknown[] = [];
  repairs = 0;
  modelCredential = async (lease: string) => {
    if (lease !== "lease") throw new AccountError("ACCOUNT_MODEL_UNAVAILABLE");
    return "secret";
  };
  recordVideoJob = async (id: unknown) => {
    if (typeof id !== "string") throw new AccountError("ACCOUNT_VIDEO_UNAVAILABLE");
    this.videos.push(id);
  };
  ownsVideoJob = (id: string) => this.videos.includes(id);
  runtimeState = async () => ({ ready: true }) as never;
  modelKeyRejected = async () => void this.repairs++;
}

interface Question {
  readonly method?: string;
  readonly headers?: OutgoingHttpHeaders;
  readonly body?: string | Buffer;
}

let account: StandInAccount;
let proxy: CindervaultModelProxy;
/** Every request that reached the service. */
let arrived: { readonly target: string; readonly headers: IncomingMessage["headers"] }[];
let serve: (request: IncomingMessage, response: ServerResponse) => void;
let idleTimeoutMs: number | undefined;

const service = createServer((request, response) => {
  arrived.push({ target: `${request.method} ${request.url}`, headers: request.headers });
  serve(request, response);
});

beforeEach(async () => {
  account = new StandInAccount();
  arrived = [];
  serve = (_, response) => response.end("hello");
  idleTimeoutMs = undefined;
  if (!service.listening) await once(service.listen(0, "127.0.0.1"), "listening");
  const { port } = service.address() as AddressInfo;
  const isProxied: ProxiedAccount = account;
  const connections = new ServiceConnections({ proxiesTo: async () => [null] });
  proxy = new CindervaultModelProxy(isProxied, connections, (url, options) => {
    expect(options.timeout).toBe(120_000);
    const { pathname, search } = new URL(url);
    return requestHttp(`http://127.0.0.1:${port}${pathname}${search}`, {
      ...options,
      timeout: idleTimeoutMs ?? options.timeout,
    });
  });
});
afterEach(() => proxy.close());

/** Sends as the gateway would, and resolves with the head of the answer. */
async function open(
  target: string,
  { method = "GET", headers, body }: Question = {},
): Promise<IncomingMessage> {
  const { [ACCOUNT_BRIDGE_URL_ENV]: url } = await proxy.start();
  // As part of an address, the target would be tidied up.
  const question = { method, path: target, headers: { authorization: "Bearer lease", ...headers } };
  const sent = requestHttp(url, { ...question, agent: false });
  sent.end(body);
  const [answer] = await once(sent, "response");
  sent.on("error", () => {});
  return answer;
}

/** The status and what came with it, or the code of a refusal. */
async function ask(target: string, question?: Question): Promise<readonly unknown[]> {
  try {
    const answer = await open(target, question);
    const body = await text(answer);
    if (!body.startsWith(`{"error":`)) return [answer.statusCode, body];
    const { code, message, type } = JSON.parse(body).error;
    expect([message, type, answer.headers["content-type"]]).toEqual([
      code,
      "account_error",
      "application/json",
    ]);
    return [answer.statusCode, code];
  } catch {
    return [CUT];
  }
}

test("lets nobody in but the gateway, and only where it has business", async () => {
  const { [ACCOUNT_BRIDGE_TOKEN_ENV]: token } = await proxy.start();
  const control = { authorization: `Bearer ${token}` };
  const cases: [target: string, question: Question, status: number, answer: string][] = [
    ["/state", { headers: control }, 200, `{"ready":true}`],
    ["/state", { headers: { ...control, origin: "" } }, 403, "ACCOUNT_PROXY_FORBIDDEN"],
    ["/state", { headers: { ...control, "sec-fetch-site": "none" } }, 403, "ACCOUNT_PROXY_FORBIDDEN"],
    ["/state", { headers: { authorization: `bearer ${token}` } }, 401, "ACCOUNT_PROXY_UNAUTHORIZED"],
    ["/state", {}, 401, "ACCOUNT_PROXY_UNAUTHORIZED"],
    ["/state?", { headers: control }, 404, "ACCOUNT_PROXY_ROUTE_FORBIDDEN"],
    ["/state", { headers: control, method: "POST" }, 404, "ACCOUNT_PROXY_ROUTE_FORBIDDEN"],
    ["/v1/models?all", {}, 404, "ACCOUNT_PROXY_ROUTE_FORBIDDEN"],
    ["/v1/videos/../models", {}, 404, "ACCOUNT_PROXY_ROUTE_FORBIDDEN"],
    [CHAT, {}, 404, "ACCOUNT_PROXY_ROUTE_FORBIDDEN"],
    ["/v1/models", { headers: control }, 503, "ACCOUNT_MODEL_UNAVAILABLE"],
    ["/v1/models", { headers: { authorization: "lease" } }, 503, "ACCOUNT_MODEL_UNAVAILABLE"],
    ["/v1/videos/job-1", {}, 403, "ACCOUNT_VIDEO_OWNERSHIP_REQUIRED"],
    [
      CHAT,
      { method: "POST", headers: { "content-length": 64 * MEBIBYTE + 1 } },
      413,
      "ACCOUNT_PROXY_BODY_TOO_LARGE",
    ],
  ];
  for (const [target, question, ...answer] of cases) {
    expect(await ask(target, question), `${target} ${JSON.stringify(question)}`).toEqual(answer);
  }
  account.runtimeState = () => Promise.reject(new AccountError("ACCOUNT_CLOSING"));
  expect(await ask("/state", { headers: control })).toEqual([503, "ACCOUNT_CLOSING"]);
  expect(arrived).toEqual([]);
});

test("lets a gateway finish that sends everything before it reads why it was refused", async () => {
  const { [ACCOUNT_BRIDGE_URL_ENV]: url } = await proxy.start();
  const socket = connect(Number(new URL(url).port), "127.0.0.1").pause();
  const body = Buffer.alloc(8 * MEBIBYTE);
  socket.write(
    `POST ${CHAT} HTTP/1.1\r\nhost: x\r\nconnection: close\r\ncontent-length: ${body.length}\r\n\r\n`,
  );
  await new Promise((resolve, reject) => {
    socket.on("error", reject).write(body, resolve);
  });
  expect(await text(socket)).toMatch(/^HTTP\/1.1 503 .*ACCOUNT_MODEL_UNAVAILABLE/s);
});

test("swaps the lease for the key, and passes nothing on that nobody asked for", async () => {
  serve = (_, response) => {
    response.setHeader("set-cookie", "a=b");
    response
      .writeHead(429, { "content-type": "text/x", "retry-after": "7", "x-request-id": "r" })
      .end("later");
  };
  const answer = await open("/v1/models", {
    headers: { accept: "text/x", "x-title": "t", cookie: "c=d", "user-agent": "gateway" },
  });
  expect([answer.statusCode, await text(answer)]).toEqual([429, "later"]);
  const { connection, date, "transfer-encoding": _, ...relayed } = answer.headers;
  expect(relayed).toEqual({
    "cache-control": "no-store",
    "content-type": "text/x",
    "retry-after": "7",
    "x-request-id": "r",
  });
  const { connection: __, host, ...forwarded } = arrived[0]?.headers ?? {};
  expect(forwarded).toEqual({ authorization: "Bearer secret", accept: "text/x", "x-title": "t" });
});

test("passes 64 MiB on whole, and not a byte more", async () => {
  serve = (request, response) => {
    let size = 0;
    request.on("data", (chunk) => {
      size += chunk.length;
    });
    request.on("end", () => response.end(String(size)));
  };
  const body = Buffer.alloc(64 * MEBIBYTE + 1);
  const chunked = { "transfer-encoding": "chunked" };
  const most = body.subarray(1);
  expect(await ask(CHAT, { method: "POST", body: most })).toEqual([200, String(most.length)]);
  expect(await ask(CHAT, { method: "POST", headers: chunked, body: most })).toEqual([
    200,
    String(most.length),
  ]);
  expect(await ask(CHAT, { method: "POST", headers: chunked, body })).toEqual([
    413,
    "ACCOUNT_PROXY_BODY_TOO_LARGE",
  ]);
});

test("asks the service once, whatever comes of it", async () => {
  const cases: [what: string, serve: typeof serve, ...answer: unknown[]][] = [
    ["no answer", (request) => request.socket.destroy(), 502, "ACCOUNT_PROXY_UPSTREAM_UNAVAILABLE"],
    ["silence", () => {}, 504, "ACCOUNT_PROXY_UPSTREAM_TIMEOUT"],
    [
      "a redirect",
      (_, response) => response.writeHead(307, { location: "/elsewhere" }).end(),
      502,
      "ACCOUNT_PROXY_REDIRECT_FORBIDDEN",
    ],
    ["a failure", (_, response) => response.writeHead(500).end("broken"), 500, "broken"],
    ["a refused key", (_, response) => response.writeHead(401).end("who?"), 401, "who?"],
    ["no status", ({ socket }) => socket.end("HTTP/1.1 099 \r\ncontent-length: 4\r\n\r\nwhat"), 502, "what"],
    [
      "another protocol",
      ({ socket }) => socket.write("HTTP/1.1 101 \r\nconnection: upgrade\r\nupgrade: other\r\n\r\n"),
      502,
      "ACCOUNT_PROXY_UPSTREAM_INTERRUPTED",
    ],
    ["half an answer", (_, response) => response.write("half", () => response.destroy()), CUT],
  ];
  for (const [what, answering, ...answer] of cases) {
    serve = answering;
    idleTimeoutMs = what === "silence" ? 100 : undefined;
    arrived = [];
    expect(await ask(CHAT, { method: "POST", body: "{}" }), what).toEqual(answer);
    expect(arrived, what).toHaveLength(1);
  }
  expect(account.repairs).toBe(1);
});

test("streams, until the account loses its key or the gateway its interest", async () => {
  const ended: Promise<unknown>[] = [];
  const thinking: ServerResponse[] = [];
  serve = (_, response) => {
    ended.push(once(response, "close"));
    response.flushHeaders();
    thinking.push(response);
  };
  // The head comes before there is a word: a gateway that waits in vain would ask again, and pay again.
  const answer = await open(CHAT, { method: "POST" });
  thinking[0]?.write("first");
  expect(String((await once(answer, "data"))[0])).toBe("first");
  proxy.invalidate();
  await expect(text(answer)).rejects.toThrow("aborted");
  await ended[0];

  const other = await open(CHAT, { method: "POST" });
  other.on("error", () => {}).destroy();
  await once(other, "close");
  await ended[1];
  expect(arrived).toHaveLength(2);
});

test("sends nothing with a key that was given up meanwhile", async () => {
  account.modelCredential = async () => {
    proxy.invalidate();
    return "secret";
  };
  expect(await ask("/v1/models")).toEqual([503, "ACCOUNT_MODEL_UNAVAILABLE"]);
  expect(arrived).toEqual([]);
});

test("gives a video only to the account that paid for it", async () => {
  const create = (body: string) => {
    serve = (_, response) => response.end(body);
    return ask(VIDEOS, { method: "POST" });
  };
  const padded = (length: number) => `{"id":"large"}`.padEnd(length);
  expect(await create(`{"id":null,"data":{"id":"nested"}}`)).toEqual([
    200,
    `{"id":null,"data":{"id":"nested"}}`,
  ]);
  expect(await create(padded(MEBIBYTE))).toEqual([200, padded(MEBIBYTE)]);
  expect(await create(padded(MEBIBYTE + 1))).toEqual([502, "ACCOUNT_VIDEO_RESPONSE_TOO_LARGE"]);
  expect(await create(`{"id":7}`)).toEqual([502, "ACCOUNT_VIDEO_OWNERSHIP_UNAVAILABLE"]);
  expect(await create("<html>")).toEqual([502, "ACCOUNT_VIDEO_OWNERSHIP_UNAVAILABLE"]);
  serve = (_, response) => response.write("{", () => response.destroy());
  expect(await ask(VIDEOS, { method: "POST" })).toEqual([502, "ACCOUNT_PROXY_UPSTREAM_INTERRUPTED"]);
  expect(account.videos).toEqual(["nested", "large"]);
  serve = (_, response) => response.end("running");
  expect(await ask("/v1/videos/nested")).toEqual([200, "running"]);
});

test("keeps its address for every gateway, and closes with whoever is connected", async () => {
  const [first, second] = await Promise.all([proxy.start(), proxy.start()]);
  expect(await proxy.start()).toEqual(first);
  expect(second).toEqual(first);
  serve = (_, response) => response.write("first");
  const answer = await open(CHAT, { method: "POST" });
  const broken = expect(text(answer)).rejects.toThrow("aborted");
  await proxy.close();
  await broken;
  await expect(fetch(first[ACCOUNT_BRIDGE_URL_ENV])).rejects.toThrow();
  const starting = proxy.start();
  await proxy.close();
  await expect(fetch((await starting)[ACCOUNT_BRIDGE_URL_ENV])).rejects.toThrow();
});
