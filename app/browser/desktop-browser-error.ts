import type { BrowserArgumentIssue } from "./browser-action-contract.ts";
import type { BrowserOperation } from "./browser-request.ts";

/** What tells the agent how far an operation came and what to do next. */
export interface DesktopBrowserErrorDetails {
  /** Only for arguments that break the contract. */
  readonly phase?: "argument_validation";
  readonly contractVersion?: number;
  readonly issues?: readonly BrowserArgumentIssue[];
  readonly targetRef?: string;
  readonly operation?: BrowserOperation;
  readonly pageState?: "loading" | "initializing" | "download" | "navigation_failed" | "unresponsive";
  readonly navigation?: { readonly url: string; readonly code: string; readonly errorCode?: number };
  /** How far input went: "unknown" when it may have reached the page. Without it a failed action counts as "unknown". */
  readonly outcome?: "not_started" | "unknown" | "completed";
  /** The same request may be sent again as it is. */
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
  /** What made an observation stale. */
  readonly observationReason?: string;
  readonly diagnostic?: "element_obscured" | "element_detached";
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

/** The same failure, for a caller who knows that nothing had begun. Any other error stays as it is. */
export function notStarted(
  error: unknown,
  recovery: DesktopBrowserErrorDetails["recovery"] = "stop",
): unknown {
  if (!(error instanceof DesktopBrowserError)) return error;
  const { code, details, message, status } = error;
  const known = { recovery, ...details, outcome: "not_started", retryable: false } as const;
  return new DesktopBrowserError(code, message, status, known);
}
