import { join } from "node:path";
import { atomicWriteFile } from "../core/atomic-write-file.ts";
import type { Clock } from "../core/clock.ts";
import type { DesktopLog } from "../core/desktop-log.ts";
import type { GatewayTelemetry } from "../gateway/gateway-telemetry.ts";
import type { Platform } from "../platform/platform.ts";
import type { DesktopWindows } from "./desktop-windows.ts";

const REQUEST_TIMEOUT_MS = 60_000;

export interface DiagnosticsDownloadDeps {
  readonly platform: Pick<Platform, "application" | "dialogs" | "fileManager">;
  readonly clock: Clock;
  readonly log: DesktopLog;
  readonly windows: DesktopWindows;
  readonly gateway: {
    readonly connection: { readonly gatewayState: { readonly url: string; readonly owned: boolean } };
    readonly stop: { liveLifecycleOwnedGatewayProcesses(): readonly unknown[] };
  };
  readonly telemetry: Pick<GatewayTelemetry, "desktopMonitoredFetch">;
}

/** Saves the gateway's diagnostics where the user chooses. Without them the logs folder opens: there is always something to attach. */
export async function downloadDiagnostics(deps: DiagnosticsDownloadDeps): Promise<void> {
  const { platform, log, gateway, telemetry } = deps;
  const { url, owned } = gateway.connection.gatewayState;
  // When our own gateway has gone, another program may have its port, and would give the user a file of its own.
  const isServed = url !== "" && (!owned || gateway.stop.liveLifecycleOwnedGatewayProcesses().length > 0);
  const openLogs = () => platform.fileManager.openPath(join(platform.application.userDataDir, "logs"));
  log("diagnostics_download_requested");
  if (!isServed) {
    await openLogs();
    return;
  }
  try {
    const response = await telemetry.desktopMonitoredFetch(`${url}/api/v1/diagnostics/bundle`, {
      method: "POST",
      headers: { "Content-Type": "application/json" },
      body: "{}",
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    });
    if (!response.ok) {
      log("diagnostics_download_failed", { status: response.status });
      await response.body?.cancel();
      await openLogs();
      return;
    }
    // Read whole before the dialog: the time would run out while the user is still choosing.
    const bundle = new Uint8Array(await response.arrayBuffer());
    const path = await chooseDestination(deps);
    if (!path) return;
    // Whole or not at all: nobody should send half an archive to support.
    await atomicWriteFile(path, bundle, 0o666);
    log("diagnostics_download_saved", { bytes: bundle.byteLength });
    platform.fileManager.revealPath(path);
  } catch (error) {
    log("diagnostics_download_failed", { error: (error as Error).message });
    await openLogs();
  }
}

function chooseDestination({ platform, clock, windows }: DiagnosticsDownloadDeps): Promise<string | null> {
  const stamp = new Date(clock.wall()).toISOString().replace(/[:.]/g, "-");
  const suggested = join(platform.application.downloadsDir, `pellowmarsh-bundle-${stamp}.zip`);
  const filter = { name: "Zip archive", extensions: ["zip"] };
  return platform.dialogs.chooseSavePath(windows.currentMainWindow(), { suggested, filter });
}
