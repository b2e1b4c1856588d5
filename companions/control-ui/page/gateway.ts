import type { Desktop } from "./desktop.ts";
import { type ChannelState, LiveChannel } from "./live-channel.ts";

interface BootState {
  readonly status: { readonly phaseId: string; readonly label: string };
  readonly error: { readonly message: string } | null;
}

interface Connection {
  readonly revision: number;
  readonly status: "starting" | "ready" | "stopped" | "error";
  readonly instanceId: string | null;
  readonly httpUrl: string | null;
  readonly wsUrl: string | null;
  readonly authToken: string | null;
  readonly error: string | null;
}

export interface GatewayState {
  readonly mood: "good" | "wait" | "bad";
  readonly word: string;
  readonly text: string;
  /** The state won't pass by itself, or has lasted so long that the user is offered help. */
  readonly needsHelp: boolean;
}

/** How long a state may last that should pass by itself. */
const PATIENCE_MS = 10_000;

/** The agent's gateway, as the desktop and the gateway itself tell of it. */
export class Gateway {
  boot: BootState | null = null;
  connection: Connection | null = null;
  /** How many tasks it has, by kind. */
  activity: Readonly<Record<string, number>> = {};
  readonly #desktop: Desktop;
  readonly #channel = new LiveChannel((message) => this.#hear(message));
  /** The user has asked for another gateway. The old one may take half a minute to end. */
  #isRestarting = false;
  #isSlow = false;
  #timer = 0;
  #lastWord = "";

  constructor(desktop: Desktop) {
    this.#desktop = desktop;
    desktop.listen<BootState["status"]>("onBootStatus", (status) => {
      this.boot = { status, error: null };
      this.#changed();
    });
    desktop.listen<BootState["error"]>("onBootError", (error) => {
      if (this.boot) this.boot = { ...this.boot, error };
      this.#changed();
    });
    desktop.listen<Connection>("onGatewayConnectionChanged", (connection) => this.#follow(connection));
  }

  /** To be called once the desktop's events are heard, so that no change falls in between. */
  async start(): Promise<void> {
    this.boot = await this.#desktop.call<BootState>("getBootState");
    this.#follow(await this.#desktop.call<Connection>("getGatewayConnection"));
  }

  get channel(): ChannelState {
    return this.#channel.state;
  }

  /** The state of the gateway for all parts of the page, so that they say the same. */
  get state(): GatewayState {
    const bad = (word: string, text: string): GatewayState => ({ mood: "bad", word, text, needsHelp: true });
    const wait = (word: string, text: string): GatewayState => ({
      mood: "wait",
      word,
      text,
      needsHelp: this.#isSlow,
    });
    const status = this.connection?.status ?? "starting";
    const error = this.connection?.error ?? this.boot?.error?.message;

    if (this.#isRestarting) {
      return { ...wait("Restarting…", "The gateway is ending its work."), needsHelp: false };
    }
    if (status === "ready" && this.channel === "open") {
      return { mood: "good", word: "Connected", text: "Ready when you are.", needsHelp: false };
    }
    if (status === "ready" && this.channel === "silent") {
      return bad("No answer", "The gateway runs, but it does not answer.");
    }
    if (status === "ready") {
      return wait("Connecting…", "The gateway runs, but this page has no connection to it.");
    }
    if (status === "error" || error) return bad("Could not start", error ?? "The gateway could not start.");
    if (status === "stopped") return wait("Stopped", "The gateway has stopped.");
    const step = this.boot?.status.label ?? "The gateway is still on its way";
    return wait("Starting…", `${step}. The first start can take a few minutes.`);
  }

  async restart(): Promise<void> {
    this.#isRestarting = true;
    this.#changed();
    try {
      await this.#desktop.order("retryStartup");
    } finally {
      this.#isRestarting = false;
      this.#changed();
    }
  }

  /** Asks the gateway itself. The request goes through the desktop, which adds the owner's token. */
  async ask<T = unknown>(method: string, path: string, body?: unknown): Promise<T> {
    const response = await fetch(path, {
      method,
      headers: { "content-type": "application/json" },
      // A text is the content of a file, and is sent as it is.
      ...(body === undefined ? {} : { body: typeof body === "string" ? body : JSON.stringify(body) }),
    });
    if (!response.ok) throw new Error(`The gateway answered ${response.status}.`);
    return (response.status === 204 ? null : await response.json()) as T;
  }

  #hear(message: Readonly<Record<string, unknown>> | null): void {
    if (message?.activity) this.activity = message.activity as Gateway["activity"];
    if (message) this.#desktop.note("gateway", message);
    this.#changed();
  }

  #follow(connection: Connection): void {
    if (this.connection && connection.revision < this.connection.revision) return;
    this.connection = connection;
    this.#channel.follow(connection);
    this.#changed();
  }

  /** Each new state may last `PATIENCE_MS` before the user is offered help. */
  #changed(): void {
    const { word } = this.state;
    if (word !== this.#lastWord) {
      this.#lastWord = word;
      this.#isSlow = false;
      clearTimeout(this.#timer);
      this.#timer = window.setTimeout(() => {
        this.#isSlow = true;
        this.#desktop.changed();
      }, PATIENCE_MS);
    }
    this.#desktop.changed();
  }
}
