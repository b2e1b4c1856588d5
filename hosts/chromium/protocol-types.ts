/** The part of the browser's DevTools protocol that this host uses, written down by what it reads of each message. */

export interface TargetInfo {
  readonly targetId: string;
  readonly type: string;
  readonly title: string;
  readonly url: string;
  /**
   * Names the target whose page opened this one, as `window.open` does. It is missing where no
   * page did.
   */
  readonly openerId?: string;
  readonly browserContextId?: string;
}

/**
 * All fields are optional because a change may name just some of them. The browser refuses
 * "minimized", "maximized" or "fullscreen" together with a position or size, so a window has to
 * become "normal" before it can be moved.
 */
export interface WindowBounds {
  readonly left?: number;
  readonly top?: number;
  readonly width?: number;
  readonly height?: number;
  readonly windowState?: "normal" | "minimized" | "maximized" | "fullscreen";
}

/**
 * A script that throws does not make its command fail: the promise still resolves, with
 * `exceptionDetails` set. Look there before trusting `result`.
 */
interface EvaluationResult {
  /**
   * `value` is there for what can travel as JSON, `objectId` for an object that stays in the page.
   * A script that answers `undefined` has neither.
   */
  readonly result: { readonly value?: unknown; readonly objectId?: string; readonly description?: string };
  readonly exceptionDetails?: {
    readonly text: string;
    /**
     * An `Error` is told by its `description`, while `throw "no"` arrives with the `value` "no".
     * So a readable message may have to come from either, or from `text`.
     */
    readonly exception?: { readonly description?: string; readonly value?: unknown };
  };
}

/**
 * The `id` is not a position. `currentIndex` counts within `entries`, so a step back from index 2
 * goes to the `id` of `entries[1]`, and at index 0 there is nothing to go back to.
 */
interface HistoryEntry {
  readonly id: number;
  readonly url: string;
}

/** What each command answers. Parameters are checked by the browser, which names a wrong one. */
export interface Answers {
  "Browser.getVersion": { readonly product: string; readonly userAgent: string };
  "Browser.getWindowForTarget": { readonly windowId: number; readonly bounds: WindowBounds };
  "Browser.getWindowBounds": { readonly bounds: WindowBounds };
  "DOM.getFileInfo": { readonly path: string };
  "Extensions.loadUnpacked": { readonly id: string };
  "Page.captureScreenshot": { readonly data: string };
  "Page.createIsolatedWorld": { readonly executionContextId: number };
  "Page.getNavigationHistory": { readonly currentIndex: number; readonly entries: readonly HistoryEntry[] };
  "Page.navigate": { readonly loaderId?: string; readonly errorText?: string };
  "Runtime.callFunctionOn": EvaluationResult;
  "Runtime.evaluate": EvaluationResult;
  "Storage.getCookies": { readonly cookies: readonly Cookie[] };
  "Target.attachToTarget": { readonly sessionId: string };
  "Target.createBrowserContext": { readonly browserContextId: string };
  "Target.createTarget": { readonly targetId: string };
  "Target.getTargets": { readonly targetInfos: readonly TargetInfo[] };
}

export interface Cookie {
  readonly name: string;
  readonly value: string;
  readonly domain: string;
  readonly path: string;
  readonly secure: boolean;
  /**
   * Seconds since 1970, not milliseconds as in `Date`, and -1 for a cookie that ends with the
   * browser's session.
   */
  readonly expires: number;
}

/**
 * Ties an event's name to its parameters for the type checker alone. Messages come out of
 * `JSON.parse` unchecked, so a field that is wrong here reads as `undefined` at run time.
 */
