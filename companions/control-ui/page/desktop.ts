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

const HISTORY_LENGTH = 300;

/** The desktop as this page speaks with it. Remembers what it heard, and has the page drawn anew after each change. */
export class Desktop {
  readonly bridge: Bridge = window.pellowmarshDesktop ?? {};
  /** Newest first. */
  readonly history: News[] = [];
  /** Draws the page anew. To be called after each change of something that the page shows. */
  readonly changed: () => void;
  readonly #latest = new Map<string, News>();
  readonly #listeners: { readonly event: string; readonly hear: (data: never) => void }[] = [];

  constructor(changed: () => void) {
    this.changed = changed;
  }

  /** Hears every event. A view that only shows the last one finds it with `latest`. */
  listen<T>(event: string, hear: (data: T) => void): void {
    this.#listeners.push({ event, hear });
  }

  subscribe(events: readonly string[]): void {
    for (const name of events) {
      void this.bridge[name]?.((data: unknown) => {
        for (const { event, hear } of this.#listeners) if (event === name) hear(data as never);
        this.note(name, data);
      });
    }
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

  latest(name: string): News | undefined {
    return this.#latest.get(name);
  }

  note(name: string, data: unknown): void {
    const news = { id: (this.history[0]?.id ?? 0) + 1, name, at: new Date(), data };
    this.#latest.set(name, news);
    this.history.unshift(news);
    this.history.length = Math.min(this.history.length, HISTORY_LENGTH);
    this.changed();
  }
}
