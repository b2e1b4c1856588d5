/**
 * Every operation of the bridge, once: who may call it, what the page passes, what it gets, and what anybody else
 * receives. The page script, the types of the main process's handlers and those of the pages are all made from this
 * table, so pages read it too: what it names lives in files without Node.js.
 */
import type { DesktopAccountState } from "../account/account-state.ts";
import type { BootActionResult, DesktopBootError, DesktopBootStatus } from "../core/boot-state.ts";
import type { DesktopPreferencesSnapshot } from "../core/desktop-preferences-snapshot.ts";
import {
  type FileSaveResult,
  type NativeAttachmentImportReceipt,
  type NativeAttachmentMetadata,
  type OpenArtifactResult,
  parseLocalPathRequest,
  parseNativeAttachmentContext,
  parseSourceFileActionRequest,
} from "../files/file-requests.ts";
import type { DesktopGatewayConnectionSnapshot, GatewayState } from "../gateway/gateway-state.ts";
import {
  type DesktopCleanupApplyResult,
  type DesktopCleanupInspection,
  parseCleanupApplyRequest,
  parseCleanupMode,
  parseCleanupPreviewId,
} from "../maintenance/cleanup/cleanup-pages.ts";
import {
  type DesktopMigrationBrowseResult,
  type DesktopMigrationProgress,
  type DesktopMigrationResult,
  type DesktopMigrationRunResult,
  type DesktopMigrationSummary,
  parseMigrationBrowseRequest,
  parseMigrationRunRequest,
  parseMigrationSummaryRequest,
} from "../maintenance/import/import-pages.ts";
import {
  parseRecoveryPlace,
  parseWorkspaceChoice,
  type RecoveryOperationResponse,
  type RecoveryStateSnapshot,
} from "../maintenance/recovery-pages.ts";
import type { OnboardingDefaults } from "../onboarding/onboarding-defaults.ts";
import {
  type OnboardingProbeResult,
  type OnboardingSaveResult,
  parseOnboardingPayload,
} from "../onboarding/onboarding-results.ts";
import { parseDesktopSettingsPayload } from "../profile/settings/settings-payload.ts";
import type { DesktopSettingsSnapshot } from "../profile/settings/settings-snapshot.ts";
import type { DesktopUpdateSnapshot } from "../update/update-snapshot.ts";
import {
  parseAnnotationFocusRequest,
  parseNativeWorkbenchAnnotationModeRequest,
  parseNativeWorkbenchAnnotationOverlayCloseRequest,
  parseNativeWorkbenchAnnotationOverlayShowRequest,
  parseNativeWorkbenchAnnotationOverlayUpdateRequest,
} from "../workbench/annotation/native-workbench-annotation-contract.ts";
import {
  type NativeWorkbenchCapabilities,
  parseBrowserTargetRequest,
  parseNativeWorkbenchCreateRequest,
  parseNativeWorkbenchNavigationRequest,
  parseNativeWorkbenchPermissionResponse,
  parseNativeWorkbenchSurfaceId,
  parseNativeWorkbenchSurfaceRectRequest,
} from "../workbench/native-workbench-surface-contract.ts";
import type { ArtifactPreviewLeaseResult } from "../workbench/previews/artifact-preview-lease-contract.ts";
import type {
  ArtifactAnnotationCapabilities,
  BrowserAutomationAnswer,
  BrowserScreenshotResult,
  BrowserTargetDescription,
  NativeWorkbenchResult,
  NativeWorkbenchSurfaceEvent,
} from "../workbench/surface/surface-events.ts";
import { anything, type EventRow, event, from, type Refusal, type Row, unread } from "./row.ts";

