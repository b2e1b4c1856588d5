/**
 * The way to the user's browser tabs, through the official protocol client. A call that lost its connection is sent again
 * under its own identity: the desktop then answers what came of it, and does nothing twice.
 */
import { AsyncLocalStorage } from "node:async_hooks";
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import type { Control } from "../../common/control.ts";
import { record } from "../../common/http.ts";
import type { Client } from "./protocol-client.ts";

export interface BrowserCall {
  readonly sessionKey: string;
  readonly tool: string;
  readonly arguments: Readonly<Record<string, unknown>>;
  /** One for each intent; a new one by default. */
  readonly operationId?: string;
  /** What the model has no say in: the task, a user's file, the kind of observation. */
  readonly trusted?: Readonly<Record<string, unknown>>;
  readonly timeoutMs?: number;
}

export interface BrowserResult {
  readonly isError: boolean;
  /** The tool's answer without its images. */
  readonly structuredContent: Readonly<Record<string, unknown>>;
  readonly content: readonly unknown[];
  readonly [more: string]: unknown;
}

/** The signal and the deadline of one request. The client can't pass them on, so they go around it. */
interface Exchange {
  readonly signal: AbortSignal;
  readonly deadlineAtMs: number;
}

const TIMEOUT_MS = 30_000;
/** The desktop answers at its deadline, and the answer takes a moment. */
const GRACE_MS = 1_000;
/** How long a connection stands before the fault cuts it. */
const CUT_AFTER_MS = 100;
const SENDINGS = 3;
/** A refused body of this size may end as a broken connection instead of an answer. */
const LARGE_BODY = 64 * 1024;

/** The connection ended before the answer; what was asked may have been done. */
class ConnectionLost extends Error {}

const CUT = new ConnectionLost("The connection to the browser was cut.");

export class BrowserClient {
  readonly #url: string;
  readonly #token: string;
  readonly #control: Control;
  /** Set once the desktop has gone: another program may have its port, and must not get the token. */
  hasEnded = false;
  readonly #exchange = new AsyncLocalStorage<Exchange>();
  #client: Promise<Client> | null = null;

  /** Null for a gateway that was lent no browser. */
  static from(environment: NodeJS.ProcessEnv, control: Control): BrowserClient | null {
    const { PELLOWMARSH_DESKTOP_BROWSER_URL: url, PELLOWMARSH_DESKTOP_BROWSER_TOKEN: token } = environment;
    return url && token ? new BrowserClient(url, token, control) : null;
  }

  private constructor(url: string, token: string, control: Control) {
    this.#url = url;
    this.#token = token;
    this.#control = control;
  }

  /** One request on the plain route. */
  async plain(request: Readonly<Record<string, unknown>>): Promise<{ status: number; body: unknown }> {
    const response = await fetch(this.#url, {
      method: "POST",
      headers: { ...this.#headers, "x-pellowmarsh-deadline-at-ms": String(Date.now() + TIMEOUT_MS) },
      body: JSON.stringify(request),
    });
    return { status: response.status, body: await response.json() };
  }

  async tools(): Promise<readonly unknown[]> {
    return (await this.#run(TIMEOUT_MS, (client) => client.listTools())).tools;
  }

  async call(call: BrowserCall): Promise<BrowserResult> {
    const { sessionKey, tool: name, timeoutMs = TIMEOUT_MS, trusted } = call;
    const operationId = call.operationId ?? randomUUID();
    const _meta = { recoveryScope: sessionKey, ...trusted, sessionKey, operationId };
    for (let sending = 1; ; sending++) {
      const fault = await this.#control.strike("browse", ["cut", "wrong"]);
      const isChanged = fault?.do === "wrong" && sending > 1;
      const own = isChanged ? { ...call.arguments, text: "something else" } : { ...call.arguments };
      try {
        const result = await this.#run(timeoutMs, async (client, connection) => {
          if (fault?.do === "cut") setTimeout(() => connection.abort(CUT), fault.ms ?? CUT_AFTER_MS);
          return client.callTool({ name, arguments: own, _meta }, undefined, {
            timeout: timeoutMs + 2 * GRACE_MS,
          });
        });
        const { isError = false, structuredContent, content } = result;
        this.#control.note("browsed", { tool: name, operationId, sending, isError });
        return {
          ...result,
          isError: isError === true,
          structuredContent: record(structuredContent) ?? {},
          content: Array.isArray(content) ? content : [],
        };
      } catch (error) {
        if (!(error instanceof ConnectionLost) || sending === SENDINGS) throw error;
      }
    }
  }

  get #headers(): Readonly<Record<string, string>> {
    if (this.hasEnded) throw new Error("The desktop that has lent its browser is gone.");
    return { authorization: `Bearer ${this.#token}`, "content-type": "application/json" };
  }

  async #run<T>(
    timeoutMs: number,
    work: (client: Client, connection: AbortController) => Promise<T>,
  ): Promise<T> {
    const connection = new AbortController();
    const signal = AbortSignal.any([connection.signal, AbortSignal.timeout(timeoutMs + GRACE_MS)]);
    return this.#exchange.run({ signal, deadlineAtMs: Date.now() + timeoutMs }, async () => {
      this.#client ??= this.#connect();
      const client = await this.#client.catch((error: unknown) => {
        this.#client = null;
        throw error;
      });
      return work(client, connection);
    });
  }

  async #connect(): Promise<Client> {
    // Loaded only when the agent first browses, as it would slow down every start and every command.
    const protocol: typeof import("./protocol-client.ts") = require(join(__dirname, "browser-client.cjs"));
    const { Client, StreamableHTTPClientTransport } = protocol;
    const client = new Client({ name: "pellowmarsh-gateway", version: "1.0.0" });
    const transport = new StreamableHTTPClientTransport(new URL(`${this.#url}/mcp`), {
      fetch: (url, init) => this.#send(url, init),
    });
    await client.connect(transport);
    return client;
  }

  async #send(url: string | URL, init: RequestInit = {}): Promise<Response> {
    const exchange = this.#exchange.getStore();
    const headers = new Headers(init.headers);
    for (const [name, value] of Object.entries(this.#headers)) headers.set(name, value);
    if (exchange) headers.set("x-pellowmarsh-deadline-at-ms", String(exchange.deadlineAtMs));
    const signals = [init.signal, exchange?.signal].filter((signal) => signal instanceof AbortSignal);
    try {
      const response = await fetch(url, { ...init, headers, signal: AbortSignal.any(signals) });
      const body = await response.arrayBuffer();
      return new Response(body.byteLength > 0 ? body : null, response);
    } catch (error) {
      const isRefusal = String(init.body ?? "").length > LARGE_BODY;
      if (!(error instanceof TypeError) || isRefusal) throw error;
      throw new ConnectionLost("The connection to the browser was lost.");
    }
  }
}
