/** What the agent may ask of a browser tab, as everybody behind the argument contract sees it. */

export type BrowserOperation =
  "list" | "open" | "snapshot" | "act" | "screenshot" | "reload" | "observe" | "batch" | "dialog" | "tab";

/** These leave the page as it is. */
export const BROWSER_READ_OPERATIONS = ["list", "snapshot", "screenshot", "observe"] as const;

export type BrowserMouseButton = "left" | "middle" | "right";
export type BrowserScrollDirection = "up" | "down" | "left" | "right";

/** "dom" takes no image. "hybrid" is the gateway's word and works like "auto". */
export type BrowserObservationMode = "auto" | "dom" | "hybrid";

/** An element that an observation has named. */
interface ElementAim {
  readonly ref: string;
  readonly imageId?: undefined;
}

/** A point in the pixels of a screenshot that the agent has looked at. Only batches aim like this. */
interface BrowserImageAim {
  readonly ref?: undefined;
  readonly observationId: string;
  readonly imageId: string;
  readonly x: number;
  readonly y: number;
}

/** The action is for the page itself, or for what has the focus there. */
interface NoAim {
  readonly ref?: undefined;
  readonly imageId?: undefined;
}

type Aim = ElementAim | BrowserImageAim;
type DragAim =
  | (ElementAim & { readonly endRef: string })
  | (BrowserImageAim & { readonly toX: number; readonly toY: number });

/** An absent button is the left one. */
interface Pressing {
  readonly button?: BrowserMouseButton;
}

/** One step on a page. `imageId` tells the steps that aim at a point of a screenshot. */
export type BrowserAction =
  | (Aim & Pressing & { readonly action: "click" })
  | (ElementAim & { readonly action: "fill"; readonly text: string })
  | ((ElementAim | NoAim) & { readonly action: "press"; readonly key: string })
  | ((Aim | NoAim) & {
      readonly action: "scroll";
      readonly direction: BrowserScrollDirection;
      readonly amount: number;
    })
  | (Aim & { readonly action: "hover" })
  | (ElementAim & { readonly action: "select"; readonly text: string })
  | (Aim & Pressing & { readonly action: "hold"; readonly durationMs: number })
  | (DragAim & Pressing & { readonly action: "drag" })
  | (ElementAim & { readonly action: "download" })
  | ((ElementAim | NoAim) & {
      readonly action: "upload";
      readonly fileId: string;
      /** Exactly one of this and `ref` is there. */
      readonly chooserId?: string;
    })
  | (NoAim & { readonly action: "cancelUpload"; readonly chooserId: string });

export type BrowserActionName = BrowserAction["action"];

interface OnTarget {
  readonly targetRef: string;
}

interface Observing {
  readonly observationMode?: BrowserObservationMode;
}

/** The agent's own arguments. */
export type BrowserArguments =
  | { readonly operation: "list"; readonly targetRef?: undefined }
  | {
      readonly operation: "open";
      /** The page to navigate; absent for a new tab. */
      readonly targetRef?: string;
      readonly url: string;
      /** The page whose storage the new tab shares. */
      readonly contextTargetRef?: string;
    }
  | (OnTarget & {
      readonly operation: "snapshot";
      readonly ref?: string;
      readonly downloadId?: string;
      readonly maxChars?: number;
    })
  | (OnTarget & { readonly operation: "act" } & BrowserAction)
  | (OnTarget & { readonly operation: "screenshot" })
  | (OnTarget & { readonly operation: "reload" })
  | (OnTarget & Observing & { readonly operation: "observe" })
  | (OnTarget & Observing & { readonly operation: "batch"; readonly actions: readonly BrowserAction[] })
  | (OnTarget &
      Observing & {
        readonly operation: "dialog";
        readonly dialogId: string;
        readonly accept: boolean;
        readonly promptText?: string;
      })
  | (OnTarget & Observing & { readonly operation: "tab"; readonly tabAction: "switch" | "close" });

/** A file of the user that the gateway hands over for an upload. Its bytes have been checked. */
export interface BrowserUploadFile {
  readonly fileId: string;
  /** Without any folder. */
  readonly name: string;
  readonly mimeType: string;
  readonly dataBase64: string;
}

/** The agent's arguments with what the gateway vouches for. */
export type DesktopBrowserRequest = BrowserArguments & {
  /** The conversation whose pages the request may touch. */
  readonly sessionKey: string;
  /** Asks for an observation after the operation, whatever that is. */
  readonly observationMode?: BrowserObservationMode;
  readonly exportPdf?: true;
  readonly uploadFile?: BrowserUploadFile;
};

/** The request of one operation. */
export type BrowserRequestOf<K extends BrowserOperation> = Extract<
  DesktopBrowserRequest,
  { readonly operation: K }
>;
