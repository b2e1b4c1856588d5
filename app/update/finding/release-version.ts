/** A release as its tag or its application version names it: "v0.5.0rc2" and "0.5.0-rc2" are the same one. */
export interface ParsedReleaseTag {
  /** Three numbers without leading zeros. */
  readonly base: string;
  /** The number of a release candidate; null for a final release. */
  readonly rc: number | null;
}

const RELEASE = /^v?(\d+)\.(\d+)\.(\d+)(?:-?rc\.?(\d+))?$/i;

/** Null when the value names no release of ours. */
export function parsePellowmarshReleaseTag(value: unknown): ParsedReleaseTag | null {
  const [, major, minor, patch, rc] = RELEASE.exec(String(value ?? "").trim()) ?? [];
  if (major === undefined) return null;
  return { base: [major, minor, patch].map(Number).join("."), rc: rc === undefined ? null : Number(rc) };
}

/** The tag in the one form in which releases are published. */
export function canonicalReleaseTag({ base, rc }: ParsedReleaseTag): string {
  return rc === null ? `v${base}` : `v${base}rc${rc}`;
}

/** The version in the one form that the application itself carries. */
export function canonicalApplicationVersion({ base, rc }: ParsedReleaseTag): string {
  return rc === null ? base : `${base}-rc${rc}`;
}

/** Whether one comes after the other. A final release comes after all its candidates. */
export function releaseOutranks(release: ParsedReleaseTag, other: ParsedReleaseTag): boolean {
  const order = (parsed: ParsedReleaseTag) => [...parsed.base.split(".").map(Number), parsed.rc ?? Infinity];
  const others = order(other);
  for (const [place, number] of order(release).entries()) {
    const difference = number - (others[place] ?? 0);
    // For two final releases, the last difference is NaN.
    if (difference) return difference > 0;
  }
  return false;
}

/**
 * Whether the running version may move on to the release. A final one never becomes a candidate, and a candidate never
 * leaves its own base version.
 */
export function isForwardVersion(running: unknown, version: unknown): boolean {
  const from = parsePellowmarshReleaseTag(running);
  const to = parsePellowmarshReleaseTag(version);
  if (!from || !to) return false;
  const isOnItsWay = from.rc === null ? to.rc === null : to.base === from.base;
  return isOnItsWay && releaseOutranks(to, from);
}

/**
 * Whether a Windows program calls itself no newer than the running version. A fourth number is ignored, since releases have none.
 * A version that can't be read doesn't count as old.
 */
export function saysItIsOld(productVersion: unknown, running: unknown): boolean {
  const own = String(productVersion ?? "").trim();
  const release = parsePellowmarshReleaseTag(own.replace(/^(\d+\.\d+\.\d+)\.\d+$/, "$1"));
  const from = parsePellowmarshReleaseTag(running);
  return release !== null && from !== null && !releaseOutranks(release, from);
}
