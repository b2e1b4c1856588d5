import { join } from "node:path";
import type { Clock } from "./clock.ts";
import { appendDesktopLogRecord, type LogDetail } from "./desktop-log-file.ts";

/** Writes one record of the desktop's lifecycle. Never fails: a record that cannot be written is lost. */
export type DesktopLog = (event: string, detail?: LogDetail) => void;

/** The log of the user-data directory, whichever profile is active. The directory is taken at each call. */
export function createDesktopLog(application: { readonly userDataDir: string }) {
  let held: (() => void)[] | null = null;
  const log: DesktopLog = (event, detail) => {
    const now = new Date();
    const write = () => {
      try {
        const path = join(application.userDataDir, "logs", "desktop.log");
        appendDesktopLogRecord(path, event, detail, { now });
      } catch {
        // Logging must not raise an error into the lifecycle that it observes.
      }
    };
    if (held) held.push(write);
    else write();
  };
  /** For the clean-up, which deletes the log: no record is written until the answer is disposed. Then all of them are. */
  const holdLog = (): Disposable => {
    held ??= [];
    return {
      [Symbol.dispose]: () => {
        const records = held ?? [];
        held = null;
        for (const write of records) write();
      },
    };
  };
  return { log, holdLog };
}

/** The same log with the time since the process started before the caller's fields. */
export function createDesktopStartupLog(log: DesktopLog, clock: Clock, startedAt: number): DesktopLog {
  return (event, detail) => log(event, { elapsedMs: Math.max(0, clock.wall() - startedAt), ...detail });
}
