import { finished, Readable } from "node:stream";
import { net, type Session } from "electron";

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
    let reading: Readable | null = null;
    const abort = () => {
      // The reader of the answer is told why it ends.
      reading?.destroy(signal.reason);
      exchange.abort();
      reject(signal.reason);
    };
    const end = () => signal.removeEventListener("abort", abort);
    exchange.on("error", reject);
    if (signal.aborted) return abort();
    signal.addEventListener("abort", abort, { once: true });
    // The engine cancels the exchange when a redirect isn't followed at once.
    exchange.on("redirect", (status, _method, _url, headers) => {
      end();
      resolve(new Response(null, { status, headers: flat(headers) }));
    });
    exchange.on("response", (message) => {
      const { statusCode: status, statusMessage: statusText, headers } = message;
      // By the documentation, the answer is a stream. The published types leave that out.
      if (!(message instanceof Readable)) return reject(new Error("The engine's answer is no stream."));
      reading = message;
      finished(message, () => {
        end();
        if (!message.readableEnded) exchange.abort();
      });
      const isEmpty = [204, 205, 304].includes(status) || method === "HEAD";
      if (isEmpty) message.resume();
      const body = isEmpty ? null : Readable.toWeb(message);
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

/** When the engine has decoded the body, the headers that described it are no longer true. */
function flat(headers: Record<string, string | string[]>): [string, string][] {
  const isDecoded = "content-encoding" in headers;
  return Object.entries(headers)
    .filter(([name]) => !isDecoded || !/^content-(encoding|length)$/.test(name))
    .flatMap(([name, values]) => [values].flat().map((value): [string, string] => [name, value]));
}
