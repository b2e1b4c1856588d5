import type { PageHost, PagePort } from "../../../app/platform/bridge.ts";
import { contextBridge, ipcRenderer, webUtils } from "./electron.ts";

/** Answers how to stop. That function reaches the page, so it gives nothing of the engine back. */
function hearOn(channel: string, hear: Parameters<typeof ipcRenderer.on>[1]): () => void {
  // A page subscribes as often as it likes. From the eleventh time on, the engine would take that for a leak.
  ipcRenderer.setMaxListeners(0);
  ipcRenderer.on(channel, hear);
  return () => {
    ipcRenderer.removeListener(channel, hear);
  };
}

/** The page's end of the bridge, for every script that runs before a page's own. */
export const pageHost: PageHost = {
  isTopFrame: window === window.top,

  async request(operation, arguments_) {
    // The engine would put a prefix before a failure, so the main process sends it as a value.
    const outcome = await ipcRenderer.invoke("request", operation, arguments_);
    if (typeof outcome !== "object" || outcome === null) throw new Error("The application did not answer.");
    if ("failure" in outcome) throw new Error(String(outcome.failure));
    return "value" in outcome ? outcome.value : undefined;
  },

  tell: (channel, value) => ipcRenderer.send("tell", channel, value),

  on(event, listener) {
    const hear = (_event: unknown, name: unknown, data: unknown) => {
      if (name === event) listener(data);
    };
    return hearOn("event", hear);
  },

  expose: (name, functions) => contextBridge.exposeInMainWorld(name, functions),

  async pathOf(file) {
    try {
      return webUtils.getPathForFile(file);
    } catch {
      // The page has passed something that is no file.
      return "";
    }
  },

  ask(value) {
    const answer = ipcRenderer.sendSync("ask", value);
    return typeof answer === "string" ? answer : null;
  },

  onPort(channel, listener) {
    const hear = (event: { readonly ports: readonly PagePort[] }, sent: unknown) => {
      if (Array.isArray(sent) && sent[0] === channel) listener(sent[1], event.ports);
    };
    return hearOn("port", hear);
  },
};
