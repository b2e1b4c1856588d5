import {
  closeSync,
  existsSync,
  fstatSync,
  ftruncateSync,
  mkdirSync,
  openSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { dirname } from "node:path";

const DESKTOP_LOG_MAX_BYTES = 5_242_880;
const DESKTOP_LOG_BACKUP_COUNT = 2;
const RECORD_MAX_BYTES = 65_536;

export type LogDetail = Readonly<Record<string, unknown>>;

/** The file operations of a rotation, so that a test can hold a log open as Windows does. */
interface LogFiles {
  exists(path: string): boolean;
  /** Replaces what stands there. */
  move(from: string, to: string): void;
  remove(path: string): void;
}

const realFiles: LogFiles = {
  exists: existsSync,
  move: renameSync,
  remove: (path) => rmSync(path, { force: true }),
};

export interface AppendOptions {
  readonly maxBytes?: number;
  readonly backupCount?: number;
  readonly now?: Date;
  readonly files?: LogFiles;
}

/** Appends one JSON line. Fails when the folder, the size or the append does; a failed rotation only lets the file grow. */
export function appendDesktopLogRecord(
  logPath: string,
  event: string,
  detail: LogDetail = {},
  options: AppendOptions = {},
): void {
  const maxBytes = Math.max(1, options.maxBytes ?? DESKTOP_LOG_MAX_BYTES);
  const backupCount = Math.max(0, options.backupCount ?? DESKTOP_LOG_BACKUP_COUNT);
  const at = (options.now ?? new Date()).toISOString();
  let line = `${JSON.stringify({ at, event, ...detail })}\n`;
  const bytes = Buffer.byteLength(line);
  if (bytes > RECORD_MAX_BYTES) {
    line = `${JSON.stringify({ at, event, detail_omitted: true, original_bytes: bytes })}\n`;
  }

  mkdirSync(dirname(logPath), { recursive: true, mode: 0o700 });
  const size = statSync(logPath, { throwIfNoEntry: false })?.size ?? 0;
  if (size > 0 && size + Buffer.byteLength(line) > maxBytes) {
    try {
      rotate(logPath, backupCount, options.files ?? realFiles);
    } catch {
      // Another process may hold the log; the next record tries again.
    }
  }
  appendWhole(logPath, line);
}

/** A full disk takes only a part of the line. That part must not stay, or the next record would be joined to it and lost too. */
function appendWhole(path: string, line: string): void {
  const file = openSync(path, "a", 0o600);
  try {
    const { size } = fstatSync(file);
    try {
      writeFileSync(file, line);
    } catch (error) {
      ftruncateSync(file, size);
      throw error;
    }
  } finally {
    closeSync(file);
  }
}

/** Moves the log out of the way before any backup is touched, so a log that cannot be moved costs no backup. */
function rotate(logPath: string, backupCount: number, files: LogFiles): void {
  if (backupCount === 0) return files.remove(logPath);
  const moving = `${logPath}.rotating`;
  const backup = (number: number) => `${logPath}.${number}`;
  // An earlier rotation may have been cut off here: then the older text still waits for its number.
  if (!files.exists(moving)) files.move(logPath, moving);
  try {
    // A number that is free, because an earlier rotation failed half-way, spares the backups behind it.
    let last = 1;
    while (last < backupCount && files.exists(backup(last))) last++;
    for (let number = last; number > 1; number--) files.move(backup(number - 1), backup(number));
    files.move(moving, backup(1));
  } catch (error) {
    if (!files.exists(logPath)) files.move(moving, logPath);
    throw error;
  }
}
