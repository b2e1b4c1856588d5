import { createWriteStream, type WriteStream } from "node:fs";

/** Appends what the gateway prints to its log. A log that cannot be written never disturbs the gateway. */
export class GatewayLogFile {
  readonly #stream: WriteStream;

  constructor(path: string) {
    this.#stream = createWriteStream(path, { flags: "a", mode: 0o600 });
    this.#stream.on("error", () => {});
  }

  write(data: string | Uint8Array): void {
    if (this.#stream.writable) this.#stream.write(data);
  }

  close(): void {
    this.#stream.end();
  }
}
