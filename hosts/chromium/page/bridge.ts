/**
 * What the host runs in every page before the page's first script: once in a world of its own, where the bridge and the
 * keys are handled, and once among the page's scripts, where it only puts up the object that the page may use.
 */
import { exposeDesktopBridge } from "../../../app/bridge/page/desktop-bridge.ts";
import type { PageSetup } from "../wire.ts";
import { putUpExposedObjects } from "./exposure.ts";
import { HostLine } from "./host-line.ts";
import { offerImages } from "./image-at.ts";
import { holdKeys } from "./keys.ts";
import { ChromiumPageHost } from "./page-host.ts";
import { answerPermissionCalls } from "./permission-line.ts";
import { PopUpMenu } from "./popup-menu.ts";
import { TextSearch } from "./search.ts";
import { ViewCanvases } from "./view-canvases.ts";
import { watchPage } from "./watch-page.ts";
import { watchTitle } from "./watch-title.ts";

declare const hostSetup: PageSetup;

if (hostSetup.world === "page") {
  putUpExposedObjects(hostSetup.secret);
} else {
  const line = new HostLine();
  if (hostSetup.script === "bridge") exposeDesktopBridge(new ChromiumPageHost(line, hostSetup.secret));
  watchPage(line, hostSetup.place);
  watchTitle(line);
  if (hostSetup.permissionLine) answerPermissionCalls(line, hostSetup.permissionLine);
  new TextSearch();
  offerImages();
  if (hostSetup.place === "window") {
    const isTop = window === window.top;
    if (isTop) new PopUpMenu(line);
    const canvases = isTop ? new ViewCanvases(line) : null;
    holdKeys(line, (target) => canvases?.owns(target) ?? false);
  }
  line.tell({ kind: "started" });
}
