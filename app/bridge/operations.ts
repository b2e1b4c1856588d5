/**
 * Every operation of the bridge, once: what the page passes, who may call it, and what anybody else receives. The page
 * script and the main process's handlers are both made from this table.
 */

/** Who may call an operation; `sender-checks.ts` says what each word means. */
export type Caller =
  | "anyPage"
  | "mainWindowPage"
  | "mainWindowControl"
  | "controlUi"
  | "recoveryPage"
  | "onboardingPage"
  | "accountPage"
  | "updateRelauncher";

/** What a caller receives that may not call. The room itself answers "asksRoom", for example with its current state. */
export type Refusal<R> =
  | { readonly kind: "fails"; readonly message: string }
  | { readonly kind: "answers"; readonly value: R }
  | { readonly kind: "asksRoom" };

const fails = (message: string) => ({ kind: "fails", message }) as const;
const answers = <R>(value: R) => ({ kind: "answers", value }) as const;
const asksRoom = { kind: "asksRoom" } as const;
const UNTRUSTED = fails("Untrusted request.");

function row<const A extends readonly string[], const F extends Refusal<unknown>>(
  argumentNames: A,
  from: Caller,
  refusal: F,
) {
  return { arguments: argumentNames, from, refusal };
}

/** An operation that answers every page: there is nobody to refuse. */
const open = <const A extends readonly string[]>(argumentNames: A) =>
  row(argumentNames, "anyPage", UNTRUSTED);

const accountRefusal = fails("ACCOUNT_IPC_FORBIDDEN");
const attachmentRefusal = fails("Untrusted attachment request");
const workbenchRefusal = fails("Untrusted native Workbench request.");
const artifactAnnotationRefusal = fails("Untrusted artifact annotation request.");
const browserRefusal = fails("Untrusted browser request.");
const cleanupRefusal = fails("Untrusted Desktop cleanup request.");
const preferencesRefusal = fails("Untrusted Desktop preferences request.");
const recoveryRefusal = answers({
  ok: false,
  error: "Recovery actions are available only from the recovery page.",
});
const onboardingRefusal = answers({
  ok: false,
  code: "onboarding_inactive",
  error: "No trusted onboarding is in progress.",
});

