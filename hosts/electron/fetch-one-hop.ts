import { type IncomingMessage, net, type Session } from "electron";

/** Asks once and gives a redirect back as it was sent, which the engine's own `fetch` turns into a failure. */
export function fetchOneHop(session: Session, request: Request): Promise<Response> {
  const { url, method, credentials, signal } = request;
  return new Promise((resolve, reject) => {
    const exchange = net.request({
      session,
      url,
      method,
      // "same-origin" means the storage's own cookies here: the application is of no origin.
      credentials: credentials === "omit" ? "omit" : "include",
      redirect: "manual",
      bypassCustomProtocolHandlers: true,
      headers: Object.fromEntries(request.headers),
    });
    const abort = () => {
      exchange.abort();
      reject(signal.reason);
    };
    if (signal.aborted) return abort();
    signal.addEventListener("abort", abort, { once: true });
    exchange.on("close", () => signal.removeEventListener("abort", abort));
    exchange.on("error", reject);
    // Whoever does not follow a redirect at once has the exchange cancelled.
    exchange.on("redirect", (status, _method, _url, headers) =>
      resolve(new Response(null, { status, headers: flat(headers) })),
    );
    exchange.on("response", (message) => {
      const { statusCode: status, statusMessage: statusText, headers } = message;
      const isEmpty = status === 204 || status === 304 || method === "HEAD";
      const body = isEmpty ? null : bodyOf(message, signal, () => exchange.abort());
      resolve(new Response(body, { status, statusText, headers: flat(headers) }));
    });
    send(request, exchange).catch(reject);
  });
}

async function send(request: Request, exchange: Electron.ClientRequest): Promise<void> {
  if (request.body) exchange.write(Buffer.from(await request.arrayBuffer()));
  exchange.end();
}

function bodyOf(
  message: IncomingMessage,
  signal: AbortSignal,
  cancel: () => void,
): ReadableStream<Uint8Array> {
  return new ReadableStream({
    start(body) {
      message.on("data", (chunk) => body.enqueue(new Uint8Array(chunk)));
      message.on("end", () => body.close());
      message.on("aborted", () => body.error(signal.reason ?? new Error("net::ERR_ABORTED")));
      message.on("error", () => body.error(new Error("net::ERR_FAILED")));
    },
    cancel,
  });
}

/** The engine has decoded the body, so the headers that described it are no longer true. */
function flat(headers: Record<string, string | string[]>): [string, string][] {
  return Object.entries(headers)
    .filter(([name]) => !/^content-(encoding|length)$/i.test(name))
    .flatMap(([name, values]) => [values].flat().map((value): [string, string] => [name, value]));
}
