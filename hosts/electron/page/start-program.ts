import type { PageProgram } from "../../../app/platform/bridge.ts";
import { contextBridge, ipcRenderer } from "./electron.ts";
import { pageHost } from "./page-host.ts";

/** Each page script has a file of its own, which the engine runs in a world apart from the page's. */
export function startProgram({ run, inPage }: PageProgram): void {
  run(pageHost);
  // The engine takes the function's text into the page's world.
  if (inPage) contextBridge.executeInMainWorld({ func: inPage });
  // A finger or a screen reader clicks without mouse and keys, so the main process does not see it.
  addEventListener("click", (event) => event.isTrusted && ipcRenderer.send("pressed"), { capture: true });
  // Nor does it see when the user dictates, or picks words from a panel. What comes by a key is told a second time.
  addEventListener(
    "beforeinput",
    ({ inputType, isTrusted }) =>
      isTrusted && /^insert(Composition|Replacement)?Text$/.test(inputType) && ipcRenderer.send("written"),
    { capture: true },
  );
}
