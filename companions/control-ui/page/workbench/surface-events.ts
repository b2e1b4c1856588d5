/** What the desktop tells of a surface, as far as this page needs it. */

export interface NavigationError {
  readonly url: string;
  readonly code: string;
}

export interface PageState {
  readonly url: string;
  readonly title: string;
  readonly loading: boolean;
  readonly navigationError: NavigationError | null;
  readonly pageState: "unresponsive" | "navigation_failed" | "ready" | "download" | "loading";
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  /** The page's name, under which another tab may share its storage. */
  readonly targetRef: string;
}

export interface Question {
  readonly requestId: string;
  readonly permission: string;
  readonly requestingOrigin: string;
}

export interface Download {
  readonly downloadId: string;
  readonly downloadName: string;
  readonly downloadState: "progressing" | "interrupted" | "completed" | "cancelled";
  readonly receivedBytes: number;
  /** 0 when the server doesn't say. */
  readonly totalBytes: number;
}

export interface BlockedAction {
  readonly action: string;
  readonly reason: string;
  readonly targetUrl?: string;
  readonly code?: string;
}

/** Something on a page that the user has pointed at. */
export interface Selection {
  readonly selectionId: string;
  readonly tagName: string;
  readonly selectionText: string;
  /** With these two, the desktop finds it again. */
  readonly targetRef: string;
  readonly locatorHint: string;
}

interface Writing {
  readonly annotationId: string;
  readonly body: string;
}

export interface OpenedPage extends Pick<PageState, "targetRef" | "title" | "url"> {
  readonly sessionKey: string;
}

interface Details {
  readonly loading: undefined;
  readonly ready: undefined;
  readonly "navigation-state": PageState;
  readonly "browser-opened": OpenedPage;
  readonly "browser-closed": unknown;
  readonly "find-state": {
    readonly findQuery: string;
    readonly findMatches?: number;
    readonly findActiveMatch?: number;
    readonly zoomFactor: number;
  };
  readonly "find-requested": undefined;
  readonly escape: undefined;
  readonly "permission-request": Question;
  readonly "download-state": Download;
  readonly "missing-resource": unknown;
  readonly "capability-expired": undefined;
  readonly "blocked-action": BlockedAction;
  readonly "annotation-picker-state": { readonly enabled: boolean };
  readonly "annotation-selected": { readonly selection: Selection };
  readonly "annotation-draft-change": Writing;
  readonly "annotation-record-current": Writing;
  readonly "annotation-cancel": { readonly annotationId: string; readonly reason: string };
  readonly "annotation-overlay-fallback": { readonly annotationId: string };
  readonly error: { readonly message: string };
  readonly crashed: { readonly reason: string };
  readonly unresponsive: unknown;
}

export type SurfaceEvent = {
  [Type in keyof Details]: {
    readonly surfaceId: string;
    readonly type: Type;
    readonly detail: Details[Type];
  };
}[keyof Details];