/** The boot page's full state. */
export interface DesktopBootState {
  /**
   * The same type goes out alone as onBootStatus. A page that opens late has missed the earlier
   * events, so it reads the whole state through getBootState first and follows the events from
   * there.
   */
  readonly status: DesktopBootStatus;
  /**
   * Null stands for no error, so a page has to check before it reads the error. The event
   * onBootError carries the bare type without null: it can bring an error but has no value for
   * "the error is gone", which shows only in this field.
   */
  readonly error: DesktopBootError | null;
  /**
   * The same type that getGatewayStatus answers with. No event is declared with it:
   * onGatewayConnectionChanged carries the connection snapshot, which is another type, so a page
   * that wants this state anew has to ask for it.
   */
  readonly gateway: GatewayState;
  /**
   * Also to be had alone, through getRecoveryState or as onRecoveryState. All three share one
   * type, so a page can put any of them in the place of the one it holds.
   */
  readonly recovery: RecoveryStateSnapshot;
  /** When the last start that succeeded was ready. */
  readonly readyAt: string | null;
  /** The application is being opened, and what failed before may be over. */
  readonly isOpening: boolean;
}

/**
 * A refusal with `fails` carries no answer, only a text, so one constant fits rows with different
 * answers: here the account state, the void of openAccountLink and the `{ ok: true }` of
 * completeAccountOnboarding. The last has no form for a refusal at all, which is why it takes this
 * constant and not onboardingRefusal like its neighbours. The text is a code in the style of the
 * other ACCOUNT_ codes, not a sentence.
 */
const accountRefusal = { fails: "ACCOUNT_IPC_FORBIDDEN" };
/**
 * Shared by the four rows that choose, select, import and cancel attachments, although one answers
 * with a list, one with a single item, one with a receipt and one with nothing. saveAttachment is
 * not among them: it is asked from mainWindowControl and has a text of its own.
 */
const attachmentRefusal = { fails: "Untrusted attachment request" };
/**
 * Serves rows with two different conditions: capabilities, preview leases and the creation of a
 * surface ask for "controlUi", while navigation, permission, rectangle, activation and destruction
 * ask for "openWorkbench". The text is the same for both, so it does not tell a caller which
 * condition was not met.
 */
const workbenchRefusal = { fails: "Untrusted native Workbench request." };
/**
 * For the five rows about the annotation mode and its overlay. They answer with the same result
 * type as the surface rows, so only this text tells the two groups apart when a call is refused.
 * focusWorkbenchAnnotation has its own.
 */
const artifactAnnotationRefusal = { fails: "Untrusted artifact annotation request." };
/**
 * For the browser target, the automation state and the screenshot. Their three answer types
 * differ, which a refusal by text does not have to care about.
 */
const browserRefusal = { fails: "Untrusted browser request." };
/**
 * Two of the four rows with this refusal, discardDesktopCleanup and revealDesktopUserData, answer
 * with a boolean. As the refusal is a failure and not `false`, a page can tell "not allowed" from
 * a result of false. revealRecoveryPath further down does it the other way: there a refused caller
 * gets `false` too.
 */
const cleanupRefusal = { fails: "Untrusted Desktop cleanup request." };
/**
 * Reading and saving share it, and both ask for mainWindowControl. The desktop settings are a
 * separate pair of rows, asked from mainWindowPage and without a refusal of their own.
 */
const preferencesRefusal = { fails: "Untrusted Desktop preferences request." };
/**
 * A refusal with `answers` hands over an ordinary result, so it must have the answer type of its
 * rows. The annotation checks that here, and it keeps `ok` as the literal `false`: without it,
 * TypeScript would infer `boolean` for the constant. chooseLegacyAgentDataLocation has the same
 * answer type but is asked from controlUi, where this sentence would be wrong, so it brings
 * another one.
 */
const recoveryRefusal: Refusal<RecoveryOperationResponse> = {
  answers: { ok: false, error: "Recovery actions are available only from the recovery page." },
};
/**
 * For saving, skipping and cancelling, which share one result type. probeOnboarding cannot use it:
 * its result has other fields, such as failureKind and latencyMs, so its refusal is written out in
 * its row.
 */
const onboardingRefusal: Refusal<OnboardingSaveResult> = {
  answers: {
    ok: false,
    code: "onboarding_inactive",
    error: "No trusted onboarding is in progress.",
  },
};

