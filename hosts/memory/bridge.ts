import type { PageHost, PagePort, Sender } from "../../app/platform/bridge.ts";
import type { Plain } from "../../app/platform/events.ts";
import { BridgeHub } from "../common/bridge-hub.ts";
import type { LocalPort } from "../common/port.ts";
import type { MemoryFrame } from "./frames.ts";
import type { MemoryPage } from "./page.ts";

/** From where a page speaks: its top frame when left out; with an address, the frame is there from now on. */
export interface SpeakingFrame {
  readonly url?: string;
  readonly frame?: MemoryFrame | null;
}

export class MemoryBridge extends BridgeHub {
  /** A page calls an operation. What crosses is copied, and of a failure only its message arrives. */
  async call(
    page: MemoryPage,
    operation: string,
    arguments_: readonly unknown[],
    from?: SpeakingFrame,
  ): Promise<unknown> {
    const copies = structuredClone([...arguments_]) as Plain[];
    return structuredClone(await this.answer(operation, this.#sender(page, from), copies));
  }

  /** A page sends a message without a reply. */
  tell(page: MemoryPage, channel: string, value: Plain, from?: SpeakingFrame): void {
    this.deliver(channel, this.#sender(page, from), structuredClone(value));
  }

  #sender(page: MemoryPage, from: SpeakingFrame = {}): Sender {
    const frame = from.frame === undefined ? page.topFrame : from.frame;
    if (frame && from.url !== undefined) frame.url = from.url;
    return { page, frame };
  }
}

/** What a page script gets in one frame, and what it has exposed to that frame's page. */
export function pageHostFor(bridge: MemoryBridge, page: MemoryPage, frame: MemoryFrame) {
  const exposed: Record<string, Readonly<Record<string, unknown>>> = {};
  const host: PageHost = {
    isTopFrame: frame.parent === null,
    request: (operation, arguments_) => bridge.call(page, operation, arguments_, { frame }),
    tell: (channel, value) => bridge.tell(page, channel, value as Plain, { frame }),
    on: (event, listener) =>
      page.received.listen((message) => {
        if (message.event === event) listener(message.data);
      }),
    expose: (name, functions) => {
      exposed[name] = functions;
    },
    pathOf: async (file) => ("path" in file && typeof file.path === "string" ? file.path : ""),
    // A page's script stands still here, which no test in the same process could end.
    ask: () => {
      throw new Error("The memory host cannot hold a script; use page.ask.");
    },
    onPort: (channel, listener) =>
      page.portSent.listen((sent) => {
        if (sent.channel === channel) listener(sent.data, [portIn(sent.port)]);
      }),
  };
  return { host, exposed };
}

/** A port as scripts of a page have it. */
function portIn(port: LocalPort): PagePort {
  const own: PagePort = {
    onmessage: null,
    postMessage: (data) => port.post(data as Plain),
    start: () => port.start(),
    close: () => port.close(),
  };
  port.message.listen((event) => own.onmessage?.(event));
  return own;
}
