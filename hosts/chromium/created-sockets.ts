import type { ChromiumPage } from "./page.ts";

export interface CreatedSocket {
  readonly url: URL;
  readonly page: ChromiumPage;
}

/**
 * How long to wait for the page's news of a socket. It may come a little later than the connection, and from some workers it
 * never comes.
 */
const PATIENCE = 200;

/** The WebSockets that pages have just created: their connections do not tell whose they are. */
export class CreatedSockets {
  readonly #created = new Set<CreatedSocket>();
  readonly #waiting = new Set<() => void>();

  add(url: string, page: ChromiumPage): void {
    if (!URL.canParse(url)) return;
    this.#created.add({ url: new URL(url), page });
    for (const look of [...this.#waiting]) look();
  }

  forget(page: ChromiumPage): void {
    for (const socket of this.#created) if (socket.page === page) this.#created.delete(socket);
  }

  /** Finds the socket behind a connection, once. For an encrypted connection, the address names only the server. */
  take(url: URL): Promise<CreatedSocket | null> {
    return new Promise((resolve) => {
      const end = (socket: CreatedSocket | null) => {
        clearTimeout(timer);
        this.#waiting.delete(look);
        if (socket) this.#created.delete(socket);
        resolve(socket);
      };
      const look = () => {
        const socket = [...this.#created].find((created) => isSame(created.url, url));
        if (socket) end(socket);
      };
      const timer = setTimeout(() => end(null), PATIENCE);
      this.#waiting.add(look);
      look();
    });
  }
}

function isSame(created: URL, seen: URL): boolean {
  return seen.protocol === "wss:"
    ? created.protocol === "wss:" && created.host === seen.host
    : created.href === seen.href;
}
