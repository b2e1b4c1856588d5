import type { StartupFailureCode } from "./boot-state.ts";

/** A failure of the start that others tell apart by its code. Its words are for people, and may change. */
export class DesktopStartupError extends Error {
  override readonly name: string = "DesktopStartupError";
  readonly code: StartupFailureCode;

  constructor(code: StartupFailureCode, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

/** The error's code, if it has one. */
export function startupFailureCode(error: unknown): StartupFailureCode | undefined {
  return error instanceof DesktopStartupError ? error.code : undefined;
}
