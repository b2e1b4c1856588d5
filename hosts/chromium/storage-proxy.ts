import {
  type ClientRequest,
  createServer,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type ServerResponse,
  request as sendRequest,
} from "node:http";
import {
  constants,
  createSecureServer,
  type Http2SecureServer,
  type Http2ServerRequest,
  type Http2ServerResponse,
} from "node:http2";
import { connect, type Socket } from "node:net";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { Signal } from "../../app/core/signal.ts";
import type { Certificate } from "./certificate.ts";
import { lookupLikeBrowser } from "./local-names.ts";
import {
  addressToBrowser,
  addressToShell,
  schemeOfHost,
  toBrowserForm,
  toShellForm,
} from "./private-addresses.ts";
import type { RequestRules } from "./request-rules.ts";

export type SchemeHandler = (request: Request) => Promise<Response>;

/** Headers with addresses. Ours have another form in the browser, so they are translated on the way. */
const REQUEST_ADDRESSES = ["origin", "referer"];
const RESPONSE_ADDRESSES = [
  "access-control-allow-origin",
  "content-security-policy",
  "content-security-policy-report-only",
  "content-location",
  "link",
];
/**
 * These belong to one connection, and mean nothing on the next. With them, a server that plays the proxy would learn its
 * password.
 */
const HOP_BY_HOP = [
  "connection",
  "keep-alive",
  "proxy-authenticate",
  "proxy-authorization",
  "proxy-connection",
  "trailer",
  "transfer-encoding",
  "upgrade",
];
/** Addresses of ours keep no cookies and ask for no password, as in any engine that knows them as a scheme. */
const FOR_WEB_SERVERS = ["set-cookie", "www-authenticate"];
const CHALLENGE = `Basic realm="Pellowmarsh development host"`;

/** How an encrypted connection begins, and how it says that it is for requests: WebSockets offer HTTP/1.1 alone. */
const TLS_GREETING = 0x16;
const OFFERS_HTTP2 = Buffer.from("\x00\x0c\x02h2\x08http/1.1", "latin1");

/** The user name that a browser gives to a proxy. */
export const PROXY_USER = "host";

/**
 * The loopback proxy of one storage. It answers the application's own addresses, streaming both ways, and passes everything else
 * on to the network, as far as the storage's rules allow. Only the host's own browsers know its password: other users of this
 * computer must not speak to the application in a page's place.
 */
