import type { Clock } from "../../core/clock.ts";
import { isDesktopRendererDocumentUrl } from "../../core/renderer-address.ts";
import type { FileManager } from "../../platform/file-manager.ts";
import type { NavigationRequest } from "../../platform/pages.ts";
import type { Storages } from "../../platform/storage.ts";
import type { AppWindow } from "../../platform/windows.ts";
import type { MainDocuments } from "../main-documents.ts";
import { OutsideLinks } from "./outside-links.ts";

export interface MainWindowGuardDeps {
  readonly clock: Clock;
  readonly documents: MainDocuments;
  readonly fileManager: FileManager;
  readonly storages: Pick<Storages, "pdfViewer">;
  readonly surfaces: { readonly hasBrowserTabs: boolean };
  /** Runs the action once no browser tab is left; when the user keeps the tabs, never. */
  guardBrowserReload(action: () => void): void;
  /** Ends the workbench surfaces and preview leases of the document that was in the window. */
  releaseDocuments(): void;
}

/** Keeps foreign documents out of the window that holds the whole bridge, and our own origin out of child frames. */
export function guardMainWindow(window: AppWindow, deps: MainWindowGuardDeps): void {
  const { page } = window;
  const links = new OutsideLinks(page, deps);
  // By then the application has decided to close the page. A page that stayed would keep it half ended.
  page.onUnloadRequest(() => "leave");
  page.onWindowRequest(({ hasPress = true, url }) => {
    if (hasPress) links.openAfterPress(url);
    return "refuse";
  });
  page.willNavigate.listen((request) => {
    const { url, isTopFrame, initiator } = request;
    const isAllowed = isTopFrame
      ? isAllowedMainWindowNavigation(url)
      : isAllowedInChildFrame(url, deps.storages.pdfViewer.origin);
    if (isAllowed) {
      if (isTopFrame) keepBrowserTabs(window, request, deps);
      return;
    }
    request.refuse();
    // The Control UI may ask its server first, and go to a sign-in page long after the click.
    if (initiator && initiator.treeId === page.topFrame?.treeId) links.open(url);
    else links.openAfterPress(url);
  });
  page.navigationCommitted.listen(({ isTopFrame }) => {
    if (isTopFrame) deps.releaseDocuments();
  });
}

function isAllowedMainWindowNavigation(address: string): boolean {
  return isDesktopRendererDocumentUrl(address);
}

/** Never our own documents. For any other scheme, the system would look for a program that opens the address. */
function isAllowedInChildFrame(address: string, pdfViewerOrigin: string): boolean {
  return /^(?:https?|blob|data|about):/i.test(address) || address.startsWith(`${pdfViewerOrigin}/`);
}

/** Another document of ours would take the browser tabs away, so the user is asked about them first. */
function keepBrowserTabs(window: AppWindow, request: NavigationRequest, deps: MainWindowGuardDeps): void {
  if (!deps.surfaces.hasBrowserTabs) return;
  request.refuse();
  deps.guardBrowserReload(() => {
    if (!window.isDestroyed) deps.documents.load(window, request.url).catch(() => {});
  });
}