export interface Events {
  "Fetch.authRequired": {
    readonly requestId: string;
    readonly authChallenge: { readonly source?: "Server" | "Proxy" };
  };
  "Fetch.requestPaused": {
    /**
     * The browser holds the request until a command answers it under this id, which belongs to the
     * Fetch domain and is not the `requestId` of the Network events.
     */
    readonly requestId: string;
    readonly request: { readonly url: string; readonly method: string };
    readonly frameId: string;
    /**
     * Links the hops of a redirect. When request "2" names "1" here, `RequestRules.mayGo` drops
     * "1" and carries its chain on, so that [a] becomes [a, b] under the same storage id.
     */
    readonly redirectedRequestId?: string;
  };
  "Log.entryAdded": {
    readonly entry: {
      readonly level: "verbose" | "info" | "warning" | "error";
      readonly text: string;
      readonly url?: string;
      readonly lineNumber?: number;
    };
  };
  "Network.loadingFailed": { readonly requestId: string; readonly errorText: string };
  "Network.requestWillBeSent": {
    /**
     * Stays the same through redirects, so this event can come several times with one id.
     */
    readonly requestId: string;
    readonly request: { readonly url: string; readonly method: string };
  };
  "Network.responseReceived": {
    readonly requestId: string;
    readonly type: string;
    /**
     * A 404 arrives here too: `Network.loadingFailed` is for requests that broke off, not for
     * answers with an error status.
     */
    readonly response: { readonly status: number };
  };
  "Page.domContentEventFired": object;
  "Page.frameAttached": { readonly frameId: string; readonly parentFrameId: string };
  "Page.frameDetached": { readonly frameId: string; readonly reason: "remove" | "swap" };
  "Page.frameNavigated": {
    readonly frame: {
      readonly id: string;
      /**
       * Missing for the top frame, which is how it is told from the frames inside it.
       */
      readonly parentId?: string;
      readonly loaderId: string;
      readonly url: string;
      /**
       * `url` comes without its fragment, so the full address is both joined together.
       */
      readonly urlFragment?: string;
      /**
       * Set when the browser shows its own error page: this is then the address that could not be
       * loaded, and `url` is not.
       */
      readonly unreachableUrl?: string;
    };
  };
  "Page.frameRequestedNavigation": {
    readonly frameId: string;
    readonly url: string;
    readonly disposition: string;
  };
  "Page.frameStartedLoading": { readonly frameId: string };
  "Page.frameStartedNavigating": {
    readonly frameId: string;
    readonly url: string;
    readonly loaderId: string;
    /**
     * `SentForms` judges such words by how they begin: "historyDifferentDocument" is a step,
     * "reloadBypassingCache" a reload.
     */
    readonly navigationType: string;
  };
  "Page.frameStoppedLoading": { readonly frameId: string };
  "Page.javascriptDialogClosed": object;
  "Page.javascriptDialogOpening": {
    readonly frameId?: string;
    readonly message: string;
    /**
     * The page's scripts stand still until the dialog is answered.
     */
    readonly type: "alert" | "confirm" | "prompt" | "beforeunload";
    readonly defaultPrompt?: string;
  };
  "Page.loadEventFired": object;
  "Page.navigatedWithinDocument": { readonly frameId: string; readonly url: string };
  "Page.screencastFrame": { readonly data: string; readonly sessionId: number };
  "Page.windowOpen": { readonly url: string };
  "Runtime.bindingCalled": { readonly payload: string; readonly executionContextId: number };
  "Runtime.consoleAPICalled": {
    readonly type: string;
    readonly args: readonly { readonly value?: unknown; readonly description?: string }[];
    readonly executionContextId: number;
    readonly stackTrace?: {
      readonly callFrames: readonly { readonly url: string; readonly lineNumber: number }[];
    };
  };
  "Runtime.exceptionThrown": {
    readonly exceptionDetails: {
      readonly text: string;
      readonly url?: string;
      readonly lineNumber: number;
      readonly executionContextId?: number;
      readonly exception?: { readonly description?: string };
    };
  };
  "Runtime.executionContextCreated": {
    readonly context: {
      readonly id: number;
      readonly name: string;
      /**
       * `isDefault` tells the page's own world from an isolated one in the same frame, so
       * `frameId` alone does not identify a context.
       */
      readonly auxData?: { readonly frameId?: string; readonly isDefault?: boolean };
    };
  };
  "Runtime.executionContextDestroyed": { readonly executionContextId: number };
  "Runtime.executionContextsCleared": object;
  "Target.attachedToTarget": {
    /**
     * Commands for the new target have to carry this id. `Session.other` turns it into the session
     * that does so.
     */
    readonly sessionId: string;
    readonly targetInfo: TargetInfo;
    /**
     * When true, the target runs nothing until it is told to go on, which leaves time to set it up
     * first.
     */
    readonly waitingForDebugger: boolean;
  };
  "Target.detachedFromTarget": { readonly sessionId: string };
  "Target.targetCrashed": { readonly targetId: string; readonly status: string; readonly errorCode: number };
  "Target.targetDestroyed": { readonly targetId: string };
  "Target.targetInfoChanged": { readonly targetInfo: TargetInfo };
}
