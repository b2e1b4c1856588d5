/** Proof, kept in the credential, that a fresh profile finished onboarding with consent to product analytics. */
export interface DesktopOnboardingReceipt {
  readonly schema_version: 1;
  readonly notice_version: string;
  readonly consented_at_utc: string | null;
  readonly completed_at_utc: string;
}

/** True only for the canonical form with milliseconds: formatting the instant must give the same text back. */
export function isUtcTimestamp(value: unknown): value is string {
  if (typeof value !== "string" || !/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/.test(value)) return false;
  const time = Date.parse(value);
  return !Number.isNaN(time) && new Date(time).toISOString() === value;
}

/** The value as a receipt when it is exactly one, else null. */
export function parseDesktopOnboardingReceipt(value: unknown): DesktopOnboardingReceipt | null {
  if (typeof value !== "object" || value === null || Object.keys(value).length !== 4) return null;
  const receipt = value as Partial<Record<keyof DesktopOnboardingReceipt, unknown>>;
  const { schema_version, notice_version, consented_at_utc, completed_at_utc } = receipt;
  if (schema_version !== 1 || typeof notice_version !== "string") return null;
  if (consented_at_utc !== null && !isUtcTimestamp(consented_at_utc)) return null;
  if (!isUtcTimestamp(completed_at_utc)) return null;
  return { schema_version, notice_version, consented_at_utc, completed_at_utc };
}
