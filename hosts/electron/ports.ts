import { MessageChannelMain, type MessagePortMain } from "electron";
import { Signal } from "../../app/core/signal.ts";
import type { Plain } from "../../app/platform/events.ts";
import type { Port, Ports } from "../../app/platform/ports.ts";

class ElectronPort implements Port {
  readonly native: MessagePortMain;
  readonly message = new Signal<{ readonly data: Plain }>();
  readonly closed = new Signal<void>();

  constructor(native: MessagePortMain) {
    this.native = native;
    native.on("message", ({ data }) => this.message.raise({ data }));
    native.on("close", () => this.closed.raise());
  }

  start(): void {
    this.native.start();
  }

  post(data: Plain): void {
    this.native.postMessage(data);
  }

  close(): void {
    this.native.close();
  }
}

export const electronPorts: Ports = {
  createChannel() {
    const { port1, port2 } = new MessageChannelMain();
    return [new ElectronPort(port1), new ElectronPort(port2)];
  },
};

export function nativePort(port: Port): MessagePortMain {
  if (port instanceof ElectronPort) return port.native;
  throw new Error("The port belongs to another host.");
}
