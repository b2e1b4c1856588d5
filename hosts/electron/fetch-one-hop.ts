import { type IncomingMessage, net, type Session } from "electron";

/** Asks once and gives a redirect back as it was sent, which the engine's own `fetch` turns into a failure. */
export function fetchOneHop(session: Session, request: Request): Promise<Response> {
  const { url, method, signal } = request;
  return new Promise((resolve, reject) => {
    const exchange = net.request({
      session,
      url,
      method,
      credentials: credentialsOf(request),
      redirect: "manual",
      bypassCustomProtocolHandlers: true,
      headers: Object.fromEntries(request.headers),
    });
    const abort = () => {
      exchange.abort();
      reject(signal.reason);
    };
    exchange.on("error", reject);
    if (signal.aborted) return abort();
    signal.addEventListener("abort", abort, { once: true });
    exchange.on("close", () => signal.removeEventListener("abort", abort));
    // Whoever does not follow a redirect at once has the exchange cancelled.
    exchange.on("redirect", (status, _method, _url, headers) =>
      resolve(new Response(null, { status, headers: flat(headers) })),
    );
    exchange.on("response", (message) => {
      const { statusCode: status, statusMessage: statusText, headers } = message;
      const isEmpty = [204, 205, 304].includes(status) || method === "HEAD";
      const body = isEmpty ? null : bodyOf(message, signal, () => exchange.abort());
      resolve(new Response(body, { status, statusText, headers: flat(headers) }));
    });
    send(request, exchange).catch(reject);
  });
}

/** "same-origin" means the storage's own cookies here: the application is of no origin. */
export function credentialsOf(request: Request): "omit" | "include" {
  return request.credentials === "omit" ? "omit" : "include";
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
