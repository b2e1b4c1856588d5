export const DESKTOP_MAIN_WINDOW_CLOSE_BEHAVIORS = ["background", "quit", "ask"] as const;
export type DesktopMainWindowCloseBehavior = (typeof DESKTOP_MAIN_WINDOW_CLOSE_BEHAVIORS)[number];

export const DESKTOP_WORKBENCH_PREVIEW_MODES = ["full", "offline"] as const;
export type DesktopWorkbenchPreviewMode = (typeof DESKTOP_WORKBENCH_PREVIEW_MODES)[number];

/** The preferences as the Control UI receives them. */
export interface DesktopPreferencesSnapshot {
  readonly schemaVersion: 3;
  readonly mainWindowCloseBehavior: DesktopMainWindowCloseBehavior;
  readonly workbenchPreviewMode: DesktopWorkbenchPreviewMode;
  readonly effectiveWorkbenchPreviewMode: DesktopWorkbenchPreviewMode;
  readonly workbenchPreviewNoticeShown: boolean;
  readonly sandboxUnavailableWarningSuppressed: boolean;
  readonly workbenchPreviewForcedOffline: boolean;
  readonly canRunInBackground: boolean;
  readonly platform: "darwin" | "win32" | "linux" | "other";
}
