/** Something that happens. Listeners run in the order in which they were added; the answer removes exactly this one. */
export interface Happening<T> {
  listen(listener: (event: T) => void): () => void;
}

/** An event that any listener may stop, before it returns. The others still hear of it. */
export interface Refusable {
  refuse(): void;
}

/** Plain data: what may cross between the main process and a page. It is copied, never shared. */
export type Plain =
  | string
  | number
  | boolean
  | null
  | undefined
  | ArrayBuffer
  | ArrayBufferView
  | readonly Plain[]
  | { readonly [name: string]: Plain };

/** Whole, device-independent pixels. */
export interface Bounds {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

/** What a promise of a window, page or view rejects with after that thing has gone. */
export interface GoneError extends Error {
  readonly code: "gone";
}
