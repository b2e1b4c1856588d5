/** Reads what came from the account service, or from disk. Lengths count like those of a JavaScript text. */
import { recordOf } from "../core/record.ts";
import { AccountError } from "./account-error.ts";

export function invalidResponse(): AccountError {
  return new AccountError("INVALID_ACCOUNT_RESPONSE");
}

export function requiredText(value: unknown, limit = 2048): string {
  if (typeof value !== "string" || value.length === 0 || value.length > limit) throw invalidResponse();
  return value;
}

export function requiredId(value: unknown): string {
  return requiredText(value, 256);
}

export function requiredRecord(value: unknown): Readonly<Record<string, unknown>> {
  const record = recordOf(value);
  if (!record) throw invalidResponse();
  return record;
}
