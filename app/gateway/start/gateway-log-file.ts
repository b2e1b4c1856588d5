import { createWriteStream, type WriteStream } from "node:fs";

/** A disk that is slow for a moment leaves far less than this waiting. */
const MOST_WAITING_BYTES = 8 * 1024 * 1024;

/**
 * Appends what the gateway prints to its log. A log that cannot be written never disturbs the gateway, and one that is
 * written too slowly has gaps, each with a line that says so: the rest would wait in memory.
 */
export class GatewayLogFile {
  readonly #stream: WriteStream;
  #isDropping = false;

  constructor(path: string) {
    this.#stream = createWriteStream(path, { flags: "a", mode: 0o600 });
    this.#stream.on("error", () => {});
  }

  write(data: string | Uint8Array): void {
    const stream = this.#stream;
    // A gap lasts until the disk has caught up, or there would be one after every few lines.
    if (!stream.writable || (this.#isDropping && stream.writableNeedDrain)) return;
    this.#isDropping = stream.writableLength > MOST_WAITING_BYTES;
    stream.write(this.#isDropping ? "\n[desktop] output is missing here: the disk was too slow\n" : data);
  }

  /** The last text is written in any case. */
  close(last = ""): void {
    if (this.#stream.writable) this.#stream.end(last);
  }
}
