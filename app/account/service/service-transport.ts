import type { IncomingMessage } from "node:http";
import { request } from "node:https";
import type { ServiceConnections } from "./service-connections.ts";

/** Far more than the service ever says. */
const MAX_REPLY = 1024 * 1024;

interface ServiceRequest {
  readonly method: string;
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body?: string | undefined;
  /** Leaves the reply's body out. */
  readonly ignoresBody: boolean;
  /** Ends the request, at whatever stage. */
  readonly signal: AbortSignal;
  /** Called before the first byte goes to the service: from then on it may act on the request. */
  sending(): void;
}

export interface ServiceReply {
  readonly status: number;
  readonly body: string;
}

export type SendServiceRequest = (request: ServiceRequest) => Promise<ServiceReply>;

/**
 * Sends each request over a connection of its own: the service may close one that is kept open just when a request is sent.
 * Follows no redirect, and keeps nothing.
 */
export function serviceTransport(connections: ServiceConnections): SendServiceRequest {
  const agent = connections.agent();
  return ({ method, url, headers, body, ignoresBody, signal, sending }) =>
    new Promise((resolve, reject) => {
      const length = body === undefined ? {} : { "Content-Length": String(Buffer.byteLength(body)) };
      const outgoing = request(
        url,
        { method, headers: { ...headers, ...length, "Cache-Control": "no-cache" }, agent, signal },
        (reply) => {
          const { statusCode: status = 0 } = reply;
          if (ignoresBody) {
            resolve({ status, body: "" });
            reply.destroy();
          } else {
            textOf(reply).then((received) => resolve({ status, body: received }), reject);
          }
        },
      );
      outgoing.on("socket", sending);
      outgoing.on("error", reject).end(body);
      // Before it has a connection, a request doesn't tell of its end.
      signal.addEventListener("abort", () => reject(signal.reason), { once: true });
    });
}

async function textOf(reply: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of reply) {
    size += chunk.length;
    if (size > MAX_REPLY) throw new Error("The account service answers without an end.");
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString("utf8");
}
