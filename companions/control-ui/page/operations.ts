/** Every request operation of the bridge with an example of its arguments. The page tells when the bridge differs. */
const lease = { version: 1, leaseId: "apl-example", scopeId: "main", authToken: "" };
const surface = { version: 4, surfaceId: "example" };
const session = { gatewayInstanceId: "", sessionKey: "main" };

export const examples: Readonly<Record<string, readonly unknown[]>> = {
  getBootState: [],
  getGatewayConnection: [],
  getGatewayStatus: [],
  getCliInvocation: [],
  revealGatewayLog: [],
  resumeStartup: [],
  retryStartup: [],
  quitApp: [],
  openKeychainAccess: [],
  getOsLocale: [],
  getPendingSessionDeepLink: [],
  setNativeTheme: [{ source: "system" }],
  getDesktopPreferences: [],
  saveDesktopPreferences: [{ workbenchPreviewNoticeShown: true }],
  getDesktopSettings: [],
  saveDesktopSettings: [{ disableNetworkObservability: true }],
  resetDesktopSettings: [],

  getOnboardingDefaults: [],
  probeOnboarding: [{}],
  saveOnboarding: [{}],
  completeAccountOnboarding: [],
  skipOnboarding: [],
  cancelOnboarding: [],

  getWorkbenchCapabilities: [],
  createArtifactPreviewLease: [
    { version: 1, artifactId: "art-example", scopeId: "main", mode: "full", authToken: "" },
  ],
  renewArtifactPreviewLease: [lease],
  revokeArtifactPreviewLease: [lease],
  createWorkbenchSurface: [
    { ...surface, kind: "url-preview", payload: { url: "https://example.com/", scopeId: "main" } },
  ],
  navigateWorkbenchSurface: [{ ...surface, action: "reload" }],
  respondToWorkbenchPermission: [{ ...surface, requestId: "1", allow: false }],
  setWorkbenchSurfaceRect: [{ surfaceId: "example", x: 0, y: 0, width: 400, height: 300, visible: true }],
  activateWorkbenchSurface: ["example"],
  destroyWorkbenchSurface: ["example"],

  getWorkbenchBrowserTarget: [{ surfaceId: "example" }],
  captureWorkbenchScreenshot: [{ surfaceId: "example", targetRef: "" }],
  setBrowserAutomationState: [{ sessionKey: "main", taskId: "task", active: false }],
  getArtifactAnnotationCapabilities: [],
  setArtifactAnnotationMode: [{ ...surface, enabled: true }],
  showArtifactAnnotationOverlay: [
    {
      ...surface,
      selectionId: "1",
      annotationId: "1",
      overlayEditorVersion: 2,
      editorState: { batchCount: 0, busy: false },
    },
  ],
  updateArtifactAnnotationOverlay: [
    { ...surface, annotationId: "1", editorState: { batchCount: 0, busy: false } },
  ],
  closeArtifactAnnotationOverlay: [surface],
  focusWorkbenchAnnotation: [{ surfaceId: "example", targetRef: "", locatorHint: "" }],

  openArtifact: [{ data: "", name: "note.txt", mime: "text/plain" }],
  saveArtifact: [{ data: "", name: "note.txt" }],
  saveAttachment: [{ ...session, sha256: "", name: "note.txt" }],
  sourceFileAction: [{ ...session, documentId: "doc_example", action: "reveal" }],
  workspaceFileAction: [{ ...session, path: "note.txt", workspaceBinding: "", action: "reveal" }],
  chooseLocalFilePaths: [{ gatewayInstanceId: "" }],
  chooseAttachments: [{ ...session, sessionId: "", sessionEpoch: 0 }],
  selectAttachmentFile: [{ ...session, sessionId: "", sessionEpoch: 0 }, {}],
  importAttachmentSelection: [{ ...session, sessionId: "", sessionEpoch: 0 }, ""],
  cancelAttachmentSelections: [],
  chooseProjectDirectory: [{}],

  getAccountState: [],
  accountAction: ["refresh"],
  selectAccountSource: ["manual"],
  selectAccountMediaSource: ["image", "inherit"],
  cancelAccountPrimaryActivation: [],
  openAccountLink: ["account"],

  isDesktopUpdateManaged: [],
  isAutoUpdateEnabled: [],
  getUpdateState: [],
  checkForUpdates: [],
  downloadUpdate: [],
  dismissUpdate: [],
  relaunchToUpdate: [],

  getRecoveryState: [],
  retryProfileConsolidation: [],
  chooseRecoveryWorkspace: [{}],
  chooseLegacyAgentDataLocation: [{}],
  recoverProfileTransaction: [],
  revealRecoveryPath: [{ target: "backups" }],
  copyRecoveryDiagnostics: [],
  openLatestDownloadPage: [],
  inspectDesktopCleanup: [{ mode: "reset-current-settings" }],
  discardDesktopCleanup: [{ previewId: "" }],
  applyDesktopCleanup: [{ previewId: "", acknowledged: true, confirmation: "" }],
  revealDesktopUserData: [],
  migrationBrowseSource: [{ kind: "cli-home" }],
  migrationSummary: [{}],
  migrationRun: [{ previewId: "", overwrite: false }],
  migrationTakeLastResult: [],
  migrationPeekLastResult: [],
  migrationDismissLastResult: [],
};

/** Answered inside the page, or without an answer. */
const OTHER_MEMBERS = ["resolveNativeFilePath", "quitDialogRespond"];

/** What only one side has: names that the bridge lacks, and names that this page does not know. */
export function differences(offered: readonly string[]): {
  readonly missing: string[];
  readonly unknown: string[];
} {
  const known = [...Object.keys(examples), ...OTHER_MEMBERS];
  return {
    missing: known.filter((name) => !offered.includes(name)),
    unknown: offered.filter((name) => !known.includes(name) && !/^on[A-Z]/.test(name)),
  };
}