export class StorageProxy {
  /** Plain http and our own addresses; of https to others only the host is known here. */
  readonly requests = new Signal<{ readonly url: string; readonly method: string }>();
  readonly port: Promise<number>;
  readonly #certificate: Certificate;
  readonly #credentials: string;
  readonly #handlers = new Map<string, SchemeHandler>();
  readonly #failures = new Map<string, string>();
  readonly #rules: RequestRules;
  readonly #server = createServer((request, response) => {
    this.#forward(request, response).catch(() => response.destroy());
  });
  readonly #sockets = new Set<Socket>();
  #secure: Http2SecureServer | null = null;

  constructor(certificate: Certificate, password: string, rules: RequestRules) {
    this.#rules = rules;
    this.#certificate = certificate;
    this.#credentials = `Basic ${Buffer.from(`${PROXY_USER}:${password}`).toString("base64")}`;
    this.#server.on("connection", (socket: Socket) => {
      this.#sockets.add(socket);
      socket.on("close", () => this.#sockets.delete(socket));
    });
    this.#server.on("connect", (request: IncomingMessage, socket: Socket, head: Buffer) => {
      // The browser drops connections as it likes, and this one is no longer the server's.
      socket.on("error", () => socket.destroy());
      if (this.#knows(request)) this.#connect(request.url ?? "", socket, head);
      else socket.end(`HTTP/1.1 407 Who is there?\r\nproxy-authenticate: ${CHALLENGE}\r\n\r\n`);
    });
    // An endless answer is no idle connection.
    this.#server.requestTimeout = 0;
    this.port = new Promise((resolve, reject) => {
      this.#server.once("error", reject);
      this.#server.listen(0, "127.0.0.1", () => {
        const address = this.#server.address();
        if (typeof address === "object" && address) resolve(address.port);
      });
    });
  }

  serve(scheme: string, handler: SchemeHandler): void {
    this.#handlers.set(scheme, handler);
  }

  stopServing(scheme: string): void {
    this.#handlers.delete(scheme);
  }

  /** Why the last connection to an address failed: the browser itself only sees that its proxy gave up. */
  failureOf(url: string): string | null {
    return URL.canParse(url) ? (this.#failures.get(placeOf(new URL(url))) ?? null) : null;
  }

  close(): void {
    this.#server.close();
    for (const socket of this.#sockets) socket.destroy();
  }

  #knows({ headers }: IncomingMessage): boolean {
    return headers["proxy-authorization"] === this.#credentials;
  }

  #connect(place: string, socket: Socket, head: Buffer): void {
    if (head.length > 0) socket.unshift(head);
    socket.write("HTTP/1.1 200 OK\r\n\r\n");
    if (schemeOfHost(place)) return void this.#secureServer().emit("connection", socket);
    // Only the first words tell what the tunnel is for. Until they have come and the rules have decided, no server is contacted.
    socket.once("data", (first: Buffer) => {
      socket.pause();
      this.#tunnel(place, socket, first).catch(() => socket.destroy());
    });
  }

  async #tunnel(place: string, socket: Socket, first: Buffer): Promise<void> {
    const { hostname, port } = new URL(`http://${place}`);
    if (!(await this.#mayTunnel(place, first))) {
      this.#failures.set(place, "ERR_BLOCKED_BY_CLIENT");
      socket.destroy();
    }
    if (socket.destroyed) return;
    const host = hostname.replace(/^\[|\]$/g, "");
    const remote = connect({ port: Number(port || 80), host, lookup: lookupLikeBrowser });
    remote.once("connect", () => {
      this.#failures.delete(place);
      remote.write(correctHandshake(first));
      socket.pipe(remote);
      remote.pipe(socket);
    });
    remote.once("error", (error) => {
      this.#failures.set(place, codeOf(error));
      // A tunnel carries nothing but what its two ends say.
      socket.destroy();
    });
    remote.once("close", () => socket.destroySoon());
    socket.once("close", () => remote.destroy());
  }

  #mayTunnel(place: string, first: Buffer): Promise<boolean> {
    const path = /^GET (\/\S*) HTTP\/1\.1\r\n/.exec(first.toString("latin1"))?.[1];
    if (path !== undefined) return this.#rules.mayOpenSocket(new URL(`ws://${place}${path}`));
    if (first[0] !== TLS_GREETING) return this.#rules.mayAsk(new URL(`http://${place}/`), "CONNECT");
    return first.includes(OFFERS_HTTP2)
      ? this.#rules.mayTunnel(new URL(`https://${place}/`))
      : this.#rules.mayOpenSocket(new URL(`wss://${place}/`));
  }

  async #forward(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!this.#knows(request)) {
      response.writeHead(407, { "proxy-authenticate": CHALLENGE }).end();
      return;
    }
    if (!request.url || !URL.canParse(request.url)) {
      response.writeHead(400).end();
      return;
    }
    const url = new URL(request.url);
    const method = request.method ?? "GET";
    if (!(await this.#rules.mayLeave(url, method))) {
      this.#failures.set(placeOf(url), "ERR_BLOCKED_BY_CLIENT");
      response.destroy();
    }
    if (response.destroyed) return;
    this.requests.raise({ url: url.href, method });
    const remote = sendRequest(url, {
      method,
      lookup: lookupLikeBrowser,
      headers: { ...translate(request.headers, REQUEST_ADDRESSES, toShellForm), host: url.host },
    });
    response.once("close", () => remote.destroy());
    pipeline(request, remote).catch(() => remote.destroy());
    try {
      const answer = await answerTo(remote);
      const headers = translate(answer.headers, RESPONSE_ADDRESSES, toBrowserForm);
      // When a server names several types, the browser decides which one it believes.
      const types = answer.headersDistinct["content-type"];
      // Some servers say what cannot be passed on, and then this throws. The empty piece sends the headers byte for byte, which
      // `flushHeaders` doesn't.
      response
        .writeHead(answer.statusCode ?? 502, answer.statusMessage, {
          ...headers,
          ...(types && { "content-type": types }),
        })
        .write(Buffer.alloc(0));
      this.#failures.delete(placeOf(url));
      // A broken answer must not look like a complete one.
      pipeline(answer, response).catch(() => response.destroy());
    } catch (error) {
      this.#failures.set(placeOf(url), codeOf(error as NodeJS.ErrnoException));
      response.destroy();
    }
  }

  /** This server speaks HTTP/2. Otherwise six endless answers would block every further request. */
  #secureServer(): Http2SecureServer {
    if (this.#secure) return this.#secure;
    const { key, cert } = this.#certificate;
    this.#secure = createSecureServer({ key, cert }, (request, response) => {
      // Whatever goes wrong, the page sees a request that failed, and no half an answer.
      this.#answer(request, response).catch(() => response.stream.close(constants.NGHTTP2_INTERNAL_ERROR));
    });
    // A page that goes away in the middle of an answer is no failure of the server.
    this.#secure.on("sessionError", () => {});
    return this.#secure;
  }

  async #answer(request: Http2ServerRequest, response: Http2ServerResponse): Promise<void> {
    const host = request.authority;
    const handler = this.#handlers.get(schemeOfHost(host) ?? "");
    if (!handler) return response.stream.close(constants.NGHTTP2_INTERNAL_ERROR);

    const url = addressToShell(`https://${host}${request.url}`);
    this.requests.raise({ url, method: request.method });
    const gaveUp = new AbortController();
    response.once("close", () => gaveUp.abort());
    const asked = makeRequest(url, request, gaveUp.signal);
    const answer = await handler(asked);
    // The page gets its answer only when its upload has been read to the end, also if the handler didn't want it.
    asked.body?.pipeTo(new WritableStream()).catch(() => {});
    if (gaveUp.signal.aborted) {
      await answer.body?.cancel();
      return;
    }

    const headers: Record<string, string> = {};
    answer.headers.forEach((value, name) => {
      if (!HOP_BY_HOP.includes(name) && !FOR_WEB_SERVERS.includes(name)) headers[name] = value;
    });
    const location = headers.location;
    if (location !== undefined) headers.location = addressToBrowser(location);
    headers["cache-control"] = "no-store";
    response.writeHead(answer.status, translate(headers, RESPONSE_ADDRESSES, toBrowserForm));
    if (answer.body) await pipeline(Readable.fromWeb(answer.body), response);
    else response.end();
  }
}

