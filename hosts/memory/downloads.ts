import { Signal } from "../../app/core/signal.ts";
import type { DownloadItem } from "../../app/platform/storage.ts";

export type DownloadFacts = Pick<
  DownloadItem,
  "url" | "chain" | "hasUserGesture" | "fileName" | "mimeType" | "totalBytes"
>;

export class MemoryDownload implements DownloadItem {
  readonly url: string;
  readonly chain: readonly string[];
  readonly hasUserGesture: boolean;
  readonly fileName: string;
  readonly mimeType: string;
  readonly totalBytes: number;
  readonly progress = new Signal<"progressing" | "interrupted">();
  readonly done = new Signal<"completed" | "cancelled" | "interrupted">();

  receivedBytes = 0;
  savePath = "";
  dialogTitle = "";
  isOver = false;
  /** "asksUser" when the shell neither refused nor named a path in time. */
  fate: "open" | "refused" | "saved" | "asksUser" = "open";

  constructor(facts: Partial<DownloadFacts>) {
    this.url = facts.url ?? "https://example.test/file.bin";
    this.chain = facts.chain ?? [this.url];
    this.hasUserGesture = facts.hasUserGesture ?? true;
    this.fileName = facts.fileName ?? "file.bin";
    this.mimeType = facts.mimeType ?? "application/octet-stream";
    this.totalBytes = facts.totalBytes ?? 0;
  }

  refuse(): void {
    if (this.fate === "open") this.fate = "refused";
  }

  saveTo(path: string): void {
    if (this.fate !== "open") return;
    this.fate = "saved";
    this.savePath = path;
  }

  cancel(): void {
    queueMicrotask(() => this.end("cancelled"));
  }

  /** However it ends, it does so once. */
  end(state: "completed" | "cancelled" | "interrupted"): void {
    if (this.isOver) return;
    this.isOver = true;
    this.done.raise(state);
  }

  decide(): void {
    if (this.fate === "open") this.fate = "asksUser";
  }
}
