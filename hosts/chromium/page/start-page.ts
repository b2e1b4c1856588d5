import type { PageProgram } from "../../../app/platform/bridge.ts";
import type { PageScript } from "../../../app/platform/pages.ts";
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

/**
 * What the host runs in every page before the page's first script: once in a world of its own, where the bridge and the
 * keys are handled, and once among the page's scripts, where it only puts up what the page may use.
 */
export function startPage(setup: PageSetup, programs: Partial<Record<PageScript, PageProgram>>): void {
  const program = setup.script === null ? undefined : programs[setup.script];
  if (setup.world === "page") {
    putUpExposedObjects(setup.secret);
    program?.inPage?.();
    return;
  }
  const line = new HostLine();
  program?.run(new ChromiumPageHost(line, setup.secret));
  const probe = `${setup.secret}-watched`;
  let isWatched = false;
  const watch = () => {
    addEventListener(probe, () => {
      isWatched = true;
    });
    watchPage(line, setup.place);
    watchTitle(line);
  };
  watch();
  line.listen(({ kind }) => {
    if (kind !== "written") return;
    // When a page has written several documents at once, only the last one is there.
    isWatched = false;
    dispatchEvent(new Event(probe));
    if (!isWatched) watch();
  });
  if (setup.permissionLine) answerPermissionCalls(line, setup.permissionLine);
  new TextSearch();
  offerImages();
  if (setup.place === "window") {
    const isTop = window === window.top;
    if (isTop) new PopUpMenu(line);
    const canvases = isTop ? new ViewCanvases(line) : null;
    holdKeys(line, (target) => canvases?.owns(target) ?? false);
  }
  line.tell({ kind: "started" });
}
