import { exposeDesktopBridge } from "../../../app/bridge/page/desktop-bridge.ts";
import { ipcRenderer } from "./electron.ts";
import { pageHost } from "./page-host.ts";

exposeDesktopBridge(pageHost);

// A finger or a screen reader clicks without mouse and keys, so the main process does not see it.
addEventListener("click", (event) => event.isTrusted && ipcRenderer.send("pressed"), { capture: true });
