import { homedir } from "node:os";
import { join, sep } from "node:path";
import type { Protocol } from "devtools-protocol";
import type { ChromiumPage } from "./page.ts";
import type { Session } from "./protocol.ts";

/** Run on the field that a page wants to have filled. */
const DESCRIBE = `function () {
  return { accept: this.accept, isFolder: this.webkitdirectory };
}`;
const CANCEL = `function () {
  this.dispatchEvent(new Event("cancel", { bubbles: true }));
}`;

/** Lets the user choose a view's files in the host's own window: the browser of the views can show none. */
export function chooseFiles(page: ChromiumPage, session: Session): void {
  let isAsking = false;
  session.command("Page.setInterceptFileChooserDialog", { enabled: true });
  session.on("Page.fileChooserOpened", (chooser) => {
    // A client that wants to answer hears of it too. And a second click may come before the window does.
    if (page.devTools.interceptsFiles || isAsking) return;
    isAsking = true;
    choose(page, session, chooser)
      .catch((error: Error) => session.failed("A file field", error))
      .finally(() => {
        isAsking = false;
      });
  });
}

async function choose(
  page: ChromiumPage,
  session: Session,
  { backendNodeId, frameId, mode }: Protocol.Page.FileChooserOpenedEvent,
): Promise<void> {
  // Without a field, the page has opened the chooser in another way, which can't be answered here.
  if (backendNodeId === undefined) return;
  // In the host's own world, where no script of the page answers.
  const executionContextId = page.target.contextOf(frameId)?.id;
  const { object } = await session.send("DOM.resolveNode", { backendNodeId, executionContextId });
  const { objectId } = object;
  const ask = (functionDeclaration: string) =>
    session.send("Runtime.callFunctionOn", { objectId, functionDeclaration, returnByValue: true });
  const { accept, isFolder } = (await ask(DESCRIBE)).result.value;
  const wants = isFolder ? "folder" : mode === "selectMultiple" ? "files" : "file";
  const { boxes, words } = page.services;
  const wish = { title: words.open, path: join(homedir(), sep), wants, endings: endingsOf(accept) } as const;
  const left = new AbortController();
  const stops = [
    page.navigationCommitted.listen(({ isTopFrame }) => isTopFrame && left.abort()),
    page.destroyed.listen(() => left.abort()),
  ];
  const files = await boxes.choose(page.place.window, wish, left.signal);
  for (const stop of stops) stop();
  if (files.length === 0) await ask(CANCEL);
  else await session.send("DOM.setFileInputFiles", { files: [...files], objectId });
}

/**
 * The endings of the files that may be chosen. There are none, which means all files, unless the page names nothing but endings.
 */
function endingsOf(accept: string): readonly string[] {
  const parts = accept
    .toLowerCase()
    .split(",")
    .map((part) => part.trim())
    .filter(Boolean);
  return parts.every((part) => part.startsWith(".")) ? parts.map((part) => part.slice(1)) : [];
}
