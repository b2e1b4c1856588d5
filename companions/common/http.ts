/** Routes, answers and their faults for the companions' HTTP servers. Every method and path is a point for faults. */
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from "node:http";
import { Readable } from "node:stream";
import type { Control, Fault } from "./control.ts";

export interface Answer {
  readonly status: number;
  readonly headers?: OutgoingHttpHeaders;
  readonly body?: string | Uint8Array | Readable;
  /** Runs once the answer has been handed to the network, or was cut on purpose. */
  readonly after?: () => void;
}

export interface Call {
  readonly method: string;
  readonly url: URL;
  readonly headers: IncomingMessage["headers"];
  /** What the groups of the route's pattern matched. */
  readonly parts: readonly string[];
  body(): Promise<Buffer>;
  /** The body as JSON; `undefined` when it is none. */
  json(): Promise<unknown>;
}

export interface Route {
  /** "GET" also answers HEAD; "*" answers every method. */
  readonly method: string;
  readonly path: string | RegExp;
  handle(call: Call): Answer | Promise<Answer>;
  /**
   * For the fault "wrong": answers in the right form, with false content. Without it, the usual answer gets a wrong id, digest or
   * proof.
   */
  wrong?(call: Call): Answer | Promise<Answer>;
}

const BODY_LIMIT = 64 * 1024 * 1024;

export function json(value: unknown, status = 200): Answer {
  return { status, headers: { "content-type": "application/json" }, body: JSON.stringify(value) };
}

export const notFound = (): Answer => json({ error: "not_found" }, 404);

/** The bearer token that came with a request; empty when there is none. */
export function bearerToken({ headers }: Call): string {
  return /^Bearer (.+)$/.exec(headers.authorization ?? "")?.[1] ?? "";
}

/** A plain JSON object, or null. */
export function record(value: unknown): Readonly<Record<string, unknown>> | null {
  return typeof value === "object" && value !== null && !Array.isArray(value) ? { ...value } : null;
}

/** Whether an object has exactly these members. */
export function hasExactly(value: object, ...keys: readonly string[]): boolean {
  return Object.keys(value).length === keys.length && keys.every((key) => Object.hasOwn(value, key));
}

async function readBody(request: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    if (size > BODY_LIMIT) throw new Error("The request body is too large.");
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

export function findRoute(routes: readonly Route[], method: string, path: string) {
  for (const route of routes) {
    const fits =
      route.method === "*" || route.method === method || (route.method === "GET" && method === "HEAD");
    if (!fits) continue;
    if (route.path === path) return { route, parts: [] };
    const match = route.path instanceof RegExp ? route.path.exec(path) : null;
    if (match) return { route, parts: match.slice(1) };
  }
  return null;
}

function callOf(request: IncomingMessage, method: string, url: URL, parts: readonly string[]): Call {
  let read: Promise<Buffer> | null = null;
  const body = () => {
    read ??= readBody(request);
    return read;
  };
  const json = async () => {
    try {
      return JSON.parse((await body()).toString("utf8"));
    } catch {
      return undefined;
    }
  };
  return { method, url, headers: request.headers, parts, body, json };
}

/** Answers one request. Without a route, or when the guard has an answer of its own, no handler runs. */
export async function respond(
  control: Control,
  routes: readonly Route[],
  request: IncomingMessage,
  response: ServerResponse,
  guard: (url: URL) => Answer | null = () => null,
): Promise<void> {
  const method = request.method ?? "GET";
  const url = new URL(`http://127.0.0.1${request.url?.startsWith("/") ? request.url : "/"}`);
  const fault = await control.strike(`${method} ${url.pathname}`, [
    "status",
    "old",
    "wrong",
    "garbage",
    "flood",
    "cut",
  ]);
  let answer: Answer;
  if (fault?.do === "status") answer = { status: fault.status ?? 500, body: fault.body ?? "" };
  else if (fault?.do === "old") answer = notFound();
  else {
    const found = findRoute(routes, method, url.pathname);
    const call = callOf(request, method, url, found?.parts ?? []);
    try {
      const own = fault?.do === "wrong" ? found?.route.wrong : undefined;
      answer = guard(url) ?? (found ? await (own ?? found.route.handle)(call) : notFound());
      if (fault && !own) answer = spoil(answer, fault);
    } catch {
      answer = json({ error: "internal_error" }, 500);
    }
  }
  send(response, answer, method === "HEAD", fault?.do === "cut");
}

/** The same answer with false, malformed or endless content. */
function spoil(answer: Answer, fault: Fault): Answer {
  if (fault.do === "garbage" || fault.do === "flood") {
    // The length of the right answer says nothing of this one.
    const { "content-length": _, ...headers } = answer.headers ?? {};
    const garbage = fault.body ?? "<html>not json";
    return { ...answer, headers, body: fault.do === "garbage" ? garbage : " ".repeat(8 * 1024 * 1024) };
  }
  if (fault.do !== "wrong" || typeof answer.body !== "string") return answer;
  // One hex digit of a proof, digest or id is enough to be wrong, and keeps the form.
  const changed = answer.body.replace(
    /("(?:proof|sha256|id|lease_id|account_id)":"(?:[a-z]+-)?)([0-9a-f])/,
    (_, name: string, digit: string) => `${name}${digit === "0" ? "1" : "0"}`,
  );
  return { ...answer, body: changed };
}

function send(response: ServerResponse, answer: Answer, isHead: boolean, isCut: boolean): void {
  const { body = "", after } = answer;
  if (after) response.once("close", after);
  if (body instanceof Readable) {
    response.writeHead(answer.status, answer.headers);
    if (isHead) {
      response.end();
      body.destroy();
      return;
    }
    body.once("error", () => response.destroy());
    response.once("close", () => body.destroy());
    if (isCut) body.once("data", (piece) => response.write(piece, () => response.destroy()));
    else body.pipe(response);
    return;
  }
  const bytes = Buffer.from(body);
  const hasLength = answer.status !== 204 && answer.status !== 304;
  response.writeHead(answer.status, {
    ...(hasLength ? { "content-length": bytes.length } : {}),
    ...answer.headers,
  });
  if (isCut) response.write(bytes.subarray(0, bytes.length / 2), () => response.destroy());
  else response.end(isHead ? "" : bytes);
}
