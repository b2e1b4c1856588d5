import { type WebContents, type WebFrameMain, webContents } from "electron";
import type { Frame } from "../../app/platform/pages.ts";

/** A frame, looked up at each use: the engine replaces its own object when the frame goes to another site. */
export class ElectronFrame implements Frame {
  readonly treeId: number;
  readonly #contents: WebContents;

  constructor(contents: WebContents, treeId: number) {
    this.#contents = contents;
    this.treeId = treeId;
  }

  get url(): string {
    return this.#read((frame) => frame.url, "");
  }

  get parent(): Frame | null {
    const parentId = this.#read((frame) => frame.parent?.frameTreeNodeId ?? null, null);
    return parentId === null ? null : new ElectronFrame(this.#contents, parentId);
  }

  get top(): Frame {
    return this.parent?.top ?? this;
  }

  get isGone(): boolean {
    return this.#read(() => false, true);
  }

  /** The engine's object, as long as there is one. */
  get native(): WebFrameMain | undefined {
    return this.#read<WebFrameMain | undefined>((frame) => frame, undefined);
  }

  /** The engine throws for a frame that has just gone; to the application it then reads as empty. */
  #read<T>(read: (frame: WebFrameMain) => T, empty: T): T {
    if (this.#contents.isDestroyed()) return empty;
    try {
      const frames = this.#contents.mainFrame.framesInSubtree;
      const frame = frames.find((each) => each.frameTreeNodeId === this.treeId);
      return frame ? read(frame) : empty;
    } catch {
      return empty;
    }
  }
}

/** The engine's frame for the application; null when it has gone, or its document is just being replaced. */
export function frameOf(frame: WebFrameMain | null | undefined): ElectronFrame | null {
  try {
    if (!frame || frame.isDestroyed() || frame.detached) return null;
    const contents = webContents.fromFrame(frame);
    return contents ? new ElectronFrame(contents, frame.frameTreeNodeId) : null;
  } catch {
    return null;
  }
}

/** The page's top frame; also that of a page whose renderer is gone, as long as the engine can name it. */
export function topFrameOf(contents: WebContents): ElectronFrame | null {
  try {
    return new ElectronFrame(contents, contents.mainFrame.frameTreeNodeId);
  } catch {
    return null;
  }
}

/** Whether the page's present document has these ids. */
export function isShown(contents: WebContents, processId: number, routingId: number): boolean {
  try {
    const { mainFrame } = contents;
    return mainFrame.processId === processId && mainFrame.routingId === routingId;
  } catch {
    // When the engine can't say it, the page counts as loaded: better too early than never.
    return true;
  }
}