/**
 * Deliberately has no type annotation: the names, arguments and answers below are derived from the
 * inferred type, and an annotation such as a record of rows would reduce the names to `string` and
 * lose what each row says. In a row, `from` takes the page that may call and then one entry for
 * each argument; the type given to `answers` is what the page gets. The rows for anyPage and
 * mainWindowPage name no refusal. When a row is added for a narrower page, choose between `fails`
 * and `answers` by whether the page must tell a refusal from a normal result.
 */
export const operations = {
  getAccountState: from("accountPage").answers<DesktopAccountState>(accountRefusal),
  accountAction: from("accountPage", anything).answers<DesktopAccountState>(accountRefusal),
  selectAccountSource: from("accountPage", anything, anything).answers<DesktopAccountState>(accountRefusal),
  cancelAccountPrimaryActivation: from("accountPage", anything).answers<DesktopAccountState>(accountRefusal),
  selectAccountMediaSource: from("accountPage", anything, anything).answers<DesktopAccountState>(
    accountRefusal,
  ),
  openAccountLink: from("accountPage", anything).answers<void>(accountRefusal),

  isDesktopUpdateManaged: from("anyPage").answers<boolean>(),
  isAutoUpdateEnabled: from("anyPage").answers<boolean>(),
  getUpdateState: from("anyPage").answers<DesktopUpdateSnapshot>(),
  checkForUpdates: from("mainWindowPage").answersAnyway<DesktopUpdateSnapshot>(),
  downloadUpdate: from("mainWindowPage").answersAnyway<DesktopUpdateSnapshot>(),
  dismissUpdate: from("mainWindowPage").answersAnyway<DesktopUpdateSnapshot>(),
  relaunchToUpdate: from("mainWindowControl").answersAnyway<DesktopUpdateSnapshot>(),

  getOsLocale: from("anyPage").answers<string>(),
  getPendingSessionDeepLink: from("mainWindowControl").answers<string | null>({ answers: null }),
  setNativeTheme: from("anyPage", anything).answers<{
    /**
     * The setting, not the outcome: with "system" it does not say whether the colours are light or
     * dark.
     */
    readonly source: "light" | "dark" | "system";
    /**
     * The outcome, for each setting. With "system" it is the only field that tells a page which
     * colours to use.
     */
    readonly shouldUseDarkColors: boolean;
  }>(),

  getGatewayStatus: from("mainWindowPage").answers<GatewayState>(),
  getGatewayConnection: from("mainWindowControl").answers<DesktopGatewayConnectionSnapshot>({
    fails: "Untrusted Gateway connection request.",
  }),
  getCliInvocation: from("mainWindowPage").answers<{
    /**
     * A closed set: a page that handles both values has handled them all, and a third one would
     * show up there as a type error.
     */
    readonly mode: "bundled" | "dev";
    readonly prefix: string;
  }>(),
  revealGatewayLog: from("anyPage").answers<boolean>(),

  getDesktopSettings: from("mainWindowPage").answers<DesktopSettingsSnapshot>(),
  saveDesktopSettings: from("mainWindowPage", parseDesktopSettingsPayload).answers<DesktopSettingsSnapshot>(),
  resetDesktopSettings: from("recoveryPage").answers<DesktopCleanupApplyResult>({
    fails: "Untrusted Desktop reset request.",
  }),
  getDesktopPreferences: from("mainWindowControl").answers<DesktopPreferencesSnapshot>(preferencesRefusal),
  saveDesktopPreferences: from("mainWindowControl", anything).answers<DesktopPreferencesSnapshot>(
    preferencesRefusal,
  ),

  openArtifact: from("mainWindowControl", anything).answers<OpenArtifactResult>({
    fails: "Untrusted artifact request.",
  }),
  saveArtifact: from("mainWindowControl", anything).answers<FileSaveResult>({
    fails: "Untrusted file save request.",
  }),
  saveAttachment: from("mainWindowControl", anything).answers<FileSaveResult>({
    fails: "Untrusted attachment save request.",
  }),
  sourceFileAction: from("controlUi", parseSourceFileActionRequest).answers<void>({
    fails: "Untrusted source file request.",
  }),
  workspaceFileAction: from("controlUi", anything).answers<{ readonly ok: true }>({
    fails: "Untrusted workspace file request.",
  }),
  chooseLocalFilePaths: from("controlUi", parseLocalPathRequest).answers<readonly string[]>({
    fails: "Untrusted local path request",
  }),
  chooseAttachments: from("controlUi", parseNativeAttachmentContext).answers<
    readonly NativeAttachmentMetadata[]
  >(attachmentRefusal),
  selectAttachmentFile: from(
    "controlUi",
    parseNativeAttachmentContext,
    anything,
  ).answers<NativeAttachmentMetadata>(attachmentRefusal),
  importAttachmentSelection: from(
    "controlUi",
    parseNativeAttachmentContext,
    anything,
  ).answers<NativeAttachmentImportReceipt>(attachmentRefusal),
  cancelAttachmentSelections: from("controlUi").answers<void>(attachmentRefusal),
  chooseProjectDirectory: from("controlUi", anything).answers<{ readonly path: string } | null>({
    answers: null,
  }),

  getWorkbenchCapabilities: from("controlUi").answers<NativeWorkbenchCapabilities>(workbenchRefusal),
  createArtifactPreviewLease: from("controlUi", anything).answers<ArtifactPreviewLeaseResult>(
    workbenchRefusal,
  ),
  renewArtifactPreviewLease: from("controlUi", anything).answers<ArtifactPreviewLeaseResult>(
    workbenchRefusal,
  ),
  revokeArtifactPreviewLease: from("controlUi", anything).answers<ArtifactPreviewLeaseResult>(
    workbenchRefusal,
  ),
  createWorkbenchSurface: from(
    "controlUi",
    unread(parseNativeWorkbenchCreateRequest),
  ).answers<NativeWorkbenchResult>(workbenchRefusal),
  navigateWorkbenchSurface: from(
    "openWorkbench",
    unread(parseNativeWorkbenchNavigationRequest),
  ).answers<NativeWorkbenchResult>(workbenchRefusal),
  respondToWorkbenchPermission: from(
    "openWorkbench",
    unread(parseNativeWorkbenchPermissionResponse),
  ).answers<NativeWorkbenchResult>(workbenchRefusal),
  setWorkbenchSurfaceRect: from(
    "openWorkbench",
    unread(parseNativeWorkbenchSurfaceRectRequest),
  ).answers<NativeWorkbenchResult>(workbenchRefusal),
  activateWorkbenchSurface: from(
    "openWorkbench",
    unread(parseNativeWorkbenchSurfaceId),
  ).answers<NativeWorkbenchResult>(workbenchRefusal),
  destroyWorkbenchSurface: from(
    "openWorkbench",
    unread(parseNativeWorkbenchSurfaceId),
  ).answers<NativeWorkbenchResult>(workbenchRefusal),

  getArtifactAnnotationCapabilities:
    from("controlUi").answers<ArtifactAnnotationCapabilities>(artifactAnnotationRefusal),
  setArtifactAnnotationMode: from(
    "controlUi",
    unread(parseNativeWorkbenchAnnotationModeRequest),
  ).answers<NativeWorkbenchResult>(artifactAnnotationRefusal),
  showArtifactAnnotationOverlay: from(
    "controlUi",
    unread(parseNativeWorkbenchAnnotationOverlayShowRequest),
  ).answers<NativeWorkbenchResult>(artifactAnnotationRefusal),
  closeArtifactAnnotationOverlay: from(
    "controlUi",
    unread(parseNativeWorkbenchAnnotationOverlayCloseRequest),
  ).answers<NativeWorkbenchResult>(artifactAnnotationRefusal),
  updateArtifactAnnotationOverlay: from(
    "controlUi",
    unread(parseNativeWorkbenchAnnotationOverlayUpdateRequest),
  ).answers<NativeWorkbenchResult>(artifactAnnotationRefusal),
  focusWorkbenchAnnotation: from("controlUi", parseAnnotationFocusRequest).answers<{
    /**
     * Only `true` is possible, so this type cannot express a failure. Whatever goes wrong has to
     * reach the page as an error, and the refusal of this row is therefore a `fails` as well.
     */
    readonly ok: true;
    readonly targetRef: string;
  }>({ fails: "Untrusted annotation request." }),

  getWorkbenchBrowserTarget: from("controlUi", parseBrowserTargetRequest).answers<BrowserTargetDescription>(
    browserRefusal,
  ),
  setBrowserAutomationState: from("controlUi", anything).answers<BrowserAutomationAnswer>(browserRefusal),
  captureWorkbenchScreenshot: from("controlUi", parseBrowserTargetRequest).answers<BrowserScreenshotResult>(
    browserRefusal,
  ),

  inspectDesktopCleanup: from("recoveryPage", parseCleanupMode).answers<DesktopCleanupInspection>(
    cleanupRefusal,
  ),
  discardDesktopCleanup: from("recoveryPage", parseCleanupPreviewId).answers<boolean>(cleanupRefusal),
  applyDesktopCleanup: from("recoveryPage", parseCleanupApplyRequest).answers<DesktopCleanupApplyResult>(
    cleanupRefusal,
  ),
  revealDesktopUserData: from("recoveryPage").answers<boolean>(cleanupRefusal),

  migrationBrowseSource: from(
    "recoveryPage",
    parseMigrationBrowseRequest,
  ).answers<DesktopMigrationBrowseResult>({
    answers: { ok: false, error: "Data transfer is available only from the trusted desktop window." },
  }),
  migrationSummary: from("recoveryPage", parseMigrationSummaryRequest).answers<DesktopMigrationSummary>({
    answers: { ok: false, candidate: null, report: null, raw: "Untrusted data transfer request." },
  }),
  migrationRun: from("recoveryPage", parseMigrationRunRequest).answers<DesktopMigrationRunResult>({
    answers: { ok: false, report: null, detail: "Untrusted data transfer request." },
  }),
  migrationTakeLastResult: from("recoveryPage").answers<DesktopMigrationResult | null>({ answers: null }),
  migrationPeekLastResult: from("recoveryPage").answers<DesktopMigrationResult | null>({ answers: null }),
  migrationDismissLastResult: from("recoveryPage").answers<{ readonly ok: boolean }>({
    answers: { ok: false },
  }),

  getRecoveryState: from("mainWindowPage").answers<RecoveryStateSnapshot>(),
  retryProfileConsolidation: from("controlUi").answers<{ readonly ok: boolean; readonly error?: string }>({
    answers: { ok: false, error: "Automatic repair is available only inside Pellowmarsh." },
  }),
  chooseRecoveryWorkspace: from("recoveryPage", parseWorkspaceChoice).answers<RecoveryOperationResponse>(
    recoveryRefusal,
  ),
  recoverProfileTransaction: from("recoveryPage").answers<RecoveryOperationResponse>(recoveryRefusal),
  chooseLegacyAgentDataLocation: from("controlUi", parseWorkspaceChoice).answers<RecoveryOperationResponse>({
    answers: { ok: false, error: "No legacy Agent data location can be selected from this page." },
  }),
  revealRecoveryPath: from("recoveryPage", parseRecoveryPlace).answers<boolean>({ answers: false }),
  copyRecoveryDiagnostics: from("recoveryPage").answers<boolean>({ answers: false }),
  openLatestDownloadPage: from("recoveryPage").answers<boolean>({ answers: false }),

  getBootState: from("mainWindowPage").answers<DesktopBootState>(),
  openKeychainAccess: from("recoveryPage").answers<boolean>({ fails: "Untrusted Keychain access request." }),
  resumeStartup: from("anyPage").answers<BootActionResult>(),
  retryStartup: from("anyPage").answers<BootActionResult>(),
  restartApp: from("mainWindowPage").answers<{ readonly ok: true }>(),
  quitApp: from("anyPage").answers<{ readonly ok: true }>(),

  getOnboardingDefaults: from("anyPage").answers<OnboardingDefaults>(),
  probeOnboarding: from("onboardingPage", parseOnboardingPayload).answers<OnboardingProbeResult>({
    answers: {
      ok: false,
      failureKind: "unavailable",
      message: "No trusted onboarding is in progress.",
      latencyMs: 0,
    },
  }),
  saveOnboarding: from("onboardingPage", parseOnboardingPayload).answers<OnboardingSaveResult>(
    onboardingRefusal,
  ),
  // The argument of these two is the language that the user has chosen on the page.
  completeAccountOnboarding: from("onboardingPage", anything).answers<{ readonly ok: true }>(accountRefusal),
  skipOnboarding: from("onboardingPage", anything).answers<OnboardingSaveResult>(onboardingRefusal),
  cancelOnboarding: from("onboardingPage").answers<OnboardingSaveResult>(onboardingRefusal),
};

