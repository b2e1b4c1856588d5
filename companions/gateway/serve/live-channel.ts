/**
 * The live channel `/ws`. A client proves itself in its first message, never in the address, and then hears of every
 * change: `{type: "welcome", version, activity}`, `{type: "activity", activity}`, `{type: "config"}`.
 */
import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { WebSocket, WebSocketServer } from "ws";
import type { Control } from "../../common/control.ts";
import { record } from "../../common/http.ts";
import { isSameSecret } from "../proofs.ts";

/** The renderer's own origin, and the name under which a Chromium page sends it. */
const ORIGINS = ["pellowmarsh-app://desktop", "https://desktop.pellowmarsh-app.invalid"];
const HELLO_TIMEOUT_MS = 2_000;
const MESSAGE_LIMIT = 1024 * 1024;

export class LiveChannel {
  readonly #server = new WebSocketServer({ noServer: true, maxPayload: MESSAGE_LIMIT });
  /** The clients that have proved themselves. */
  readonly #clients = new Set<WebSocket>();
  readonly #control: Control;
  /** Null for a gateway that asks for no token. */
  readonly #ownerToken: string | null;
  /** What a client is told first. */
  readonly #welcome: () => object;

  constructor(control: Control, ownerToken: string | null, welcome: () => object) {
    this.#control = control;
    this.#ownerToken = ownerToken;
    this.#welcome = welcome;
  }

  async accept(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
    socket.on("error", () => socket.destroy());
    const path = request.url?.split("?", 1)[0];
    const fault = await this.#control.strike(`GET ${path}`, ["status", "old", "cut"]);
    if (path !== "/ws" || fault?.do === "old") return refuse(socket, "404 Not Found");
    if (fault?.do === "status") return refuse(socket, `${fault.status ?? 500} Refused`);
    if (!ORIGINS.includes(request.headers.origin ?? "")) return refuse(socket, "403 Forbidden");
    this.#server.handleUpgrade(request, socket, head, (client) => {
      const impatience = setTimeout(() => client.close(4408, "no hello"), HELLO_TIMEOUT_MS);
      // The server closes a client by itself when that sends something malformed.
      client.on("error", () => {});
      client.on("close", () => {
        clearTimeout(impatience);
        if (this.#clients.delete(client)) this.#control.note("channel-closed");
      });
      client.on("message", (data) => {
        // A client that was told to leave may still send something.
        if (client.readyState !== WebSocket.OPEN) return;
        const message = parse(String(data));
        if (this.#clients.has(client)) {
          if (message?.type === "ping") client.send(JSON.stringify({ ...message, type: "pong" }));
          return;
        }
        clearTimeout(impatience);
        const isOwner = this.#ownerToken === null || isSameSecret(message?.token, this.#ownerToken);
        if (message?.type !== "hello" || !isOwner) return client.close(4401, "unauthorized");
        this.#clients.add(client);
        this.#control.note("channel-open");
        client.send(JSON.stringify({ type: "welcome", ...this.#welcome() }));
        if (fault?.do === "cut") client.terminate();
      });
    });
  }

  tell(message: object): void {
    for (const client of this.#clients) client.send(JSON.stringify(message));
  }

  close(): void {
    for (const client of this.#clients) client.close(1001, "going away");
  }
}

function parse(text: string): Readonly<Record<string, unknown>> | null {
  try {
    return record(JSON.parse(text));
  } catch {
    return null;
  }
}

function refuse(socket: Duplex, status: string): void {
  socket.end(`HTTP/1.1 ${status}\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`);
}
