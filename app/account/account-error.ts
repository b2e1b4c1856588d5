/** A failure of the account that a page can tell apart: its message is its code. */
export class AccountError extends Error {
  override readonly name = "AccountError";
  readonly code: string;

  constructor(code: string) {
    super(code);
    this.code = code;
  }
}

/** What a user is told of a failure. Whatever has no code of its own came from the network. */
export function codeOf(failure: unknown): string {
  return failure instanceof AccountError ? failure.code : "ACCOUNT_NETWORK_UNAVAILABLE";
}

const SESSION_ENDING_CODES = new Set(["ACCOUNT_SESSION_REVOKED", "ACCOUNT_SESSION_EXPIRED", "invalid_grant"]);

/** Whether the service says that the session is over; every other failure passes. */
export function endsSession(failure: unknown): boolean {
  return SESSION_ENDING_CODES.has(codeOf(failure));
}
