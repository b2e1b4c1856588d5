import type { DesktopBrowserRequest } from "../browser/browser-request.ts";
import type { BrowserCompanions } from "../browser/driver/page-driver.ts";
import type { Clock } from "../core/clock.ts";
import type { Platform } from "../platform/platform.ts";
import type { Storage } from "../platform/storage.ts";
import type { AppWindow } from "../platform/windows.ts";
import * as plain from "./agent/plain-execution.ts";
import * as tools from "./agent/tool-execution.ts";
import type { NativeWorkbenchAnnotationAuditEntry } from "./annotation/annotation-audit.ts";
import * as editor from "./annotation/annotation-editor.ts";
import type { NativeWorkbenchAnnotationOverlay } from "./annotation/annotation-editor-view.ts";
import * as annotationFocus from "./annotation/annotation-focus.ts";
import * as annotationMode from "./annotation/annotation-mode.ts";
import type {
  AnnotationFocusRequest,
  NativeWorkbenchAnnotationModeRequest,
  NativeWorkbenchAnnotationOverlayCloseRequest,
  NativeWorkbenchAnnotationOverlayShowRequest,
  NativeWorkbenchAnnotationOverlayUpdateRequest,
} from "./annotation/native-workbench-annotation-contract.ts";
import type {
  NativeWorkbenchCreateRequest,
  NativeWorkbenchNavigationRequest,
  NativeWorkbenchPermissionResponse,
  NativeWorkbenchSurfaceRectRequest,
} from "./native-workbench-surface-contract.ts";
import * as gateway from "./rules/gateway-isolation.ts";
import type { NativeWorkbenchPdfResourcePolicy } from "./rules/native-workbench-pdf-policy.ts";
import * as questions from "./rules/navigation-questions.ts";
import * as navigationRules from "./rules/navigation-rules.ts";
import * as permissions from "./rules/permission-rules.ts";
import type * as downloads from "./rules/user-downloads.ts";
import * as automation from "./surface/browser-automation.ts";
import * as targets from "./surface/browser-targets.ts";
import type {
  ArtifactAnnotationCapabilities,
  BrowserAutomationAnswer,
  BrowserScreenshotResult,
  BrowserTargetDescription,
  DetailOf,
  NativeWorkbenchResult,
  NativeWorkbenchSurfaceEvent,
  SurfaceEventType,
} from "./surface/surface-events.ts";
import * as placement from "./surface/surface-placement.ts";
import { WorkbenchResourceBudget } from "./surface/workbench-resource-budget.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";
import * as ownerWindow from "./tabs/owner-window.ts";
import * as pageRules from "./tabs/page-rules.ts";
import * as creation from "./tabs/surface-creation.ts";
import * as navigation from "./tabs/surface-navigation.ts";
import * as teardown from "./tabs/surface-teardown.ts";
import * as close from "./tabs/tab-close.ts";

export interface NativeWorkbenchSurfaceManagerOptions {
  readonly clock: Clock;
  readonly platform: Pick<
    Platform,
    | "application"
    | "clipboard"
    | "dialogs"
    | "fileManager"
    | "menus"
    | "ports"
    | "storages"
    | "theme"
    | "views"
    | "windows"
  >;
  /** Every artifact preview is offline, whatever was asked for. */
  readonly forceArtifactPreviewsOffline: boolean;
  /** The address that no surface may show or call; null when there is no gateway. Read anew at each test. */
  getPrivilegedGatewayUrl(): string | null;
  /** What accompanies the agent's work in the browser tabs. */
  readonly browser: BrowserCompanions;
  /** The application is about to go, and nothing new may begin. */
  isLeaving(): boolean;
  /** The main window, which owns every new surface. */
  getWindow(): AppWindow | null;
  /** Hears every event at once, in the middle of the manager's work. */
  emit(event: NativeWorkbenchSurfaceEvent): void;
  /** Writes down what happens to the element picker. */
  annotationAudit?(entry: NativeWorkbenchAnnotationAuditEntry): void;
  readonly permissionTimeoutMs?: number;
  readonly authenticationTimeoutMs?: number;
}

/**
 * Owns every page that is embedded in the main window: HTML artifacts, artifact previews and browser tabs.
 *
 * The class holds what concerns all surfaces, `surface-record.ts` lists what is known of one. What happens to them is written
 * down by topic, one file each. A topic whose state several others would write is a class that owns it, made by the record
 * (`record.logins`); the others are functions that take the record, or the manager where it is about more than one
 * surface. Topics call each other directly. The methods here are for the bridge and other rooms, and for the few calls that would
 * otherwise make files import each other in a circle. `surface-events.ts` lists what the Control UI hears.
 */
