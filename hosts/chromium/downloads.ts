import { basename, join } from "node:path";
import type { Protocol } from "devtools-protocol";
import { fitFileName } from "../../app/core/fit-file-name.ts";
import type { AppWindow } from "../../app/platform/windows.ts";
import type { Browser } from "./browser.ts";
import { ChromiumDownload } from "./download-item.ts";
import type { Frames } from "./frames.ts";
import { addressToShell } from "./private-addresses.ts";
import type { Session } from "./protocol.ts";
import type { ChromiumStorages } from "./storage.ts";

export interface DownloadsDeps {
  readonly frames: Frames;
  readonly storages: ChromiumStorages;
  readonly log: (text: string) => void;
  /** Asks the user; null when they cancel. */
  readonly chooseSavePath: (
    window: AppWindow | null,
    suggested: string,
    title: string,
  ) => Promise<string | null>;
}

/** Asks the rules of its storage about every download, and the user for a place when the rules name none. */
export class Downloads {
  readonly #browser: Browser;
  readonly #deps: DownloadsDeps;
  readonly #items = new Map<string, ChromiumDownload>();

  constructor(browser: Browser, deps: DownloadsDeps) {
    this.#browser = browser;
    this.#deps = deps;
  }

  follow(session: Session): void {
    session.on("Browser.downloadWillBegin", (begun) => this.#begin(session, begun));
    session.on("Browser.downloadProgress", (news) => {
      const item = this.#items.get(news.guid);
      if (news.state !== "inProgress") this.#items.delete(news.guid);
      item?.heard(news, join(this.#browser.downloadsDir, news.guid));
    });
  }

  #begin(session: Session, begun: Protocol.Browser.DownloadWillBeginEvent): void {
    const { frameId, guid, url, suggestedFilename } = begun;
    const { frames, storages, log, chooseSavePath } = this.#deps;
    const frame = frames.find(frameId);
    const browserContextId = this.#browser.contextOf(frame?.top.id ?? frameId);
    const storage = frame?.page.storage ?? storages.ofContext(browserContextId) ?? storages.mainStorage;
    const { rules } = storage.requests;
    const document = storage.requests.documentAt(url);
    const facts = {
      url: addressToShell(url),
      chain: document?.chain ?? [addressToShell(url)],
      hasUserGesture: document?.hasUserGesture ?? frame?.hasUserGesture ?? false,
      fileName: basename(suggestedFilename),
      mimeType: document?.mimeType ?? /^data:([^;,]*)/i.exec(url)?.[1] ?? "",
    };
    const item = new ChromiumDownload(facts, log, () => {
      // The download may have ended just now.
      session.send("Browser.cancelDownload", { guid, browserContextId }).catch(() => {});
    });
    this.#items.set(guid, item);
    storage.needs.until(item.done);
    storage.downloads.add(item);
    item.done.listen(() => storage.downloads.delete(item));
    try {
      // Where there are rules, what they leave out is refused.
      if (rules && !rules.download) item.refuse();
      else rules?.download?.(item, frame?.page ?? null);
    } catch (error) {
      log(`The rule for downloads: ${error}`);
      item.refuse();
    }
    item.decided(() =>
      chooseSavePath(frame?.page.window ?? null, fitFileName(item.fileName), item.dialogTitle),
    );
  }
}
