import type { DesktopLog } from "../../core/desktop-log.ts";
import { installTextContextMenu } from "../../core/text-context-menu.ts";
import { installDesktopReloadShortcuts, installDesktopZoomShortcuts } from "../../core/window-keys.ts";
import type { GatewayStop } from "../../gateway/stop/gateway-stop.ts";
import type { Page } from "../../platform/pages.ts";
import type { Platform } from "../../platform/platform.ts";
import type { AppWindow } from "../../platform/windows.ts";
import type { DesktopWindows } from "../desktop-windows.ts";
import type { MainDocuments } from "../main-documents.ts";
import type { MainWindowClose } from "../quit/main-window-close.ts";
import type { WindowsSessionEnd } from "../quit/windows-session-end.ts";
import type { ShellTelemetry } from "../shell-telemetry.ts";
import { guardMainWindow } from "./main-window-guards.ts";
import { type PageHealthDeps, watchPageHealth } from "./page-health.ts";
import { trackDesktopReliabilityWindow } from "./reliability-window.ts";

export interface MainWindowDeps extends Pick<PageHealthDeps, "clock" | "exit" | "log"> {
  readonly platform: Pick<Platform, "application" | "windows" | "menus" | "fileManager" | "storages">;
  readonly startupLog: DesktopLog;
  readonly homeDir: string;
  readonly appIconPath: string;
  readonly telemetry: ShellTelemetry;
  readonly windows: DesktopWindows;
  readonly documents: MainDocuments;
  readonly mainWindowClose: Pick<MainWindowClose, "handleMainWindowClose">;
  readonly sessionEnd: Pick<WindowsSessionEnd, "observe">;
  readonly gateway: { readonly stop: Pick<GatewayStop, "installGatewayShutdownRequestInterceptor"> };
  readonly surfaces: {
    readonly hasBrowserTabs: boolean;
    observeWindow(window: AppWindow): void;
    refreshBounds(window: AppWindow): void;
    reloadFocusedBrowser(window: AppWindow, bypassCache: boolean): boolean;
    destroyAll(): Promise<unknown>;
  };
  readonly previewLeases: { revokeAll(): Promise<unknown> };
  readonly accounts: {
    observeWindow(window: AppWindow): void;
    withdrawOffers(): void;
  };
  /** Runs the action once no browser tab is left; when the user keeps the tabs, never. */
  guardBrowserReload(action: () => void): void;
}

/** Makes the one main window and everything that belongs to it. */
export class MainWindow {
  readonly #deps: MainWindowDeps;

  constructor(deps: MainWindowDeps) {
    this.#deps = deps;
  }

  /** The main window with the Control UI in it; the existing one as it is. Fails when the Control UI does not arrive. */
  async createMainWindow(): Promise<AppWindow> {
    const existing = this.#deps.windows.currentMainWindow();
    if (existing) return existing;
    const window = this.#build();
    await this.#deps.documents.loadDesktopRenderer(window);
    return window;
  }

  /** Reloads what the user looks at: the focused tab or preview, else the Control UI once no tab is left. */
  reloadDesktopWindow(bypassCache: boolean): void {
    const { guardBrowserReload, surfaces, windows } = this.#deps;
    const window = windows.currentMainWindow();
    if (!window || windows.currentOnboardingWindow()) return;
    if (surfaces.reloadFocusedBrowser(window, bypassCache)) return;
    guardBrowserReload(() => {
      if (!window.isDestroyed) window.page.reload({ bypassCache }).catch(() => {});
    });
  }

  #build(): AppWindow {
    const { documents, mainWindowClose, platform, startupLog, surfaces, windows } = this.#deps;
    const window = platform.windows.createWindow({
      size: { width: 1360, height: 900 },
      minimumSize: { width: 960, height: 640 },
      title: "Pellowmarsh",
      icon: this.#deps.appIconPath,
      background: windows.desktopWindowBackgroundColor(),
      page: { script: "bridge", devTools: true, dialogs: "on", spellCheck: true },
    });
    windows.mainWindow = window;
    documents.observe(window);
    this.#deps.accounts.observeWindow(window);
    this.#endAccountOffers(window.page);
    surfaces.observeWindow(window);
    startupLog("window_created");
    this.#deps.gateway.stop.installGatewayShutdownRequestInterceptor(window);
    trackDesktopReliabilityWindow(window, this.#deps);
    this.#installKeys(window);
    installTextContextMenu(window.page, platform.menus);
    this.#guardPage(window);
    this.#logArrival(window.page);
    window.closing.listen((event) => mainWindowClose.handleMainWindowClose(window, event));
    if (platform.application.platform === "win32") this.#deps.sessionEnd.observe(window);
    window.readyToShow.listen(() => {
      startupLog("window_ready_to_show");
      if (!window.isDestroyed) window.show();
    });
    window.closed.listen(() => {
      if (windows.mainWindow === window) windows.mainWindow = null;
    });
    return window;
  }

  /** An account's offer to become the primary one ends with the document that it was made to. */
  #endAccountOffers(page: Page): void {
    const end = () => this.#deps.accounts.withdrawOffers();
    page.navigationCommitted.listen(({ isTopFrame }) => {
      if (isTopFrame) end();
    });
    page.rendererGone.listen(end);
    page.destroyed.listen(end);
  }

  #installKeys(window: AppWindow): void {
    const { platform, surfaces, windows } = this.#deps;
    const system = platform.application.platform;
    installDesktopZoomShortcuts(window.page, system, window.page, () => surfaces.refreshBounds(window));
    const mayReload = () => windows.currentOnboardingWindow() === null;
    installDesktopReloadShortcuts(window.page, system, mayReload, () => this.reloadDesktopWindow(false));
  }

  #guardPage(window: AppWindow): void {
    const { homeDir, platform, previewLeases, surfaces } = this.#deps;
    const releaseDocuments = () => {
      surfaces.destroyAll().catch(() => {});
      previewLeases.revokeAll().catch(() => {});
    };
    watchPageHealth(window, { ...this.#deps, homeDirectory: homeDir, releaseDocuments });
    guardMainWindow(window, { ...this.#deps, ...platform, releaseDocuments });
  }

  #logArrival(page: Page): void {
    const { startupLog } = this.#deps;
    const stopListening = page.loadFinished.listen(() => {
      stopListening();
      startupLog("splash_ready", { url: page.url });
    });
    page.documentReady.listen(() => {
      if (!page.url.startsWith("file:")) startupLog("renderer_interactive", { url: page.url });
    });
  }
}
