import { once } from "node:events";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { equalToken } from "../core/equal-token.ts";
import type { CindervaultAccount } from "./cindervault-account.ts";
import { CindervaultLoginResult } from "./login-result.ts";
import type { LoginAttempt } from "./sign-in.ts";

export const CALLBACK_PATH = "/oauth/callback";

export function closeServer(server: Server): void {
  server.close();
  server.closeAllConnections();
}

/**
 * Waits on this computer alone for the browser to come back with the user's answer, and then tells it how that ended. The
 * answer is heard once; it has no code when the user said no.
 */
export async function listenForCallback(
  account: CindervaultAccount,
  answered: (code: string | null, attempt: LoginAttempt, result: CindervaultLoginResult) => void,
): Promise<{ readonly server: Server; readonly port: number }> {
  let result: CindervaultLoginResult | null = null;
  const server = createServer((request, response) => {
    response.setHeader("Cache-Control", "no-store");
    response.setHeader("Referrer-Policy", "no-referrer");
    response.setHeader("Content-Security-Policy", "default-src 'none'; frame-ancestors 'none'");
    if (!URL.canParse(request.url ?? "", "http://127.0.0.1")) return refuse(response);
    if (result?.handle(request, response)) return;
    const { attempt } = account;
    const query = attempt?.server === server ? readCallback(request, attempt) : null;
    if (!attempt || !query) return refuse(response, "Invalid authorization callback.");
    const [code, error] = [query.getAll("code"), query.getAll("error")];
    const isClear = code.length <= 1 && error.length <= 1 && Boolean(code[0]) !== Boolean(error[0]);
    if (!isClear) return refuse(response);

    attempt.cancelTimeout();
    account.attempt = null;
    result = new CindervaultLoginResult({
      server,
      origin: `http://127.0.0.1:${portOf(server)}`,
      useProtocol: account.deps.openAppViaProtocol,
      clock: account.clock,
      openDesktop: async () => {
        account.assertOpen();
        await account.deps.onOpenDesktop();
      },
    });
    account.loginResult = result;
    // Neither code nor state stays in the address that the browser shows.
    response.writeHead(303, { Location: result.path }).end();
    answered(code[0] || null, attempt, result);
  });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  // A connection that can't be taken is the browser's to try again.
  server.on("error", () => {});
  return { server, port: portOf(server) };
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
