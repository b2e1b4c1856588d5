/** Reads a switch as people and older files write it. What says neither yes nor no gives the fallback. */
export function normalizeBooleanSetting(raw: unknown, fallback: boolean): boolean {
  if (typeof raw === "boolean") return raw;
  if (typeof raw === "number") return raw !== 0;
  if (typeof raw !== "string") return fallback;
  const word = raw.trim().toLowerCase();
  if (["1", "true", "yes", "on"].includes(word)) return true;
  if (["", "0", "false", "no", "off"].includes(word)) return false;
  return fallback;
}

/** An environment switch: unset means off. */
export function truthyEnv(raw: unknown): boolean {
  return normalizeBooleanSetting(raw, false);
}