export class NativeWorkbenchSurfaceManager {
  readonly options: NativeWorkbenchSurfaceManagerOptions;
  readonly resourceBudget = new WorkbenchResourceBudget();
  /** The current record of each surface id. */
  readonly surfaces = new Map<string, NativeWorkbenchSurfaceRecord>();
  readonly surfaceQueues = new Map<string, teardown.SurfaceQueue>();
  readonly recordCleanups = new Set<Promise<void>>();
  /** The surface that is shown, or would be if its window could show it. */
  activeSurfaceId: string | null = null;
  /** The tab whose page has the whole screen. */
  htmlFullscreen: {
    readonly record: NativeWorkbenchSurfaceRecord;
    readonly ownerWasFullscreen: boolean;
  } | null = null;
  readonly hookedWindows = new WeakSet<AppWindow>();
  /** Their own page hangs or is gone. */
  readonly unresponsiveWindows = new WeakSet<AppWindow>();
  /** Their own page has the whole screen. */
  readonly ownerHtmlFullscreenWindows = new WeakSet<AppWindow>();
  browserTabsClosePromise: Promise<boolean> | null = null;
  tabsFarewell: close.TabsFarewell | null = null;
  /** In which the user writes notes, one for each window. */
  readonly annotationOverlays = new Map<AppWindow, NativeWorkbenchAnnotationOverlay>();
  /** The agent's present task of each conversation. */
  readonly browserAutomationStates = new Map<string, string>();
  readonly pdfPolicies = new WeakMap<Storage, NativeWorkbenchPdfResourcePolicy>();
  /** In the order in which they began. */
  readonly userDownloads = new Map<string, downloads.NativeWorkbenchUserDownload>();

  constructor(options: NativeWorkbenchSurfaceManagerOptions) {
    this.options = options;
  }

  // Events and small questions

  /** Tells the Control UI, unless the surface is gone; of one that has failed it only hears how it ended. */
  emit<T extends SurfaceEventType>(
    record: NativeWorkbenchSurfaceRecord,
    type: T,
    ...detail: DetailOf<T>
  ): void {
    if (record.disposed || (record.crashed && type !== "error" && type !== "crashed")) return;
    const tell = () => this.dispatchEvent(record, type, ...detail);
    if (!record.announcement.holdsBack({ type, tell })) tell();
  }

  dispatchEvent<T extends SurfaceEventType>(
    record: NativeWorkbenchSurfaceRecord,
    type: T,
    ...[detail]: DetailOf<T>
  ): void {
    const event = { version: record.version, surfaceId: record.id, type, ...(detail && { detail }) };
    this.options.emit(event as NativeWorkbenchSurfaceEvent);
  }

  get activeSurface(): NativeWorkbenchSurfaceRecord | undefined {
    return this.surfaces.get(this.activeSurfaceId ?? "");
  }

  get hasBrowserTabs(): boolean {
    return close.liveBrowserTabs(this).length > 0;
  }

  isCurrent(record: NativeWorkbenchSurfaceRecord): boolean {
    return this.surfaces.get(record.id) === record && !record.disposed && !record.crashed;
  }

  // Life of a surface: surface-creation.ts, surface-teardown.ts, tab-close.ts

  createSurface(request: NativeWorkbenchCreateRequest, options?: creation.CreateOptions) {
    return creation.createSurface(this, request, options);
  }
  /** What the user opens there may turn out to be a file to save. */
  createSurfaceFromControlUi(request: NativeWorkbenchCreateRequest): Promise<NativeWorkbenchResult> {
    return this.createSurface(request, { manualDownload: true });
  }
  queueSurfaceOperation<T>(
    key: string,
    operation: (othersWait: Promise<void>) => Promise<T> | T,
  ): Promise<T> {
    return teardown.queueSurfaceOperation(this, key, operation);
  }
  destroySurface(surfaceId: string, force = false): Promise<NativeWorkbenchResult> {
    return teardown.destroySurface(this, surfaceId, force);
  }
  destroyRecord(record: NativeWorkbenchSurfaceRecord): Promise<void> {
    return teardown.destroyRecord(record);
  }
  destroyAll(): Promise<void> {
    return teardown.destroyAll(this);
  }
  closeBrowserTabs(options?: close.BrowserTabsCloseOptions): Promise<boolean> {
    return close.closeBrowserTabs(this, options);
  }

  // Place and visibility: surface-placement.ts, owner-window.ts

