import { createHash } from "node:crypto";
import { type BigIntStats, constants } from "node:fs";
import { lstat, open } from "node:fs/promises";
import { assertSize } from "./attachment-types.ts";

/** Tells a file from every other, and from itself after a change. */
export interface NativeFileIdentity {
  readonly size: number;
  readonly dev: string;
  readonly ino: string;
  readonly mtimeNs: string;
  readonly ctimeNs: string;
  readonly birthtimeNs: string;
}

export interface SelectedFile {
  readonly bytes: Buffer;
  readonly identity: NativeFileIdentity;
  readonly sha256: string;
}

export function identity(status: BigIntStats): NativeFileIdentity {
  const { size, dev, ino, mtimeNs, ctimeNs, birthtimeNs } = status;
  return {
    size: Number(size),
    dev: String(dev),
    ino: String(ino),
    mtimeNs: String(mtimeNs),
    ctimeNs: String(ctimeNs),
    birthtimeNs: String(birthtimeNs),
  };
}

function sameIdentity(one: NativeFileIdentity, other: NativeFileIdentity): boolean {
  return (
    one.size === other.size &&
    one.dev === other.dev &&
    one.ino === other.ino &&
    one.mtimeNs === other.mtimeNs &&
    one.ctimeNs === other.ctimeNs &&
    one.birthtimeNs === other.birthtimeNs
  );
}

/**
 * For the case that something else has taken the file's place: a link is not followed, and a pipe doesn't block. Windows has
 * neither flag.
 */
const READ_ONLY = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

/** Takes the status of the path itself, never of what a link there points to. */
async function statusOfRegularFile(path: string): Promise<BigIntStats> {
  const status = await lstat(path, { bigint: true });
  if (!status.isFile()) throw new Error("Select a regular file");
  return status;
}

/** Reads a file whole, and fails unless it was one and the same from before the first byte until after the last. */
export async function readSelectedFile(path: string, expected?: NativeFileIdentity): Promise<SelectedFile> {
  const own = identity(await statusOfRegularFile(path));
  assertSize(own.size);
  if (expected && !sameIdentity(own, expected)) throw new Error("Selected file changed; select it again");
  const isStill = (status: BigIntStats) => status.isFile() && sameIdentity(identity(status), own);

  const file = await open(path, READ_ONLY);
  try {
    if (!isStill(await file.stat({ bigint: true }))) throw new Error("Selected file identity changed");
    const bytes = Buffer.alloc(own.size);
    for (let offset = 0; offset < bytes.length; ) {
      const { bytesRead } = await file.read(bytes, offset, bytes.length - offset, offset);
      if (bytesRead === 0) throw new Error("Selected file changed while reading");
      offset += bytesRead;
    }
    const { bytesRead: more } = await file.read(Buffer.alloc(1), 0, 1, bytes.length);
    const isWhole =
      more === 0 &&
      isStill(await file.stat({ bigint: true })) &&
      isStill(await lstat(path, { bigint: true }));
    if (!isWhole) throw new Error("Selected file changed while reading");
    return { bytes, identity: own, sha256: createHash("sha256").update(bytes).digest("hex") };
  } finally {
    await file.close();
  }
}
