import { copyFile, rename, rm } from "node:fs/promises";
import type { Protocol } from "devtools-protocol";
import { Signal } from "../../app/core/signal.ts";
import type { DownloadItem } from "../../app/platform/storage.ts";

type Facts = Pick<DownloadItem, "url" | "chain" | "hasUserGesture" | "fileName" | "mimeType">;

/**
 * The browser writes every download into a folder of the host's own, also while the user is still asked. Only a whole
 * file goes to its place.
 */
export class ChromiumDownload implements DownloadItem {
  readonly url: string;
  readonly chain: readonly string[];
  readonly hasUserGesture: boolean;
  readonly fileName: string;
  readonly mimeType: string;
  readonly progress = new Signal<"progressing" | "interrupted">();
  readonly done = new Signal<"completed" | "cancelled" | "interrupted">();
  receivedBytes = 0;
  totalBytes = 0;
  savePath = "";
  dialogTitle = "";
  readonly #log: (text: string) => void;
  readonly #stop: () => void;
  #isCancelled = false;
  #hasPlace: Promise<void> = Promise.resolve();

  constructor(facts: Facts, log: (text: string) => void, stop: () => void) {
    this.url = facts.url;
    this.chain = facts.chain;
    this.hasUserGesture = facts.hasUserGesture;
    this.fileName = facts.fileName;
    this.mimeType = facts.mimeType;
    this.#log = log;
    this.#stop = stop;
  }

  refuse(): void {
    this.cancel();
  }

  saveTo(path: string): void {
    this.savePath = path;
  }

  cancel(): void {
    if (this.#isCancelled) return;
    this.#isCancelled = true;
    this.#stop();
  }

  /** The application's rule has run. If it has named no place, the user is asked for one. */
  decided(askForPlace: () => Promise<string | null>): void {
    if (this.#isCancelled || this.savePath) return;
    this.#hasPlace = askForPlace().then((path) => {
      if (path === null) this.cancel();
      else this.savePath = path;
    });
    // `#finish` meets this failure when the file has come, which may never happen.
    this.#hasPlace.catch(() => {});
  }

  /** What the browser tells of the download, and where it has put the file. */
  heard(news: Protocol.Browser.DownloadProgressEvent, file: string): void {
    this.receivedBytes = news.receivedBytes;
    this.totalBytes = news.totalBytes;
    if (news.state === "inProgress") this.progress.raise("progressing");
    else if (news.state === "canceled") this.done.raise(this.#isCancelled ? "cancelled" : "interrupted");
    else void this.#finish(file);
  }

  async #finish(file: string): Promise<void> {
    let end: "completed" | "cancelled" | "interrupted" = "cancelled";
    try {
      await this.#hasPlace;
      if (!this.#isCancelled) {
        await move(file, this.savePath);
        end = "completed";
      }
    } catch (error) {
      this.#log(`A download could not be saved: ${error}`);
      end = "interrupted";
    }
    await rm(file, { force: true }).catch(() => {});
    this.done.raise(end);
  }
}

async function move(from: string, to: string): Promise<void> {
  // To another disk, a file can only be copied.
  await rename(from, to).catch(() => copyFile(from, to));
}
