import { ipcMain, type WebFrameMain } from "electron";
import type { Bridge, Sender } from "../../app/platform/bridge.ts";
import type { Plain } from "../../app/platform/events.ts";
import { Signal } from "../common/signal.ts";
import { frameOf } from "./frames.ts";
import type { Outcome } from "./outcome.ts";
import type { Pages } from "./pages.ts";

export class ElectronBridge implements Bridge {
  readonly #handlers = new Map<string, (sender: Sender, ...arguments_: Plain[]) => unknown>();
  readonly #told = new Signal<{
    readonly sender: Sender;
    readonly channel: string;
    readonly value: Plain;
  }>();

  constructor(pages: Pages) {
    const senderOf = (event: {
      readonly sender: Electron.WebContents;
      readonly senderFrame: WebFrameMain | null;
    }): Sender | null => {
      const page = pages.of(event.sender);
      return page && { page, frame: frameOf(event.senderFrame) };
    };

    ipcMain.handle(
      "request",
      async (event, operation: string, arguments_: readonly Plain[]): Promise<Outcome> => {
        try {
          const sender = senderOf(event);
          const handler = this.#handlers.get(operation);
          if (!sender || !handler) return { failure: `Nobody answers "${operation}".` };
          return { value: await handler(sender, ...arguments_) };
        } catch (error) {
          return { failure: error instanceof Error ? error.message : String(error) };
        }
      },
    );
    ipcMain.on("tell", (event, channel: string, value: Plain) => {
      const sender = senderOf(event);
      if (sender) this.#told.raise({ sender, channel, value });
    });
    ipcMain.on("ask", (event, value: Plain) => {
      const sender = senderOf(event);
      const reply = (text: string | null) => {
        event.returnValue = text;
      };
      // The page stands still until its answer is set, however long that takes.
      if (sender?.frame) pages.of(event.sender)?.ask({ frame: sender.frame, value, reply });
      else reply(null);
    });
  }

  handle(operation: string, handler: (sender: Sender, ...arguments_: Plain[]) => unknown): void {
    if (this.#handlers.has(operation)) throw new Error(`"${operation}" has its handler already.`);
    this.#handlers.set(operation, handler);
  }

  hear(channel: string, listener: (sender: Sender, value: Plain) => void): () => void {
    return this.#told.listen((told) => {
      if (told.channel === channel) listener(told.sender, told.value);
    });
  }
}
