import { createHash, randomUUID } from "node:crypto";
import { type FileHandle, mkdir, open, readdir, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { replaceFile } from "../../core/atomic-write-file.ts";
import { messageOf } from "../../core/message-of.ts";
import { discard } from "../finding/release-requests.ts";
import { UpdateChannelError } from "../update-errors.ts";

export interface VerifiedFileOptions {
  readonly maxBytes: number;
  readonly expectedSha256: string;
  /** Called after each piece. `total` is null when the reply doesn't tell its length. */
  onProgress(received: number, total: number | null): void;
}

const failed = (message: string) => new UpdateChannelError("download_failed", message);

/**
 * Writes a reply into a file, which appears only when its digest is right. Until then whatever stood there stays, and no
 * failure leaves anything behind.
 */
export async function streamResponseToVerifiedFile(
  response: Response,
  destination: string,
  options: VerifiedFileOptions,
): Promise<void> {
  const temporary = `${destination}.${randomUUID()}.part`;
  try {
    const total = declaredLength(response);
    if (total !== null && total > options.maxBytes) {
      throw failed("The installer is larger than the allowed download size.");
    }
    await mkdir(dirname(destination), { recursive: true, mode: 0o700 });
    const file = await open(temporary, "wx", 0o600);
    try {
      await receive(response, file, total, options);
      await file.sync();
    } finally {
      await file.close();
    }
    await replaceFile(temporary, destination).catch((error) => {
      throw failed(`The verified installer could not be finalized: ${messageOf(error)}`);
    });
  } catch (error) {
    discard(response);
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

function declaredLength({ headers }: Response): number | null {
  // The length of a packed reply is that of the package, and what arrives here is unpacked.
  if ((headers.get("content-encoding") ?? "identity") !== "identity") return null;
  const length = headers.get("content-length");
  return length !== null && /^\d+$/.test(length) ? Number(length) : null;
}

async function receive(
  { body }: Response,
  file: FileHandle,
  total: number | null,
  { expectedSha256, maxBytes, onProgress }: VerifiedFileOptions,
): Promise<void> {
  if (!body) throw failed("The installer response has no body.");
  const hash = createHash("sha256");
  let received = 0;
  for await (const piece of body) {
    received += piece.length;
    if (received > maxBytes) throw failed("The installer exceeded the allowed download size.");
    hash.update(piece);
    await file.writeFile(piece);
    onProgress(received, total);
  }
  if (total !== null && received !== total) {
    throw failed(`The installer response was truncated (${received} of ${total} bytes).`);
  }
  if (hash.digest("hex") !== expectedSha256) {
    throw new UpdateChannelError(
      "integrity_failed",
      "The installer SHA256 did not match the canonical checksum.",
    );
  }
}

/**
 * Removes the files of processes that were killed while they wrote. One that another program still reads stays until next time.
 */
export async function removeUnfinishedFiles(folder: string): Promise<void> {
  const names = await readdir(folder).catch(() => []);
  const unfinished = names.filter((name) => /\.[0-9a-f]{8}-[0-9a-f-]{27}\.(?:part|tmp)$/.test(name));
  await Promise.all(unfinished.map((name) => rm(join(folder, name), { force: true }).catch(() => {})));
}