/** Fails when no answer comes, or when the server goes on in another protocol. */
function answerTo(remote: ClientRequest): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const refuse = () => reject(new Error("Nobody has asked for another protocol."));
    remote.once("response", (answer) => (answer.statusCode === 101 ? refuse() : resolve(answer)));
    remote.once("upgrade", (_answer, socket) => {
      socket.destroy();
      refuse();
    });
    remote.on("error", reject);
  });
}

function makeRequest(url: string, request: Http2ServerRequest, signal: AbortSignal): Request {
  const headers = new Headers();
  for (const [name, value] of Object.entries(translate(request.headers, REQUEST_ADDRESSES, toShellForm))) {
    if (name.startsWith(":") || name === "host" || HOP_BY_HOP.includes(name) || value === undefined) continue;
    for (const one of [value].flat()) headers.append(name, one);
  }
  if (request.method === "GET" || request.method === "HEAD") {
    return new Request(url, { method: request.method, headers, signal });
  }
  return new Request(url, {
    method: request.method,
    headers,
    signal,
    body: Readable.toWeb(request),
    duplex: "half",
  });
}

function translate<T extends IncomingHttpHeaders>(
  headers: T,
  names: readonly string[],
  translateText: (text: string) => string,
): T {
  const translated: IncomingHttpHeaders = { ...headers };
  for (const name of HOP_BY_HOP) delete translated[name];
  for (const name of names) {
    const value = translated[name];
    if (typeof value === "string") translated[name] = translateText(value);
  }
  return translated as T;
}

/** A WebSocket's handshake travels in the clear through the tunnel, and names the page's origin in the browser's form. */
function correctHandshake(first: Buffer): Buffer {
  if (first.subarray(0, 4).toString() !== "GET ") return first;
  const text = first.toString("latin1");
  return Buffer.from(text.replace(/^origin: .*$/im, toShellForm), "latin1");
}

function placeOf(url: URL): string {
  return `${url.hostname}:${url.port || (url.protocol === "https:" ? 443 : 80)}`;
}

const CODES: Readonly<Record<string, string>> = {
  ECONNREFUSED: "ERR_CONNECTION_REFUSED",
  ECONNRESET: "ERR_CONNECTION_RESET",
  ENOTFOUND: "ERR_NAME_NOT_RESOLVED",
  EAI_AGAIN: "ERR_NAME_NOT_RESOLVED",
  EHOSTUNREACH: "ERR_ADDRESS_UNREACHABLE",
  ENETUNREACH: "ERR_INTERNET_DISCONNECTED",
  ETIMEDOUT: "ERR_CONNECTION_TIMED_OUT",
};

/** A failure without a code of the system lies in the server's answer. */
function codeOf({ code = "" }: NodeJS.ErrnoException): string {
  return CODES[code] ?? (/^E(?!RR_)/.test(code) ? "ERR_CONNECTION_FAILED" : "ERR_INVALID_RESPONSE");
}
