/**
 * The live channel `/ws`. A client proves itself in its first message, never in the address, and then hears of every
 * change: `{type: "welcome", version, activity}`, `{type: "activity", activity}`, `{type: "config"}`.
 */
import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import type { Control } from "../../common/control.ts";
import { record } from "../../common/http.ts";
import { refuseUpgrade, WebSocketConnection } from "../../common/web-socket.ts";
import { isSameSecret } from "../proofs.ts";

/** The renderer's own origin, and the name under which a Chromium page sends it. */
const ORIGINS = ["pellowmarsh-app://desktop", "https://desktop.pellowmarsh-app.invalid"];
const HELLO_TIMEOUT_MS = 2_000;

export class LiveChannel {
  readonly #clients = new Set<WebSocketConnection>();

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

  async accept(request: IncomingMessage, socket: Duplex): Promise<void> {
    const path = request.url?.split("?", 1)[0];
    const fault = await this.#control.strike(`GET ${path}`, ["status", "old", "cut"]);
    if (path !== "/ws" || fault?.do === "old") return refuseUpgrade(socket, "404 Not Found");
    if (fault?.do === "status") return refuseUpgrade(socket, `${fault.status ?? 500} Refused`);
    if (!ORIGINS.includes(request.headers.origin ?? "")) return refuseUpgrade(socket, "403 Forbidden");
    const client = WebSocketConnection.accept(request, socket);
    if (!client) return;
    const impatience = setTimeout(() => client.close(4408, "no hello"), HELLO_TIMEOUT_MS);
    client.onClose = () => {
      clearTimeout(impatience);
      if (this.#clients.delete(client)) this.#control.note("channel-closed");
    };
    client.onMessage = (text) => {
      const message = parse(text);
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
      if (fault?.do === "cut") socket.destroy();
    };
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
