/**
 * Bounded reading of small files that another program writes. Whatever was looked at is remembered, so that the reader
 * can ask at the end whether it all still stands. Every doubt is an error.
 */
import {
  type BigIntStats,
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  opendirSync,
  openSync,
  readSync,
} from "node:fs";

export type FileStatus = Pick<
  BigIntStats,
  "dev" | "ino" | "mode" | "nlink" | "size" | "mtimeNs" | "ctimeNs" | "isFile" | "isDirectory"
>;

const IDENTITY = ["dev", "ino", "mode", "nlink", "size", "mtimeNs", "ctimeNs"] as const;

/** The status of a path itself; a link is not followed. Fails when there is nothing. */
function statusOf(path: string): FileStatus {
  return lstatSync(path, { bigint: true });
}

function isSameFile(a: FileStatus | null, b: FileStatus | null): boolean {
  return a === b || (a !== null && b !== null && IDENTITY.every((field) => a[field] === b[field]));
}

export class MetadataFiles {
  readonly #snapshots = new Map<string, FileStatus | null>();
  readonly #status: (path: string) => FileStatus;

  /** Takes the status function, so that a test can change a file at a chosen moment. */
  constructor(status: (path: string) => FileStatus = statusOf) {
    this.#status = status;
  }

  /** Null when nothing is there. Remembers either answer. */
  status(path: string): FileStatus | null {
    const status = this.peek(path);
    this.#snapshots.set(path, status);
    return status;
  }

  /** The same, but nothing is remembered: for files that may change without harm. */
  peek(path: string): FileStatus | null {
    try {
      return this.#status(path);
    } catch (error) {
      if (error instanceof Error && "code" in error && error.code === "ENOENT") return null;
      throw error;
    }
  }

  /** Whether everything that was remembered is as it was. */
  isUnchanged(): boolean {
    return [...this.#snapshots].every(([path, status]) => isSameFile(status, this.peek(path)));
  }

  readText(path: string, maximumBytes: number): string {
    const before = this.#status(path);
    if (!before.isFile() || before.nlink !== 1n || before.size > BigInt(maximumBytes)) {
      throw new Error("Profile metadata is not a regular file within its limit.");
    }
    const bytes = this.#readExactly(path, before);
    if (bytes.subarray(0, 3).equals(Buffer.from([0xef, 0xbb, 0xbf]))) {
      throw new Error("Profile metadata begins with a byte order mark.");
    }
    return new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
  }

  readJson(path: string, maximumBytes: number): unknown {
    return JSON.parse(this.readText(path, maximumBytes));
  }

  /** True when nothing is there, or an empty directory that is no link. */
  isEmptyOrMissingDirectory(path: string): boolean {
    const status = this.status(path);
    if (!status) return true;
    if (!status.isDirectory()) return false;
    for (const _ of directoryEntries(path)) return false;
    return true;
  }

  #readExactly(path: string, before: FileStatus): Buffer {
    // Windows knows no such flag; the comparison below finds a link there.
    const file = openSync(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
    try {
      const assertSame = (status: FileStatus) => {
        if (!isSameFile(before, status)) throw new Error("Profile metadata changed while it was read.");
      };
      assertSame(fstatSync(file, { bigint: true }));
      const size = Number(before.size);
      // One byte more shows that the file grew, and nothing beyond it is ever read.
      const buffer = Buffer.alloc(size + 1);
      let length = 0;
      for (let read = 1; read > 0 && length < buffer.length; length += read) {
        read = readSync(file, buffer, length, buffer.length - length, null);
      }
      const after = this.status(path);
      if (length !== size || !after) throw new Error("Profile metadata changed while it was read.");
      assertSame(after);
      assertSame(fstatSync(file, { bigint: true }));
      return buffer.subarray(0, size);
    } finally {
      closeSync(file);
    }
  }
}

/** One entry at a time, so that a crowded directory costs no more than its first entries. */
export function* directoryEntries(path: string): Generator<string> {
  const directory = opendirSync(path);
  try {
    for (let entry = directory.readSync(); entry; entry = directory.readSync()) yield entry.name;
  } finally {
    directory.closeSync();
  }
}
