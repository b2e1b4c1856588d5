/** The forms of the values that telemetry writes, and reads back from files that others could have changed. */

/** 365 days. */
export const MAX_DURATION_MS = 31_536_000_000;
export const MAX_COUNTER = 2_147_483_647;

const UUID_V4 = "[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}";
const IS_UUID_V4 = new RegExp(`^${UUID_V4}$`);

export function isUuidV4(value: unknown): value is string {
  return typeof value === "string" && IS_UUID_V4.test(value);
}

/** 32 bytes as lower-case hexadecimal digits. */
export function isDigest(value: unknown): value is string {
  return typeof value === "string" && /^[0-9a-f]{64}$/.test(value);
}

export function isSafeTelemetryVersion(value: unknown): value is string {
  return typeof value === "string" && /^[A-Za-z0-9][A-Za-z0-9._+-]{0,63}$/.test(value);
}

export function isBoundedInteger(value: unknown, maximum: number): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0 && (value as number) <= maximum;
}

export function isOneOf<T>(value: unknown, allowed: readonly T[]): value is T {
  return (allowed as readonly unknown[]).includes(value);
}

export function hasExactKeys(record: object, keys: readonly string[]): boolean {
  return Object.keys(record).length === keys.length && keys.every((key) => Object.hasOwn(record, key));
}

export function boundedDuration(value: number): number {
  return bounded(value, MAX_DURATION_MS);
}

export function boundedCount(value: number): number {
  return bounded(value, MAX_COUNTER);
}

/** NaN counts as 0. */
function bounded(value: number, maximum: number): number {
  return Math.min(maximum, Math.max(0, Math.round(value))) || 0;
}
