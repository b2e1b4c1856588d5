import { randomBytes } from "node:crypto";
import type { IncomingMessage, Server, ServerResponse } from "node:http";
import type { Clock } from "../../core/clock.ts";
import { loginResultPage } from "./login-result-page.ts";

const LOGIN_RESULT_MS = 300_000;

export type LoginOutcome = "success" | "cancelled" | "error";

export interface CindervaultLoginResultDeps {
  /** The server that has taken the browser's answer. It is closed together with this page. */
  readonly server: Server;
  readonly origin: string;
  /** The page opens the application with a link of its own scheme, instead of asking here. */
  readonly useProtocol: boolean;
  readonly clock: Clock;
  openDesktop(): Promise<void>;
}

/**
 * Tells the user in their browser how the sign-in ended. It lies under an address that nobody can guess, knows nothing but
 * the outcome, and can do nothing but bring the application to the front.
 */
export class CindervaultLoginResult {
  readonly path = `/oauth/result/${randomBytes(32).toString("base64url")}`;
  readonly #deps: CindervaultLoginResultDeps;
  readonly #cancelEnd: () => void;
  #status: "pending" | LoginOutcome = "pending";
  #isClosed = false;

  constructor(deps: CindervaultLoginResultDeps) {
    this.#deps = deps;
    deps.server.unref();
    this.#cancelEnd = deps.clock.after(LOGIN_RESULT_MS, () => this.close());
  }

  /** Only the first outcome counts. */
  finish(outcome: LoginOutcome): void {
    if (!this.#isClosed && this.#status === "pending") this.#status = outcome;
  }

  /** Answers a request that is for this page; false for any other. */
  handle(request: IncomingMessage, response: ServerResponse): boolean {
    const target = new URL(request.url ?? "", this.#deps.origin);
    const route = target.pathname.startsWith(this.path) ? target.pathname.slice(this.path.length) : null;
    if (route !== "" && route !== "/status" && route !== "/open") return false;
    if (!this.#isFromThisPage(request, target, route === "")) {
      response.writeHead(403).end();
      return true;
    }
    response.setHeader("X-Content-Type-Options", "nosniff");
    response.setHeader("X-Frame-Options", "DENY");
    const asked = `${request.method} ${route}`;
    if (asked === "GET ") this.#answerPage(response);
    else if (asked === "GET /status") this.#answerStatus(response);
    else if (asked === "POST /open" && this.#mayOpen(request)) void this.#open(response);
    else response.writeHead(403).end();
    return true;
  }

  close(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.#cancelEnd();
    this.#deps.server.close();
    this.#deps.server.closeAllConnections();
  }

  #isFromThisPage({ headers }: IncomingMessage, target: URL, isPage: boolean): boolean {
    const { origin } = this.#deps;
    const site = headers["sec-fetch-site"];
    return (
      !this.#isClosed &&
      headers.host === new URL(origin).host &&
      target.origin === origin &&
      target.search === "" &&
      (headers.origin === undefined || headers.origin === origin) &&
      // The browser comes to the page itself from the account service.
      (isPage || site === undefined || site === "same-origin" || site === "none")
    );
  }

  #answerPage(response: ServerResponse): void {
    const nonce = randomBytes(24).toString("base64url");
    const own = `'nonce-${nonce}'`;
    response.setHeader(
      "Content-Security-Policy",
      `default-src 'none'; style-src ${own}; script-src ${own}; connect-src 'self'; base-uri 'none'; form-action 'none'; frame-ancestors 'none'`,
    );
    response.setHeader("Content-Type", "text/html; charset=utf-8");
    response.end(loginResultPage(nonce, this.#deps.useProtocol));
  }

  #answerStatus(response: ServerResponse): void {
    response.setHeader("Content-Type", "application/json");
    response.end(JSON.stringify({ status: this.#status }));
  }

  #mayOpen({ headers }: IncomingMessage): boolean {
    return (
      !this.#deps.useProtocol &&
      this.#status === "success" &&
      headers.origin === this.#deps.origin &&
      headers["x-pellowmarsh-login-result"] === "1"
    );
  }

  async #open(response: ServerResponse): Promise<void> {
    const isOpen = await this.#deps.openDesktop().then(
      () => true,
      () => false,
    );
    response.writeHead(isOpen ? 204 : 503).end();
  }
}
