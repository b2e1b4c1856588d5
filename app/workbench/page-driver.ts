/** What the workbench needs of the agent's companions of a browser tab. No tab has them yet. */

export interface BrowserPageDriver {
  readonly pendingDialog: { readonly type: "alert" | "confirm" | "prompt" | "beforeunload" } | null;
  readonly pendingFileChooser: {
    readonly chooserId: string;
    readonly multiple: boolean;
    readonly documentEpoch: number;
  } | null;
  /** Completes when a page dialog is open; fails when the signal aborts. */
  waitForPendingDialog(signal: AbortSignal): Promise<{ readonly type: string }>;
  /** The question whether to leave the page has been answered in the host's own window. */
  finishNativeBeforeUnload(): void;
  /** The agent's references into the document are no longer good. */
  invalidate(): void;
  dispose(): Promise<void>;
}

/** The agent's cursor. None of its methods fails. */
export interface BrowserPointer {
  navigationStarted(): void;
  documentReady(): void;
  /** The tab was shown or hidden. */
  sync(): Promise<void>;
  dispose(): void;
}
