export const DESKTOP_MAIN_WINDOW_CLOSE_BEHAVIORS = ["background", "quit", "ask"] as const;
export type DesktopMainWindowCloseBehavior = (typeof DESKTOP_MAIN_WINDOW_CLOSE_BEHAVIORS)[number];

export const DESKTOP_WORKBENCH_PREVIEW_MODES = ["full", "offline"] as const;
export type DesktopWorkbenchPreviewMode = (typeof DESKTOP_WORKBENCH_PREVIEW_MODES)[number];

/** The preferences that the Control UI can save. */
export interface ChangeablePreferences {
  readonly mainWindowCloseBehavior: DesktopMainWindowCloseBehavior;
  readonly workbenchPreviewMode: DesktopWorkbenchPreviewMode;
  readonly workbenchPreviewNoticeShown: boolean;
  readonly sandboxUnavailableWarningSuppressed: boolean;
}

/** All that the Control UI reads of them. */
export interface DesktopPreferencesSnapshot extends ChangeablePreferences {
  readonly schemaVersion: 3;
  readonly effectiveWorkbenchPreviewMode: DesktopWorkbenchPreviewMode;
  readonly workbenchPreviewForcedOffline: boolean;
  readonly canRunInBackground: boolean;
  readonly platform: "darwin" | "win32" | "linux" | "other";
}
