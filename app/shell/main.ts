import type { Platform } from "../platform/platform.ts";

const PAGE = `<!doctype html><meta charset="utf-8"><title>Pellowmarsh</title>
<body style="font: 16px system-ui; margin: 3rem"><h1>Pellowmarsh</h1><p id="answer">…</p>
<script type="module" src="/first.js"></script>`;
const SCRIPT = `document.getElementById("answer").textContent =
  "This system speaks " + (await pellowmarshDesktop.getOsLocale()) + ".";`;

/** Builds the application and starts it. */
export function startShell(platform: Platform): void {
  platform.schemes.declareSchemes(["pellowmarsh-app", "pellowmarsh-artifact"]);
  if (!platform.instance.requestInstanceLock()) return platform.application.quit();
  platform.bridge.handle("getOsLocale", () => platform.application.engineLocale);
  platform.application.allWindowsClosed.listen(() => platform.application.quit());
  platform.application.whenReady().then(async () => {
    await platform.storages.mainStorage.serve("pellowmarsh-app", async (request) =>
      new URL(request.url).pathname === "/first.js"
        ? new Response(SCRIPT, { headers: { "content-type": "text/javascript" } })
        : new Response(PAGE, { headers: { "content-type": "text/html" } }),
    );
    const window = platform.windows.createWindow({
      size: { width: 1360, height: 900 },
      minimumSize: { width: 960, height: 640 },
      title: "Pellowmarsh",
      page: { script: "bridge", devTools: true, dialogs: "on", spellCheck: true },
    });
    window.readyToShow.listen(() => window.show());
    await window.page.load("pellowmarsh-app://desktop/");
  });
}
