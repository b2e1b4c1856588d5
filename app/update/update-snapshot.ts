/** From where a release can be had: the release mirror or the code host. */
export type UpdateSource = "oss" | "github";

export type DesktopUpdateStatus =
  | "idle"
  | "checking"
  | "available"
  | "not-available"
  | "downloading"
  | "downloaded"
  /** An installer is about to take over. */
  | "applying"
  | "error";

export type DesktopUpdateErrorCode =
  | "signature_invalid"
  | "signature_unavailable"
  | "manifest_invalid"
  | "checksum_unavailable"
  | "integrity_failed"
  | "download_failed"
  | "install_failed"
  | "source_unreachable";

/** How an update is installed: in place, by a full installer, or not at all. */
export type DesktopUpdateInstallMode = "native" | "manual" | "unsupported";

/** What every window sees of updates. */
export interface DesktopUpdateSnapshot {
  readonly status: DesktopUpdateStatus;
  readonly currentVersion: string;
  readonly latestVersion: string | null;
  /** 0 to 100; null when it is not known. */
  readonly progress: number | null;
  readonly checkedAt: string | null;
  /** In the user's language. */
  readonly error: string | null;
  readonly errorCode: DesktopUpdateErrorCode | null;
  /** Until this time, the user doesn't want to hear of this version. */
  readonly snoozedUntil: string | null;
  readonly canCheck: boolean;
  readonly canNativeInstall: boolean;
  readonly canInstall: boolean;
  readonly canAutoDownload: boolean;
  readonly installMode: DesktopUpdateInstallMode;
  readonly releaseUrl: string | null;
  readonly releaseNotesUrl: string | null;
  readonly source: UpdateSource | null;
  /** The release comes from the source that was the second choice. */
  readonly fallbackUsed: boolean;
}