/**
 * Keeps the exact type of each row. The three types below look rows up in it, so a change in the
 * table reaches handlers and pages through the type checker.
 */
type Rows = typeof operations;
/**
 * The union of the keys above. Renaming a row makes each typed use of the old name an error.
 */
export type OperationName = keyof Rows;
/**
 * Matches the row and picks out its arguments; `unknown` in the second place lets a row with any
 * answer through. Give it one name at a time: for a union of names the rows are matched together,
 * and the link between a name and its arguments is lost.
 */
export type Arguments<K extends OperationName> = Rows[K] extends Row<infer A, unknown> ? A : never;
/**
 * Reads the type of the property `answer`, which is optional here, so a row need not hold a value
 * under it. For example, Answer<"getOsLocale"> is `string`, and
 * Answer<"getPendingSessionDeepLink"> is `string | null`.
 */
export type Answer<K extends OperationName> = Rows[K] extends { readonly answer?: infer R } ? R : never;

/** The one message without a reply: the answer of the quit dialog. */
export const QUIT_DIALOG_RESPOND = "quitDialogRespond";

/** What a page can subscribe to: whose pages hear it, and what they get. */
export const events = {
  onBootStatus: event<DesktopBootStatus>("mainWindow"),
  onBootError: event<DesktopBootError>("mainWindow"),
  onSystemResume: event<{ readonly source: "desktop-resume" }>("everyWindow"),
  onWindowHidden: event<undefined>("mainWindow"),
  onSessionDeepLink: event<string>("mainWindow"),
  onGatewayConnectionChanged: event<DesktopGatewayConnectionSnapshot>("mainWindow"),
  onAccountState: event<DesktopAccountState>("mainAndOnboardingWindow"),
  onUpdateState: event<DesktopUpdateSnapshot>("everyWindow"),
  onRecoveryState: event<RecoveryStateSnapshot>("mainWindow"),
  onMigrationProgress: event<DesktopMigrationProgress>("everyWindow"),
  onWorkbenchSurfaceEvent: event<NativeWorkbenchSurfaceEvent>("mainWindow"),
};

/** The data of each event. The main process sends an event under the name of its subscription. */
export type BridgeEvents = {
  /**
   * Unwraps the type given to `event`: onSessionDeepLink becomes `string`. An entry that is no
   * event row would become `never`, so no data could be sent for it.
   */
  readonly [E in keyof typeof events]: (typeof events)[E] extends EventRow<infer D> ? D : never;
};

/** An event with its own data, as a sender takes them. */
export type BridgeNews = {
  /**
   * Builds one pair for each event, and the index after the bracket turns the pairs into a union.
   * Name and data thus stay tied: `["onSessionDeepLink", "text"]` fits, but `["onSessionDeepLink",
   * undefined]` does not. A pair of two separate unions would accept both.
   */
  [E in keyof BridgeEvents]: [event: E, data: BridgeEvents[E]];
}[keyof BridgeEvents];
