import type { Plain } from "./events.ts";
import type { Frame, Page } from "./pages.ts";

/** Who sent something over the bridge; known before an argument is read. */
export interface Sender {
  readonly page: Page;
  readonly frame: Frame | null;
}

/** The main process's end of the bridge. */
export interface Bridge {
  /**
   * One handler an operation; a second one throws. When the handler fails, the page's call fails with exactly that
   * message, without a prefix.
   */
  handle(operation: string, handler: (sender: Sender, ...arguments_: Plain[]) => unknown): void;
  /** One-way, no reply. */
  hear(channel: string, listener: (sender: Sender, value: Plain) => void): () => void;
}

/** The page's end: page scripts are written against it, and each host bundles them with its own answer. */
export interface PageHost {
  /** A script exposes functions only in the top frame. */
  readonly isTopFrame: boolean;
  request(operation: string, arguments_: readonly unknown[]): Promise<unknown>;
  tell(channel: string, value: unknown): void;
  /** Answers how to stop listening. */
  on(event: string, listener: (data: unknown) => void): () => void;
  /** The page sees this object and nothing behind it. */
  expose(name: string, functions: Readonly<Record<string, unknown>>): void;
  /** The path of a file object of the page; empty for files that the page made itself. */
  pathOf(file: object): Promise<string>;
  /** Asks the page's rule `onQuestion`; the script stands still until the answer. */
  ask(value: Plain): string | null;
  onPort(channel: string, listener: (data: unknown, ports: readonly PagePort[]) => void): () => void;
}

/** A script of the application that runs in a page before the page's own, in every document but the empty ones of frames. */
export interface PageProgram {
  /** In a world that shares the document with the page, but no variable. */
  run(host: PageHost): void;
  /**
   * Runs after that among the page's own scripts, before the first of them. Only its text goes there. So it can use nothing from
   * around it, and must be an arrow function: the text of a method is no expression.
   */
  readonly inPage?: () => void;
}

/** A message port as a page has it. */
export interface PagePort {
  postMessage(data: unknown): void;
  start(): void;
  close(): void;
  onmessage: ((event: { readonly data: unknown }) => void) | null;
}
