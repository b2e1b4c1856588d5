import { once } from "node:events";
import { type IncomingMessage, request } from "node:http";

const REPLY_MAX_BYTES = 65_536;

export interface LoopbackReply {
  readonly status: number;
  /** Empty unless it was wanted. */
  readonly text: string;
}

/**
 * One request to a port of this machine: a POST when there is a document to send. It takes a connection of its own, so the answer
 * comes from the program that listens there now. It follows no redirect, and the whole answer has to arrive in time. Loading
 * Node's `fetch` would cost a start more time than all these requests.
 */
export async function requestLoopback(
  port: number,
  path: string,
  document: object | null,
  timeoutMs: number,
  wantsBody: (status: number) => boolean,
): Promise<LoopbackReply> {
  const body = document && Buffer.from(JSON.stringify(document), "utf8");
  const signal = AbortSignal.timeout(Math.max(1, Math.floor(timeoutMs)));
  const exchange = request({
    host: "127.0.0.1",
    port,
    path,
    method: body ? "POST" : "GET",
    agent: false,
    headers: body ? { "Content-Type": "application/json", "Content-Length": body.length } : {},
    signal,
  });
  // An abort after the answer's head raises the error once more, when nothing else listens for it.
  exchange.on("error", () => {});
  try {
    exchange.end(body);
    const [response] = (await once(exchange, "response")) as [IncomingMessage];
    const status = response.statusCode ?? 0;
    const chunks: Buffer[] = [];
    if (wantsBody(status)) {
      let size = 0;
      for await (const chunk of response as AsyncIterable<Buffer>) {
        size += chunk.length;
        if (size > REPLY_MAX_BYTES) throw new Error("The reply is too large.");
        chunks.push(chunk);
      }
    }
    return { status, text: Buffer.concat(chunks).toString("utf8") };
  } catch (error) {
    throw signal.aborted ? signal.reason : error;
  } finally {
    exchange.destroy();
  }
}
