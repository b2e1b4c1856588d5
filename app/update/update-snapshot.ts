/** What every window sees of updates. */
export interface DesktopUpdateSnapshot {
  readonly status: "idle";
  readonly currentVersion: string;
  readonly latestVersion: string | null;
  readonly progress: number | null;
  readonly checkedAt: string | null;
  readonly error: string | null;
  readonly errorCode: string | null;
  readonly snoozedUntil: string | null;
  readonly canCheck: boolean;
  readonly canNativeInstall: boolean;
  readonly canInstall: boolean;
  readonly canAutoDownload: boolean;
  readonly installMode: "manual";
  readonly releaseUrl: string | null;
  readonly releaseNotesUrl: string | null;
  readonly source: string | null;
  readonly fallbackUsed: boolean;
}
