import { join } from "node:path";
import type { Application } from "../../platform/application.ts";
import type { GatewayRuntimes } from "../../profile/recovery/gateway-runtime.ts";

export interface ApplicationLocations {
  /** Holds the application's own pages. */
  readonly pagesDir: string;
  readonly bootPagePath: string;
  /** The built Control UI. */
  readonly desktopRendererDistPath: string;
  readonly appIconPath: string;
}

/** On Linux, web views read neither of these formats, so it gets a PNG. */
const ICONS: Partial<Record<NodeJS.Platform, string>> = { win32: "icon.ico", darwin: "icon.icns" };

/** Where the application finds its own files, packaged and in development. */
export function applicationLocations(
  { isPackaged, platform, appDir, resourcesDir }: Application,
  { packagedRuntimeRoot, repoRoot }: GatewayRuntimes,
): ApplicationLocations {
  const pagesDir = isPackaged ? resourcesDir : join(appDir, "src");
  return {
    pagesDir,
    bootPagePath: join(pagesDir, "boot.html"),
    desktopRendererDistPath: isPackaged
      ? join(packagedRuntimeRoot, "gateway", "control-ui-dist")
      : join(repoRoot, "pellowmarsh-webui", "dist"),
    appIconPath: join(appDir, "assets", ICONS[platform] ?? "icon.png"),
  };
}
