import { type ChannelState, LiveChannel } from "./live-channel.ts";

/** The bridge as the desktop shell gives it: every operation answers a promise. */
type Bridge = Readonly<Record<string, (...arguments_: readonly unknown[]) => Promise<unknown>>>;

declare global {
  interface Window {
    readonly pellowmarshDesktop?: Bridge;
  }
}

/** An event of the desktop, or a message of the gateway. */
export interface News {
  readonly id: number;
  readonly name: string;
  readonly at: Date;
  readonly data: unknown;
}

export interface BootState {
  readonly status: { readonly phaseId: string; readonly label: string };
  readonly error: { readonly message: string } | null;
}

export interface Connection {
  readonly revision: number;
  readonly status: "starting" | "ready" | "stopped" | "error";
  readonly instanceId: string | null;
  readonly httpUrl: string | null;
  readonly wsUrl: string | null;
  readonly authToken: string | null;
  readonly error: string | null;
}

/** How long a state may last that should pass by itself. */
const PATIENCE_MS = 10_000;
const HISTORY_LENGTH = 300;

/**
 * Everything that this page knows of the desktop and its gateway. Each change draws the page anew; whoever draws finds
 * here what was last said, so a view needs no listeners of its own.
 */
export class Desktop {
  readonly bridge: Bridge = window.pellowmarshDesktop ?? {};
  /** Newest first. */
  readonly history: News[] = [];
  boot: BootState | null = null;
  connection: Connection | null = null;
  /** How many tasks the gateway has, by kind. */
  activity: Readonly<Record<string, number>> = {};
  /** The gateway has been on its way for so long that the user may want to do something about it. */
  isSlow = false;
  /** The user has asked for another gateway. The old one may take half a minute to end. */
  isRestarting = false;
  readonly #channel = new LiveChannel((message) => this.#hearGateway(message));
  readonly #latest = new Map<string, News>();
  readonly #draw: () => void;
  #shownState = "";
  #patience = 0;

  constructor(draw: () => void) {
    this.#draw = draw;
  }

  get channel(): ChannelState {
    return this.#channel.state;
  }

  /** Listens first and asks afterwards, so that no change falls in between. */
  async start(events: readonly string[], openSession: (key: string) => void): Promise<void> {
    const takeSession = async () => {
      const key = await this.call<string | null>("getPendingSessionDeepLink");
      if (key !== null) openSession(key);
    };
    for (const name of events) {
      void this.bridge[name]?.((data: unknown) => {
        this.#hear(name, data);
        // The shell keeps a session until somebody takes it, also one that it has announced.
        if (name === "onSessionDeepLink") void takeSession();
      });
    }
    this.boot = await this.call<BootState>("getBootState");
    this.#follow(await this.call<Connection>("getGatewayConnection"));
    await takeSession();
  }

  async call<T = unknown>(name: string, ...arguments_: readonly unknown[]): Promise<T> {
    const operation = this.bridge[name];
    if (!operation) throw new Error(`This desktop has no operation ${name}.`);
    return (await operation(...arguments_)) as T;
  }

  /** The same for operations that answer `{ok, error}`: fails when they did. */
  async order(name: string, ...arguments_: readonly unknown[]): Promise<void> {
    const answer = await this.call<{ ok?: boolean; error?: string } | undefined>(name, ...arguments_);
    if (answer?.ok === false) throw new Error(answer.error ?? "The desktop did not do it.");
  }

  async restartGateway(): Promise<void> {
    this.isRestarting = true;
    this.#changed();
    try {
      await this.order("retryStartup");
    } finally {
      this.isRestarting = false;
      this.#changed();
    }
  }

  /** What came last under an event's name. */
  latest(name: string): News | undefined {
    return this.#latest.get(name);
  }

  /** Asks the gateway itself, through the desktop, which proves who is asking. */
  async gateway<T = unknown>(method: string, path: string, body?: unknown): Promise<T> {
    const response = await fetch(path, {
      method,
      headers: { "content-type": "application/json" },
      ...(body === undefined ? {} : { body: JSON.stringify(body) }),
    });
    if (!response.ok) throw new Error(`The gateway answered ${response.status}.`);
    return (response.status === 204 ? null : await response.json()) as T;
  }

  note(name: string, data: unknown): void {
    const news = { id: (this.history[0]?.id ?? 0) + 1, name, at: new Date(), data };
    this.#latest.set(name, news);
    this.history.unshift(news);
    this.history.length = Math.min(this.history.length, HISTORY_LENGTH);
    this.#changed();
  }

  #hear(name: string, data: unknown): void {
    if (name === "onBootStatus") this.boot = { status: data as BootState["status"], error: null };
    if (name === "onBootError" && this.boot) this.boot = { ...this.boot, error: data as BootState["error"] };
    if (name === "onGatewayConnectionChanged") this.#follow(data as Connection);
    this.note(name, data);
  }

  #hearGateway(message: Readonly<Record<string, unknown>> | null): void {
    if (message?.activity) this.activity = message.activity as Desktop["activity"];
    if (message) this.note("gateway", message);
    else this.#changed();
  }

  #follow(connection: Connection): void {
    if (this.connection && connection.revision < this.connection.revision) return;
    this.connection = connection;
    this.#channel.follow(connection);
    this.#changed();
  }

  #changed(): void {
    const isOpen = this.channel === "open";
    const state = [this.boot?.status.phaseId, this.connection?.status, isOpen, this.isRestarting].join();
    if (state !== this.#shownState) {
      this.#shownState = state;
      this.isSlow = false;
      clearTimeout(this.#patience);
      this.#patience = window.setTimeout(() => {
        this.isSlow = true;
        this.#draw();
      }, PATIENCE_MS);
    }
    this.#draw();
  }
}
