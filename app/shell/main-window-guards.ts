import { isDesktopRendererDocumentUrl, isDesktopRendererUrl } from "../core/renderer-address.ts";
import type { FileManager } from "../platform/file-manager.ts";
import type { NavigationRequest } from "../platform/pages.ts";
import type { AppWindow } from "../platform/windows.ts";
import type { MainDocuments } from "./main-documents.ts";

export interface MainWindowGuardDeps {
  readonly documents: MainDocuments;
  readonly fileManager: FileManager;
  readonly surfaces: { readonly hasBrowserTabs: boolean };
  /** Runs the action once no browser tab is left; when the user keeps the tabs, never. */
  guardBrowserReload(action: () => void): void;
  /** Ends the workbench surfaces and preview leases of the document that was in the window. */
  releaseDocuments(): void;
}

/** Keeps foreign documents out of the window that holds the whole bridge, and our own origin out of child frames. */
export function guardMainWindow(window: AppWindow, deps: MainWindowGuardDeps): void {
  const { page } = window;
  // The application has decided by then, and a page that stayed would keep it half ended.
  page.onUnloadRequest(() => "leave");
  page.onWindowRequest(({ url }) => {
    openOutside(url, deps.fileManager);
    return "refuse";
  });
  page.willNavigate.listen((request) => {
    if (request.isTopFrame) guardMainWindowNavigation(window, request, deps);
    else if (isDesktopRendererUrl(request.url)) request.refuse();
  });
  page.navigationCommitted.listen(({ isTopFrame }) => {
    if (isTopFrame) deps.releaseDocuments();
  });
}

export function isAllowedMainWindowNavigation(address: string): boolean {
  return isDesktopRendererDocumentUrl(address);
}

/** What the page itself starts; loads of the main process do not pass here. */
function guardMainWindowNavigation(
  window: AppWindow,
  request: NavigationRequest,
  deps: MainWindowGuardDeps,
): void {
  const { url } = request;
  if (!isAllowedMainWindowNavigation(url)) {
    request.refuse();
    openOutside(url, deps.fileManager);
    return;
  }
  if (!deps.surfaces.hasBrowserTabs) return;
  request.refuse();
  deps.guardBrowserReload(() => {
    if (!window.isDestroyed) deps.documents.load(window, url).catch(() => {});
  });
}

/** Links to elsewhere open in the program that the user has for them; every other address is dropped in silence. */
function openOutside(url: string, fileManager: FileManager): void {
  if (/^https?:/i.test(url) || url.startsWith("mailto:")) fileManager.openLink(url).catch(() => {});
}
