import type { Frame } from "../../app/platform/pages.ts";

export class MemoryFrame implements Frame {
  readonly treeId: number;
  readonly parent: MemoryFrame | null;
  isGone = false;
  #url: string;

  constructor(treeId: number, url: string, parent: MemoryFrame | null) {
    this.treeId = treeId;
    this.#url = url;
    this.parent = parent;
  }

  get url(): string {
    return this.isGone ? "" : this.#url;
  }

  /** The frame is somewhere else now, without any event. */
  set url(url: string) {
    this.#url = url;
  }

  get top(): MemoryFrame {
    return this.parent?.top ?? this;
  }
}
