import type { Happening, Plain } from "./events.ts";

export interface Ports {
  createChannel(): readonly [Port, Port];
}

/** One end of a message channel between the main process and a page. */
export interface Port {
  /** Messages wait until `start`. */
  start(): void;
  post(data: Plain): void;
  close(): void;
  readonly message: Happening<{ readonly data: Plain }>;
  /** Also after one's own `close`, and when the page at the other end is gone. */
  readonly closed: Happening<void>;
}
