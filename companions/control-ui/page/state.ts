/*
 * Keeps one shared picture of the desktop and its gateway, and tells listeners when it changes.
 * Events and first answers from the desktop set the fields; a connection goes through #follow,
 * which decides whether #connect must open another socket. What the socket brings updates the
 * channel and the activity. Most changes pass through note, which also writes them to a short log.
 */
import { type BootState, type BootStatus, type Connection, call, subscribe } from "./desktop.ts";

export interface Activity {
  readonly running: number;
}

/** What the page knows of the desktop and its gateway. Views draw themselves again on every change. */
export class DesktopState {
  boot: BootState | null = null;
  connection: Connection | null = null;
  channel: "closed" | "opening" | "open" = "closed";
  activity: Activity | null = null;
  sessionKey: string | null = null;
  readonly events: string[] = [];
  readonly #listeners = new Set<() => void>();
  #socket: WebSocket | null = null;
  #retry = 0;

  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Subscribes first and asks afterwards, so that no change falls in between. */
  async start(): Promise<void> {
    subscribe<BootStatus>("onBootStatus", (status) => {
      this.boot = { status, error: null };
      this.note("boot status", status);
    });
    subscribe<{ message: string }>("onBootError", (error) => {
      // Before any boot state is known there is nothing to attach the error to, so it goes into
      // the log alone.
      if (this.boot) this.boot = { ...this.boot, error };
      this.note("boot error", error);
    });
    subscribe<Connection>("onGatewayConnectionChanged", (connection) => {
      this.#follow(connection);
      this.note("connection", { ...connection, authToken: connection.authToken && "…" });
    });
    subscribe("onSessionDeepLink", () => void this.#takeSession());
    for (const name of [
      "onSystemResume",
      "onWindowHidden",
      "onAccountState",
      "onUpdateState",
      "onRecoveryState",
      "onMigrationProgress",
      "onWorkbenchSurfaceEvent",
    ]) {
      subscribe(name, (data) => this.note(name, data));
    }
    this.boot = await call<BootState>("getBootState");
    this.#follow(await call<Connection>("getGatewayConnection"));
    await this.#takeSession();
  }

  note(what: string, data: unknown): void {
    const time = new Date().toLocaleTimeString();
    this.events.unshift(`${time}  ${what}  ${data === undefined ? "" : JSON.stringify(data)}`);
    // Cuts off the oldest entry, as new ones go in front: 201 become 200. With 3 entries the
    // length stays 3, where a plain 200 would add empty places.
    this.events.length = Math.min(this.events.length, 200);
    this.#changed();
  }

  #changed(): void {
    // Goes through a copy, so that listeners added or removed meanwhile don't alter this round.
    for (const listener of [...this.#listeners]) listener();
  }

  /** The session is taken after every announcement: the shell keeps it until somebody does. */
  async #takeSession(): Promise<void> {
    const session = await call<string | null>("getPendingSessionDeepLink");
    if (session === null) return;
    this.sessionKey = session;
    this.note("session", session);
  }

  #follow(connection: Connection): void {
    // An answer can arrive after a newer event. With revision 5 held, a 4 is dropped, while
    // another 5 is taken.
    if (this.connection && connection.revision < this.connection.revision) return;
    // The status is left out, so a change of status alone keeps a standing socket.
    const isSame =
      connection.wsUrl === this.connection?.wsUrl && connection.authToken === this.connection?.authToken;
    this.connection = connection;
    if (!isSame || !this.#socket) this.#connect();
    this.#changed();
  }

  #connect(): void {
    clearTimeout(this.#retry);
    const previous = this.#socket;
    // Has to come before close(): the old socket's onclose then finds that it is no longer the
    // current one, and starts no retry.
    this.#socket = null;
    previous?.close();
    const { wsUrl, authToken } = this.connection ?? {};
    this.channel = "closed";
    if (!wsUrl) return;
    const socket = new WebSocket(wsUrl);
    this.#socket = socket;
    this.channel = "opening";
    socket.onopen = () => socket.send(JSON.stringify({ type: "hello", token: authToken }));
    socket.onmessage = ({ data }) => {
      const message = JSON.parse(String(data));
      if (message.type === "welcome") this.channel = "open";
      if (message.activity) this.activity = message.activity;
      this.note("gateway", message);
    };
    socket.onclose = () => {
      if (this.#socket !== socket) return;
      this.#socket = null;
      this.channel = "closed";
      this.#changed();
      // The shell tells when the gateway is gone for good; anything else is worth another try.
      if (this.connection?.status === "ready") this.#retry = setTimeout(() => this.#connect(), 1_000);
    };
  }
}
