import { once } from "node:events";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Clock } from "../../core/clock.ts";
import { equalToken } from "../../core/equal-token.ts";
import { CindervaultLoginResult, type LoginOutcome } from "./login-result.ts";

export const CALLBACK_PATH = "/oauth/callback";

/** A sign-in whose question stands in the browser. */
export interface LoginAttempt {
  readonly state: string;
  /** Proves at the token endpoint that the code was meant for us. */
  readonly verifier: string;
  readonly redirect: string;
  readonly url: string;
  readonly server: Server;
  readonly cancelTimeout: () => void;
  /** The session's epoch when this sign-in began. */
  readonly epoch: number;
  /** The choice's `offerVersion` from before this sign-in began. When it has changed by the end, there is no offer. */
  readonly offerVersion: number;
}

export interface BrowserSignInDeps {
  readonly clock: Clock;
  /** The page after a sign-in opens the application by a link of its own, not by asking us. */
  readonly openAppViaProtocol: boolean;
  /** Brings the application's window to the front. */
  openDesktop(): Promise<void>;
}

/** The sign-in that is under way in the user's browser: first its question, then the page that tells how it ended. */
export class BrowserSignIn {
  readonly #deps: BrowserSignInDeps;
  #attempt: LoginAttempt | null = null;
  #result: CindervaultLoginResult | null = null;

  constructor(deps: BrowserSignInDeps) {
    this.#deps = deps;
  }

  /** Null when no question stands in the browser. */
  get attempt(): LoginAttempt | null {
    return this.#attempt;
  }

  begin(attempt: LoginAttempt): void {
    this.#attempt = attempt;
  }

  /** Takes the question back. */
  closeAttempt(): void {
    if (!this.#attempt) return;
    this.#attempt.cancelTimeout();
    closeServer(this.#attempt.server);
    this.#attempt = null;
  }

  /** Tells the browser how its last sign-in has ended. */
  finish(outcome: LoginOutcome): void {
    this.#result?.finish(outcome);
  }

  closeResult(): void {
    this.#result?.close();
    this.#result = null;
  }

  /**
   * Waits on this computer alone for the browser to come back with the user's answer, and then tells it how that ended. The
   * answer is heard once; it has no code when the user said no.
   */
  async listen(
    answered: (code: string | null, attempt: LoginAttempt, result: CindervaultLoginResult) => void,
  ): Promise<{ readonly server: Server; readonly port: number }> {
    let result: CindervaultLoginResult | null = null;
    const server = createServer((request, response) => {
      response.setHeader("Cache-Control", "no-store");
      response.setHeader("Referrer-Policy", "no-referrer");
      response.setHeader("Content-Security-Policy", "default-src 'none'; frame-ancestors 'none'");
      if (!URL.canParse(request.url ?? "", "http://127.0.0.1")) return refuse(response);
      if (result?.handle(request, response)) return;
      const attempt = this.#attempt;
      const query = attempt?.server === server ? readCallback(request, attempt) : null;
      if (!attempt || !query) return refuse(response, "Invalid authorization callback.");
      const [code, error] = [query.getAll("code"), query.getAll("error")];
      const isClear = code.length <= 1 && error.length <= 1 && Boolean(code[0]) !== Boolean(error[0]);
      if (!isClear) return refuse(response);

      attempt.cancelTimeout();
      this.#attempt = null;
      const { clock, openAppViaProtocol: useProtocol, openDesktop } = this.#deps;
      const origin = `http://127.0.0.1:${portOf(server)}`;
      result = new CindervaultLoginResult({ server, origin, useProtocol, clock, openDesktop });
      this.#result = result;
      // Neither code nor state stays in the address that the browser shows.
      response.writeHead(303, { Location: result.path }).end();
      answered(code[0] || null, attempt, result);
    });
    server.listen(0, "127.0.0.1");
    await once(server, "listening");
    // When a connection can't be taken, the browser tries again by itself.
    server.on("error", () => {});
    return { server, port: portOf(server) };
  }
}

export function closeServer(server: Server): void {
  server.close();
  server.closeAllConnections();
}

function portOf(server: Server): number {
  return (server.address() as AddressInfo).port;
}

function refuse(response: ServerResponse, text = ""): void {
  response.writeHead(400).end(text);
}

/** The query of a request that comes from our own question; else null. */
function readCallback(request: IncomingMessage, { state }: LoginAttempt): URLSearchParams | null {
  const { pathname, searchParams } = new URL(request.url ?? "", "http://127.0.0.1");
  const states = searchParams.getAll("state");
  const isOurs = request.method === "GET" && pathname === CALLBACK_PATH;
  return isOurs && states.length === 1 && equalToken(states[0] ?? "", state) ? searchParams : null;
}
