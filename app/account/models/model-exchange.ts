import type { ClientRequest, IncomingMessage, ServerResponse } from "node:http";
import type { RequestOptions } from "node:https";
import type { Socket } from "node:net";
import { finished } from "node:stream";
import { recordOf } from "../../core/record.ts";
import { parseJson } from "../../profile/parse-json.ts";

const MAX_BODY = 64 * 1024 * 1024;
const MAX_VIDEO_ANSWER = 1024 * 1024;
const IDLE_TIMEOUT_MS = 120_000;
/** How long a gateway may take to finish a request that was refused before it was read. */
const LONGEST_REST_MS = 5_000;

/** What the service hears of a request, besides the key. */
const FORWARDED_HEADERS = [
  "content-type",
  "accept",
  "x-pellowmarsh-session-id",
  "x-pellowmarsh-task-id",
  "x-pellowmarsh-project-id",
  "x-pellowmarsh-install-id",
  "x-pellowmarsh-execution-id",
  "x-pellowmarsh-call-kind",
  "x-pellowmarsh-client-version",
  "x-pellowmarsh-turn-id",
  "x-pellowmarsh-request-id",
  "x-title",
  "http-referer",
];
/** What the gateway hears of the answer. */
const RELAYED_HEADERS = ["content-type", "retry-after", "x-request-id", "x-trace-id"];

export type SendModelRequest = (url: string, options: RequestOptions) => ClientRequest;

export interface ModelExchange {
  /** From the gateway, and back to it. */
  readonly request: IncomingMessage;
  readonly response: ServerResponse;
  readonly send: SendModelRequest;
  readonly url: string;
  /** The managed key's secret. */
  readonly secret: string;
  /** Runs before the gateway gets the answer, which it doesn't get when this fails. */
  readonly recordVideo: ((id: unknown) => Promise<void>) | null;
  /** The service doesn't take the key any more. */
  keyRejected(): void;
}

/**
 * Answers with an error, or cuts the connection when another answer has begun. With "Connection: close", the end of the answer
 * ends the connection, too. If the gateway were still sending then, it would never read the error. So it may finish first.
 */
export function refuse(response: ServerResponse, status: number, code: string): void {
  if (response.headersSent) {
    response.destroy();
    return;
  }
  const body = JSON.stringify({ error: { code, message: code, type: "account_error" } });
  response.writeHead(status, {
    "Content-Type": "application/json",
    "Content-Length": Buffer.byteLength(body),
    "Cache-Control": "no-store",
  });
  const { req: request } = response;
  if (request.complete) {
    response.end(body);
    return;
  }
  response.write(body);
  const timer = setTimeout(() => response.end(), LONGEST_REST_MS).unref();
  finished(request, () => {
    clearTimeout(timer);
    response.end();
  });
  request.resume();
}

/** Whether the request says that its body is larger than anything that is passed on. */
export function announcesTooMuch({ headers: { "content-length": length = "0" } }: IncomingMessage): boolean {
  return !/^\d+$/.test(length) || Number(length) > MAX_BODY;
}

/**
 * Passes a request on to the service, and its answer back, both as they arrive. The request is sent once, whatever happens: it
 * may cost money, and only the gateway knows whether it wants to pay twice. Answers what cuts the exchange.
 */
