import { createHash, randomUUID } from "node:crypto";
import { rmSync } from "node:fs";
import { type FileHandle, lstat, open, readdir, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { ReadableStreamReadResult } from "node:stream/web";
import { isArrayBuffer } from "node:util/types";
import { replaceFile } from "../core/atomic-write-file.ts";
import type { Clock } from "../core/clock.ts";
import { recordOf } from "../core/record.ts";
import { unlessAborted } from "../core/unless-aborted.ts";
import { suggestedFileName } from "./file-names.ts";
import { type FileSaveResult, parseAttachmentSaveRequest } from "./file-requests.ts";
import {
  gatewayHeaders,
  isLoopback,
  isSameConnection,
  type OwnedGatewayConnection,
} from "./owned-gateway.ts";

const TRANSFER_LIMIT_MS = 5 * 60_000;
const SLICE_BYTES = 65_536;
const PART_NAME = /^\.pellowmarsh-save-[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.part$/;
const ABANDONED_AFTER_MS = 24 * 60 * 60 * 1000;

/** Asks the user where to save the file; null when the user cancels. */
export type ChoosePath = (suggested: string) => Promise<string | null>;

export interface AttachmentSaveDeps {
  readonly clock: Clock;
  readonly fetch: typeof fetch;
  readonly choosePath: ChoosePath;
  /** Ends the transfer. The caller aborts it when the page that has asked is gone. */
  readonly stop: AbortController;
  connection(): OwnedGatewayConnection | null;
}

/** Saves files where the user wants them: whole, or not at all. What is there already stays until the new one is complete. */
export class FileSaves {
  /** Files that are being written, beside the place where they will be. */
  readonly #parts = new Set<string>();
  /** Saves that don't need the gateway, so that they can still finish when the application is quit. */
  readonly #artifacts = new Set<Promise<void>>();

  async saveArtifactFile(payload: unknown, choosePath: ChoosePath): Promise<FileSaveResult> {
    const { data, name } = recordOf(payload) ?? {};
    const bytes = bytesOf(data);
    const destination = await choosePath(suggestedFileName(name, "file"));
    if (!destination) return { status: "cancelled" };
    const saving = this.#replace(destination, (file) => file.writeFile(bytes));
    this.#artifacts.add(saving);
    await saving.finally(() => this.#artifacts.delete(saving));
    return { status: "saved" };
  }

  async saveAttachmentFile(request: unknown, deps: AttachmentSaveDeps): Promise<FileSaveResult> {
    const { choosePath, clock, connection, stop } = deps;
    const wanted = parseAttachmentSaveRequest(request);
    const gateway = connection();
    if (gateway?.instanceId !== wanted.gatewayInstanceId || !isLoopback(gateway)) {
      throw new Error("Gateway unavailable");
    }
    const assertCurrent = () => {
      stop.signal.throwIfAborted();
      if (!isSameConnection(gateway, connection(), ["instanceId", "profile", "url", "authToken"])) {
        throw new Error("Gateway changed");
      }
    };
    assertCurrent();
    const destination = await choosePath(suggestedFileName(wanted.name, "attachment"));
    if (!destination) return { status: "cancelled" };
    assertCurrent();

    const stopClock = clock.after(TRANSFER_LIMIT_MS, () => stop.abort());
    try {
      const { body, ok } = await deps.fetch(new URL(`/api/v1/attachments/${wanted.sha256}`, gateway.url), {
        headers: gatewayHeaders(gateway, wanted.sessionKey),
        redirect: "error",
        signal: stop.signal,
      });
      if (!ok || !body) throw new Error("Attachment unavailable");
      // Taken at once: a body without a reader is emptied when its response is collected as garbage.
      const reader = body.getReader();
      // A body whose last bytes have come, but aren't read yet, doesn't end when it is stopped.
      const read = () => unlessAborted(stop.signal, reader.read());
      assertCurrent();
      const write = (file: FileHandle) => writeChecked(read, file, wanted.sha256, assertCurrent);
      await this.#replace(destination, write, assertCurrent);
    } finally {
      stopClock();
      // Lets go of whatever the gateway would still send.
      stop.abort();
    }
    return { status: "saved" };
  }

  /** For a quit: a user who has chosen the place believes that the file is saved. */
  async finish(): Promise<void> {
    await Promise.allSettled(this.#artifacts);
  }

  /** For the exit, which waits for nothing: a file that is not complete by now never will be. */
  dropParts(): void {
    for (const part of this.#parts) rmSync(part, { force: true });
  }

  async #replace(
    destination: string,
    write: (file: FileHandle) => Promise<void>,
    assertCurrent: () => void = () => {},
  ): Promise<void> {
    const folder = dirname(destination);
    const part = join(folder, `.pellowmarsh-save-${randomUUID()}.part`);
    this.#parts.add(part);
    // Nothing waits for this: the folder may hold many files, or be far away.
    removeAbandonedParts(folder).catch(() => {});
    let file: FileHandle | null = null;
    try {
      file = await open(part, "wx", 0o600);
      await write(file);
      await file.sync();
      await file.close();
      assertCurrent();
      await replaceFile(part, destination);
    } catch (error) {
      await file?.close().catch(() => {});
      await rm(part, { force: true }).catch(() => {});
      throw error;
    } finally {
      this.#parts.delete(part);
    }
  }
}

/** Writes each piece as it arrives, so that the file is never whole in memory. Fails at the end when it was another file. */
async function writeChecked(
  read: () => Promise<ReadableStreamReadResult<Uint8Array>>,
  file: FileHandle,
  sha256: string,
  assertCurrent: () => void,
): Promise<void> {
  const hash = createHash("sha256");
  for (let chunk = await read(); !chunk.done; chunk = await read()) {
    for (let start = 0; start < chunk.value.length; start += SLICE_BYTES) {
      assertCurrent();
      const slice = chunk.value.subarray(start, start + SLICE_BYTES);
      hash.update(slice);
      await file.appendFile(slice);
    }
  }
  if (hash.digest("hex") !== sha256) throw new Error("Attachment integrity mismatch");
}

/** Removes the part files of processes that were killed during a save. */
async function removeAbandonedParts(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    if (!PART_NAME.test(name)) continue;
    const path = join(folder, name);
    const status = await lstat(path);
    const isOurs = status.isFile() && status.uid === (process.getuid?.() ?? status.uid);
    // Another copy of the application may be writing a younger one.
    if (isOurs && Date.now() - status.mtimeMs > ABANDONED_AFTER_MS) await rm(path);
  }
}

/** The bytes that a page has passed, never copied: they can be hundreds of megabytes. */
export function bytesOf(data: unknown): Uint8Array {
  if (ArrayBuffer.isView(data)) return new Uint8Array(data.buffer, data.byteOffset, data.byteLength);
  if (isArrayBuffer(data)) return new Uint8Array(data);
  throw new Error("Invalid file data");
}
