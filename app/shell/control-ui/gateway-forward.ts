import { type ClientRequestArgs, type IncomingMessage, request as requestHttp } from "node:http";
import { request as requestHttps } from "node:https";
import { pipeline, type Readable } from "node:stream";
import { constants, createBrotliDecompress, createGunzip } from "node:zlib";
import { PatientSocket } from "./patient-socket.ts";
import { streamBody } from "./stream-body.ts";

/** These headers belong to one connection, and a forwarded request uses two. */
const CONNECTION_HEADERS = [
  "connection",
  "keep-alive",
  "proxy-authenticate",
  "proxy-authorization",
  "proxy-connection",
  "te",
  "trailer",
  "transfer-encoding",
  "upgrade",
];
/** As much as browsers take. */
const MOST_HEADER_BYTES = 256 * 1024;
const STATUSES_WITHOUT_BODY = [204, 205, 304];

export interface GatewayForward {
  readonly url: string;
  readonly method: string;
  readonly headers: Headers;
  readonly body: Uint8Array | null;
  readonly signal: AbortSignal;
}

/**
 * Sends one request to the gateway and answers as soon as the head of its answer is there. A redirect comes back as it
 * was sent, and the body streams. Each request has a connection of its own: a kept one may end at a gateway that has
 * just been replaced.
 */
export async function forwardToGateway(forward: GatewayForward): Promise<Response> {
  const answer = await send(forward);
  const status = answer.statusCode ?? 502;
  const headers = new Headers();
  for (let index = 0; index + 1 < answer.rawHeaders.length; index += 2) {
    headers.append(answer.rawHeaders[index] ?? "", answer.rawHeaders[index + 1] ?? "");
  }
  for (const name of CONNECTION_HEADERS) headers.delete(name);

  const hasBody = forward.method !== "HEAD" && !STATUSES_WITHOUT_BODY.includes(status);
  if (!hasBody) answer.resume();
  const body = hasBody ? streamBody(decode(answer, headers)) : null;
  return new Response(body, { status, statusText: answer.statusMessage ?? "", headers });
}

function send({ url, method, headers, body, signal }: GatewayForward): Promise<IncomingMessage> {
  const sent = new Headers(headers);
  for (const name of [...CONNECTION_HEADERS, "content-length"]) sent.delete(name);
  // The answer is decoded here, so only what can be decoded is asked for. A part of a compressed file can't be.
  sent.set("accept-encoding", sent.has("range") ? "identity" : "gzip, br");
  if (body) sent.set("content-length", String(body.byteLength));
  const options = { method, headers: Object.fromEntries(sent), maxHeaderSize: MOST_HEADER_BYTES, signal };
  return new Promise((resolve, reject) => {
    const exchange = url.toLowerCase().startsWith("https:")
      ? requestHttps(url, { ...options, agent: false })
      : requestHttp(url, { ...options, createConnection: connect });
    exchange.on("response", resolve);
    // This listener stays after the head of the answer: an abort then raises the error once more, and the body passes it on.
    exchange.on("error", reject);
    exchange.end(body ?? undefined);
  });
}

function connect({ host, port }: ClientRequestArgs): PatientSocket {
  return new PatientSocket().connect({ host: host ?? "localhost", port: Number(port) });
}

/** Undoes the compression. What described the compressed body must not describe the plain one. */
function decode(answer: IncomingMessage, headers: Headers): Readable {
  if (headers.get("content-length")?.trim() === "0") {
    // Some servers say that an empty body is compressed, and a decoder may fail on it.
    headers.delete("content-encoding");
    return answer;
  }
  const encoding = headers.get("content-encoding")?.trim().toLowerCase();
  const decoder =
    encoding === "gzip" || encoding === "x-gzip"
      ? createGunzip({ flush: constants.Z_SYNC_FLUSH, finishFlush: constants.Z_SYNC_FLUSH })
      : encoding === "br"
        ? createBrotliDecompress({ flush: constants.BROTLI_OPERATION_FLUSH })
        : null;
  if (!decoder) return answer;
  headers.delete("content-encoding");
  headers.delete("content-length");
  // A failure of either end ends the other, and reaches the page through the body.
  return pipeline(answer, decoder, () => {});
}