export function relayModelRequest(exchange: ModelExchange): () => void {
  const { request, response } = exchange;
  const upstream = exchange.send(exchange.url, {
    method: request.method,
    headers: upstreamHeaders(exchange),
    timeout: IDLE_TIMEOUT_MS,
  });

  let isOver = false;
  /** Every exchange ends here, once. Events that come of it later are ignored. */
  const end = (tellGateway: () => void) => {
    if (isOver) return;
    isOver = true;
    upstream.destroy();
    tellGateway();
    // The gateway may read no answer before it has sent everything.
    request.resume();
  };
  const fail = (status: number, code: string) => end(() => refuse(response, status, code));

  response.on("close", () => end(() => {}));
  upstream.on("error", () => fail(502, "ACCOUNT_PROXY_UPSTREAM_UNAVAILABLE"));
  upstream.on("timeout", () => fail(504, "ACCOUNT_PROXY_UPSTREAM_TIMEOUT"));

  let sent = 0;
  request.on("data", (chunk: Buffer) => {
    if (isOver) return;
    sent += chunk.length;
    if (sent > MAX_BODY) fail(413, "ACCOUNT_PROXY_BODY_TOO_LARGE");
    else if (!upstream.write(chunk)) request.pause();
  });
  upstream.on("drain", () => request.resume());
  request.on("end", () => {
    if (!isOver) upstream.end();
  });

  const holdVideo = async (answer: IncomingMessage, record: NonNullable<ModelExchange["recordVideo"]>) => {
    const body = await readVideoAnswer(answer).catch(() => undefined);
    if (body === undefined) return fail(502, "ACCOUNT_PROXY_UPSTREAM_INTERRUPTED");
    if (body === null) return fail(502, "ACCOUNT_VIDEO_RESPONSE_TOO_LARGE");
    try {
      await record(videoIdIn(body));
    } catch {
      return fail(502, "ACCOUNT_VIDEO_OWNERSHIP_UNAVAILABLE");
    }
    if (!isOver) response.end(body);
  };

  // The request asks for no other protocol. Without this, an answer that changes to one would never end.
  upstream.on("upgrade", (_, socket) => {
    socket.destroy();
    fail(502, "ACCOUNT_PROXY_UPSTREAM_INTERRUPTED");
  });
  upstream.on("response", (answer) => {
    const { statusCode = 0, headers } = answer;
    // A status below 100 is not valid, and can't be passed on.
    const status = statusCode < 100 ? 502 : statusCode;
    if (status >= 300 && status < 400) return fail(502, "ACCOUNT_PROXY_REDIRECT_FORBIDDEN");
    if (status === 401) exchange.keyRejected();
    response.statusCode = status;
    for (const name of RELAYED_HEADERS) {
      const value = headers[name];
      if (value) response.setHeader(name, value);
    }
    if (exchange.recordVideo && status >= 200 && status < 300) {
      void holdVideo(answer, exchange.recordVideo);
      return;
    }
    answer.on("error", () => fail(502, "ACCOUNT_PROXY_UPSTREAM_INTERRUPTED"));
    answer.on("data", () => gather(response.socket));
    // A gateway that hears nothing until the first word comes may give up, ask again and pay again.
    gather(response.socket);
    response.flushHeaders();
    answer.pipe(response);
  });
  return () => end(() => response.destroy());
}

function upstreamHeaders({ request, secret }: ModelExchange): Record<string, string> {
  const headers: Record<string, string> = { authorization: `Bearer ${secret}` };
  for (const name of FORWARDED_HEADERS) {
    const value = request.headers[name];
    if (typeof value === "string") headers[name] = value;
  }
  const length = request.headers["content-length"];
  if (length !== undefined) headers["content-length"] = String(Number(length));
  // Without this, the body of a GET would be sent with nothing that says where it ends.
  else if (request.headers["transfer-encoding"] !== undefined) headers["transfer-encoding"] = "chunked";
  return headers;
}

/** Lets pieces that arrive together leave together: sending each alone would take longer than all the rest. */
function gather(socket: Socket | null): void {
  if (!socket || socket.writableCorked > 0) return;
  socket.cork();
  setImmediate(() => socket.uncork());
}

/** Null when it is too large. */
async function readVideoAnswer(answer: IncomingMessage): Promise<Buffer | null> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of answer) {
    size += chunk.length;
    if (size > MAX_VIDEO_ANSWER) return null;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

function videoIdIn(body: Buffer): unknown {
  const reply = recordOf(parseJson(body.toString("utf8")));
  return reply?.id ?? recordOf(reply?.data)?.id;
}