  setSurfaceRect(request: NativeWorkbenchSurfaceRectRequest): NativeWorkbenchResult {
    return placement.setSurfaceRect(this, request);
  }
  activateSurface(surfaceId: string): NativeWorkbenchResult {
    return placement.activateSurface(this, surfaceId);
  }
  reapplyActiveBounds(owner: AppWindow): void {
    placement.reapplyActiveBounds(this, owner);
  }
  /** The Control UI's zoom has changed. */
  refreshBounds(owner: AppWindow): void {
    this.reapplyActiveBounds(owner);
  }
  observeWindow(owner: AppWindow): void {
    ownerWindow.observeWindow(this, owner);
  }

  // Documents: surface-navigation.ts, page-rules.ts, navigation-rules.ts, gateway-isolation.ts

  navigateSurface(request: NativeWorkbenchNavigationRequest, options?: navigation.NavigateOptions) {
    return navigation.navigateSurface(this, request, options);
  }
  navigateSurfaceFromControlUi(request: NativeWorkbenchNavigationRequest): Promise<NativeWorkbenchResult> {
    return this.navigateSurface(request, { manualDownload: request.action === "navigate" });
  }
  /** Answers whether a browser tab has the keyboard; that one then reloads instead of the window. */
  reloadFocusedBrowser(owner: AppWindow, ignoreCache = false): boolean {
    return navigation.reloadFocusedBrowser(this, owner, ignoreCache);
  }
  emitBrowserFindState(record: NativeWorkbenchSurfaceRecord): void {
    navigation.emitBrowserFindState(record);
  }
  /** Binds the rules of this room to the events of the surface's page. */
  configurePageContents(record: NativeWorkbenchSurfaceRecord): void {
    pageRules.configurePageContents(record);
  }
  isPrivilegedGatewayTarget(url: string): boolean {
    return gateway.isPrivilegedGatewayTarget(url, this.options.getPrivilegedGatewayUrl());
  }
  emitNavigationState(record: NativeWorkbenchSurfaceRecord): void {
    navigationRules.emitNavigationState(record);
  }

  // What pages ask of the user: permission-rules.ts, navigation-questions.ts

  respondToPermission(response: NativeWorkbenchPermissionResponse): NativeWorkbenchResult {
    return permissions.respondToPermission(this, response);
  }
  confirmExternalProtocol(record: NativeWorkbenchSurfaceRecord, url: string): Promise<void> {
    return questions.confirmExternalProtocol(record, url);
  }

  // Notes about what is on a page: the files in annotation/

  getArtifactAnnotationCapabilities(): Promise<ArtifactAnnotationCapabilities> {
    return annotationMode.getArtifactAnnotationCapabilities(this);
  }
  setArtifactAnnotationMode(request: NativeWorkbenchAnnotationModeRequest): Promise<NativeWorkbenchResult> {
    return annotationMode.setArtifactAnnotationMode(this, request);
  }
  showArtifactAnnotationOverlay(
    request: NativeWorkbenchAnnotationOverlayShowRequest,
  ): Promise<NativeWorkbenchResult> {
    return editor.showArtifactAnnotationOverlay(this, request);
  }
  updateArtifactAnnotationOverlay(
    request: NativeWorkbenchAnnotationOverlayUpdateRequest,
  ): NativeWorkbenchResult {
    return editor.updateArtifactAnnotationOverlay(this, request);
  }
  closeArtifactAnnotationOverlay(
    request: NativeWorkbenchAnnotationOverlayCloseRequest,
  ): Promise<NativeWorkbenchResult> {
    return editor.closeArtifactAnnotationOverlay(this, request);
  }
  focusAnnotation(request: AnnotationFocusRequest) {
    return annotationFocus.focusAnnotation(this, request);
  }

  // The agent: plain-execution.ts, tool-execution.ts, browser-automation.ts, browser-targets.ts

  executeBrowser(request: DesktopBrowserRequest, signal: AbortSignal): Promise<object> {
    return plain.executeBrowser(this, request, signal);
  }
  executeBrowserMcp(request: DesktopBrowserRequest, signal: AbortSignal): Promise<object> {
    return tools.executeBrowserMcp(this, request, signal);
  }
  getBrowserTarget(surfaceId: string): BrowserTargetDescription {
    return targets.getBrowserTarget(this, surfaceId);
  }
  /** Only while the surface still holds the page that the caller has in mind. */
  captureScreenshot(surfaceId: string, targetRef: unknown): Promise<BrowserScreenshotResult> {
    return plain.captureScreenshot(this, surfaceId, targetRef);
  }
  setBrowserAutomationState(state: unknown): Promise<BrowserAutomationAnswer> {
    return automation.setBrowserAutomationState(this, state);
  }
}
