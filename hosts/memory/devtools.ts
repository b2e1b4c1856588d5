import { Signal } from "../../app/core/signal.ts";
import type { DevToolsChannel } from "../../app/platform/devtools.ts";
import type { MemoryPage } from "./page.ts";
import type { World } from "./world.ts";

/** Answers commands from the script `answers.devTools`; a test raises the protocol's events. */
export class MemoryDevTools implements DevToolsChannel {
  readonly message = new Signal<{
    readonly method: string;
    readonly parameters: unknown;
    readonly sessionId: string | null;
  }>();
  readonly detached = new Signal<{ readonly reason: string }>();

  readonly #world: World;
  readonly #page: MemoryPage;
  #isAttached = false;

  constructor(world: World, page: MemoryPage) {
    this.#world = world;
    this.#page = page;
  }

  get isAttached(): boolean {
    return this.#isAttached && !this.#page.isDestroyed;
  }

  attach(version: "1.3"): void {
    if (this.#page.isDestroyed) return;
    this.#world.journal.note("devTools.attach", { page: this.#page, version });
    if (this.#isAttached) throw new Error("The page's DevTools channel is attached already.");
    if (!this.#page.url) throw new Error("A page that never loaded anything has nothing to attach to.");
    this.#isAttached = true;
  }

  detach(): void {
    if (!this.isAttached) return;
    this.#world.journal.note("devTools.detach", { page: this.#page });
    this.end("");
  }

  async send(method: string, parameters: object = {}, sessionId?: string): Promise<unknown> {
    this.#page.requireLife();
    this.#world.journal.note("devTools.send", { page: this.#page, method, parameters, sessionId });
    if (!this.#isAttached) throw new Error("The page's DevTools channel is not attached.");
    return this.#world.answers.devTools(method, parameters, this.#page, sessionId ?? null);
  }

  /** The engine ends the attachment. */
  end(reason: string): void {
    if (!this.#isAttached) return;
    this.#isAttached = false;
    this.detached.raise({ reason });
  }
}
