/*
 * Keeps the host's end of each port under a number and passes messages between it and the page by
 * that number. A new port is announced to the document first, then listened to, and started last.
 * All ports are closed when the top frame gets another document, the renderer goes or the page is
 * destroyed.
 */
import type { Plain } from "../../app/platform/events.ts";
import type { Port } from "../../app/platform/ports.ts";
import { LocalPort } from "../common/port.ts";
import type { ChromiumPage } from "./page.ts";
import type { HostContext } from "./page-target.ts";
import type { FromPage } from "./wire.ts";

/** The ports that a page was sent. They stay here, and what goes through them travels like everything else. */
export class PagePorts {
  readonly #page: ChromiumPage;
  readonly #ports = new Map<number, LocalPort>();
  #lastId = 0;

  constructor(page: ChromiumPage) {
    this.#page = page;
    page.navigationCommitted.listen(({ isTopFrame }) => isTopFrame && this.#closeAll());
    page.rendererGone.listen(() => this.#closeAll());
    page.destroyed.listen(() => this.#closeAll());
  }

  send(context: HostContext | null, channel: string, data: Plain, port: Port): void {
    if (!(port instanceof LocalPort)) throw new Error("The port belongs to another host.");
    if (!context) return port.close();
    // Numbers aren't used twice, so a late message for a closed port finds nothing and is dropped.
    const id = ++this.#lastId;
    const { target } = this.#page;
    this.#ports.set(id, port);
    target.tellContext(context, { kind: "port", port: id, channel, data });
    port.message.listen((message) =>
      target.tellContext(context, { kind: "portMessage", port: id, data: message.data }),
    );
    port.closed.listen(() => this.#ports.delete(id));
    port.start();
  }

  heard(message: Extract<FromPage, { kind: "portMessage" | "portClosed" }>): void {
    const port = this.#ports.get(message.port);
    if (message.kind === "portClosed") port?.close();
    else port?.post(message.data as Plain);
  }

  #closeAll(): void {
    // The map isn't cleared here: the closed listener from send removes each port.
    for (const port of this.#ports.values()) port.close();
  }
}
