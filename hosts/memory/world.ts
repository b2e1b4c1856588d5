import type { Answers } from "./answers.ts";
import type { Journal } from "./journal.ts";

/** What every part of the remembered desktop shares. */
export interface World {
  readonly platform: NodeJS.Platform;
  readonly journal: Journal;
  readonly answers: Answers;
  /** A positive integer, never given twice. */
  nextId(): number;
  /** Throws before the application is ready. */
  requireReady(what: string): void;
}
