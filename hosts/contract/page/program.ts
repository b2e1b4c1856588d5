import type { PageProgram } from "../../../app/platform/bridge.ts";

/** Uses what the application's own page scripts use. */
export const contractProgram: PageProgram = {
  run(host) {
    host.onPort("echo", (data, [port]) => {
      if (!port) return;
      port.onmessage = (event) => port.postMessage({ heard: event.data });
      port.start();
      port.postMessage({ begun: data });
    });
    host.expose("contract", { ask: (text: string) => host.ask({ text }) });
  },
  inPage: () => {
    const { contract } = globalThis as unknown as { readonly contract: { ask(text: string): string | null } };
    Reflect.set(globalThis, "askTwice", (text: string) => contract.ask(text + text));
  },
};
