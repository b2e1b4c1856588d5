/** What tells the agent how far an operation came and what to do next. */
export interface DesktopBrowserErrorDetails {
  readonly targetRef?: string;
  readonly operation?: string;
  readonly pageState?: "loading" | "initializing" | "download" | "navigation_failed" | "unresponsive";
  readonly navigation?: { readonly url: string; readonly code: string; readonly errorCode?: number };
  /** How far input went: "unknown" when it may have reached the page. */
  readonly outcome?: "not_started" | "unknown" | "completed";
  readonly retryable?: boolean;
  readonly recovery?:
    | "inspect"
    | "observe"
    | "list_tabs"
    | "retry_once"
    | "stop"
    | "change_url"
    | "change_url_or_network"
    | "manual_dialog_response"
    | "resolve_file_chooser";
}

/** The failure of a browser, surface or annotation operation. The message may be shown; the code may be compared. */
export class DesktopBrowserError extends Error {
  override readonly name = "DesktopBrowserError";
  /** In upper snake case. */
  readonly code: string;
  /** What the browser endpoint answers with. */
  readonly status: number;
  readonly details: DesktopBrowserErrorDetails;

  constructor(code: string, message: string, status = 409, details: DesktopBrowserErrorDetails = {}) {
    super(message);
    this.code = code;
    this.status = status;
    this.details = details;
  }
}