export const operations = {
  getAccountState: row([], "accountPage", accountRefusal),
  accountAction: row(["action"], "accountPage", accountRefusal),
  selectAccountSource: row(["source", "expected"], "accountPage", accountRefusal),
  cancelAccountPrimaryActivation: row(["id"], "accountPage", accountRefusal),
  selectAccountMediaSource: row(["kind", "source"], "accountPage", accountRefusal),
  openAccountLink: row(["link"], "accountPage", accountRefusal),

  isDesktopUpdateManaged: open([]),
  isAutoUpdateEnabled: open([]),
  getUpdateState: open([]),
  checkForUpdates: row([], "mainWindowPage", asksRoom),
  downloadUpdate: row([], "mainWindowPage", asksRoom),
  dismissUpdate: row([], "mainWindowPage", asksRoom),
  relaunchToUpdate: row([], "updateRelauncher", asksRoom),

  getOsLocale: open([]),
  getPendingSessionDeepLink: row([], "mainWindowControl", answers(null)),
  setNativeTheme: open(["payload"]),

  getGatewayStatus: row([], "mainWindowPage", UNTRUSTED),
  getGatewayConnection: row([], "mainWindowControl", fails("Untrusted Gateway connection request.")),
  getCliInvocation: row([], "mainWindowPage", UNTRUSTED),
  revealGatewayLog: open([]),

  getDesktopSettings: row([], "mainWindowPage", UNTRUSTED),
  saveDesktopSettings: row(["payload"], "mainWindowPage", UNTRUSTED),
  resetDesktopSettings: row([], "recoveryPage", fails("Untrusted Desktop reset request.")),
  getDesktopPreferences: row([], "mainWindowControl", preferencesRefusal),
  saveDesktopPreferences: row(["payload"], "mainWindowControl", preferencesRefusal),

  openArtifact: row(["payload"], "mainWindowPage", UNTRUSTED),
  saveArtifact: row(["payload"], "mainWindowControl", fails("Untrusted file save request.")),
  saveAttachment: row(["payload"], "mainWindowControl", fails("Untrusted attachment save request.")),
  sourceFileAction: row(["payload"], "controlUi", fails("Untrusted source file request.")),
  workspaceFileAction: row(["payload"], "controlUi", fails("Untrusted workspace file request.")),
  chooseLocalFilePaths: row(["request"], "controlUi", fails("Untrusted local path request")),
  chooseAttachments: row(["request"], "controlUi", attachmentRefusal),
  selectAttachmentFile: row(["request", "path"], "controlUi", attachmentRefusal),
  importAttachmentSelection: row(["request", "token"], "controlUi", attachmentRefusal),
  cancelAttachmentSelections: row([], "controlUi", attachmentRefusal),
  chooseProjectDirectory: row(["payload"], "controlUi", answers(null)),

  getWorkbenchCapabilities: row([], "controlUi", workbenchRefusal),
  createArtifactPreviewLease: row(["payload"], "controlUi", workbenchRefusal),
  renewArtifactPreviewLease: row(["payload"], "controlUi", workbenchRefusal),
  revokeArtifactPreviewLease: row(["payload"], "controlUi", workbenchRefusal),
  createWorkbenchSurface: row(["payload"], "controlUi", workbenchRefusal),
  navigateWorkbenchSurface: row(["payload"], "controlUi", workbenchRefusal),
  respondToWorkbenchPermission: row(["payload"], "controlUi", workbenchRefusal),
  setWorkbenchSurfaceRect: row(["payload"], "controlUi", workbenchRefusal),
  activateWorkbenchSurface: row(["surfaceId"], "controlUi", workbenchRefusal),
  destroyWorkbenchSurface: row(["surfaceId"], "controlUi", workbenchRefusal),

  getArtifactAnnotationCapabilities: row([], "controlUi", artifactAnnotationRefusal),
  setArtifactAnnotationMode: row(["payload"], "controlUi", artifactAnnotationRefusal),
  showArtifactAnnotationOverlay: row(["payload"], "controlUi", artifactAnnotationRefusal),
  closeArtifactAnnotationOverlay: row(["payload"], "controlUi", artifactAnnotationRefusal),
  updateArtifactAnnotationOverlay: row(["payload"], "controlUi", artifactAnnotationRefusal),
  focusWorkbenchAnnotation: row(["payload"], "controlUi", fails("Untrusted annotation request.")),

  getWorkbenchBrowserTarget: row(["payload"], "controlUi", browserRefusal),
  setBrowserAutomationState: row(["payload"], "controlUi", browserRefusal),
  captureWorkbenchScreenshot: row(["payload"], "controlUi", browserRefusal),

  inspectDesktopCleanup: row(["payload"], "recoveryPage", cleanupRefusal),
  discardDesktopCleanup: row(["payload"], "recoveryPage", cleanupRefusal),
  applyDesktopCleanup: row(["payload"], "recoveryPage", cleanupRefusal),
  revealDesktopUserData: row([], "recoveryPage", cleanupRefusal),

  migrationBrowseSource: row(
    ["payload"],
    "recoveryPage",
    answers({ ok: false, error: "Data transfer is available only from the trusted desktop window." }),
  ),
  migrationSummary: row(
    ["payload"],
    "recoveryPage",
    answers({ ok: false, candidate: null, report: null, raw: "Untrusted data transfer request." }),
  ),
  migrationRun: row(
    ["payload"],
    "recoveryPage",
    answers({ ok: false, report: null, detail: "Untrusted data transfer request." }),
  ),
  migrationTakeLastResult: row([], "recoveryPage", answers(null)),
  migrationPeekLastResult: row([], "recoveryPage", answers(null)),
  migrationDismissLastResult: row([], "recoveryPage", answers({ ok: false })),

  getRecoveryState: row([], "mainWindowPage", UNTRUSTED),
  retryProfileConsolidation: row(
    [],
    "controlUi",
    answers({ ok: false, error: "Automatic repair is available only inside Pellowmarsh." }),
  ),
  chooseRecoveryWorkspace: row(["payload"], "recoveryPage", recoveryRefusal),
  recoverProfileTransaction: row([], "recoveryPage", recoveryRefusal),
  chooseLegacyAgentDataLocation: row(
    ["payload"],
    "controlUi",
    answers({ ok: false, error: "No legacy Agent data location can be selected from this page." }),
  ),
  revealRecoveryPath: row(["payload"], "recoveryPage", answers(false)),
  copyRecoveryDiagnostics: row([], "recoveryPage", answers(false)),
  openLatestDownloadPage: row([], "recoveryPage", answers(false)),

  getBootState: row([], "mainWindowPage", UNTRUSTED),
  openKeychainAccess: row([], "recoveryPage", fails("Untrusted Keychain access request.")),
  resumeStartup: open([]),
  retryStartup: open([]),
  quitApp: open([]),

  getOnboardingDefaults: open([]),
  probeOnboarding: row(
    ["payload"],
    "onboardingPage",
    answers({
      ok: false,
      failureKind: "unavailable",
      message: "No trusted onboarding is in progress.",
      latencyMs: 0,
    }),
  ),
  saveOnboarding: row(["payload"], "onboardingPage", onboardingRefusal),
  completeAccountOnboarding: row([], "onboardingPage", accountRefusal),
  skipOnboarding: row([], "onboardingPage", onboardingRefusal),
  cancelOnboarding: row([], "onboardingPage", onboardingRefusal),
} as const satisfies Readonly<
  Record<
    string,
    { readonly arguments: readonly string[]; readonly from: Caller; readonly refusal: Refusal<unknown> }
  >
>;

export type OperationName = keyof typeof operations;

/** The one message without a reply: the answer of the quit dialog. */
export const QUIT_DIALOG_RESPOND = "quitDialogRespond";

/** What a page can subscribe to, and the event behind it. */
export const subscriptions = [
  "onBootStatus",
  "onBootError",
  "onSystemResume",
  "onWindowHidden",
  "onSessionDeepLink",
  "onGatewayConnectionChanged",
  "onAccountState",
  "onUpdateState",
  "onRecoveryState",
  "onMigrationProgress",
  "onWorkbenchSurfaceEvent",
] as const;

/** The name under which the main process sends an event is the name of its subscription. */
export type BridgeEvent = (typeof subscriptions)[number];
