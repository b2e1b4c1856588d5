import type { KeyPress, MenuRequest, PageScript } from "../../app/platform/pages.ts";

/** What the host's script in a page and the main process say to each other, and how it travels as text. */

/** What the host puts in front of the bundled page script. */
export interface PageSetup {
  /** The isolated world of a page, or the page's own. */
  readonly world: "host" | "page";
  /** A random name that only the two worlds of one page know. */
  readonly secret: string;
  readonly script: PageScript | null;
  readonly place: "window" | "view";
  /** Another random name, for what a stranger's scripts ask of the user; null where there are none. */
  readonly permissionLine: string | null;
}

/** What a page wants of the user, or of the computer. */
export type PermissionCall =
  | { readonly for: "permission"; readonly name: string; readonly mediaTypes: readonly string[] }
  | { readonly for: "device"; readonly device: "hid" | "usb" | "serial" | "bluetooth" }
  | { readonly for: "capture"; readonly video: boolean; readonly audio: boolean }
  | { readonly for: "captureEnd" };

/** How far back, in milliseconds, the host dates a key that it sends on. */
export const RESENT_KEY_AGE = 10_000;

export interface WireKey extends Omit<KeyPress, "refuse"> {
  readonly keyCode: number;
  readonly location: number;
  readonly repeat: boolean;
}

export type WireMenu = Omit<MenuRequest, "frame">;

export interface WirePointer {
  readonly type: "mousePressed" | "mouseReleased" | "mouseMoved" | "mouseWheel";
  readonly x: number;
  readonly y: number;
  readonly button: "none" | "left" | "middle" | "right" | "back" | "forward";
  readonly buttons: number;
  readonly clickCount: number;
  readonly modifiers: number;
  readonly deltaX: number;
  readonly deltaY: number;
}

export interface WirePlace {
  readonly view: number;
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
  readonly order: number;
  readonly radius: number;
}

/** A form that a page is about to post. */
export interface SentForm {
  readonly url: string;
  readonly contentType: string;
}

/** Where on the screen a menu was asked for. */
export interface MenuPlace {
  readonly x: number;
  readonly y: number;
  /** With the keyboard, not the mouse. */
  readonly isByKey: boolean;
}

export interface PopUpItem {
  readonly label: string;
  readonly isEnabled: boolean;
  /** Set for the name of a group, and for the items below it. */
  readonly rank?: "heading" | "below";
}

/**
 * This key closes the list that the browser of the views has opened unseen. No keyboard sends it in this form, so the host can
 * recognise it and keep it from the page.
 */
export const LIST_CLOSER = { key: "Escape", code: "", windowsVirtualKeyCode: 27 };
export const isListCloser = ({ key, code }: { readonly key: string; readonly code: string }) =>
  key === LIST_CLOSER.key && code === LIST_CLOSER.code;

/** The field that a list of options belongs to, in the measure of the screen. */
export interface ListPlace {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
  /** The item that stands in the field. */
  readonly current: number | null;
}

/** A menu at the pointer, or a list at its field. */
export interface PopUp {
  readonly menu: number;
  /** A separator is null. */
  readonly items: readonly (PopUpItem | null)[];
  /** Null for where the user last pressed the mouse. */
  readonly at: MenuPlace | null;
  readonly list?: ListPlace;
  readonly zoom: number;
}

export interface PopUpChoice {
  readonly menu: number;
  /** Null when the menu was closed without one. */
  readonly item: number | null;
}

/** A picture in a page: its address when it has one, and its place in the document. */
export interface FoundImage {
  readonly url: string;
  readonly clip: { readonly x: number; readonly y: number; readonly width: number; readonly height: number };
}

/** From a page to the main process. */
export type FromPage =
  | { readonly kind: "started" }
  | { readonly kind: "painted" }
  | { readonly kind: "title"; readonly title: string }
  | {
      readonly kind: "request";
      readonly id: number;
      readonly operation: string;
      readonly arguments: unknown[];
    }
  | { readonly kind: "tell"; readonly channel: string; readonly value: unknown }
  | { readonly kind: "path"; readonly id: number }
  | { readonly kind: "focus"; readonly hasFocus: boolean }
  | {
      readonly kind: "shape";
      readonly width: number;
      readonly height: number;
      readonly x: number;
      readonly y: number;
    }
  | { readonly kind: "density"; readonly density: number }
  | { readonly kind: "visibility"; readonly isVisible: boolean }
  | { readonly kind: "key"; readonly press: WireKey }
  | { readonly kind: "mouse"; readonly does: "press" | "drag" | "release" }
  | { readonly kind: "press" }
  | { readonly kind: "menu"; readonly menu: WireMenu; readonly place: MenuPlace }
  | ({ readonly kind: "popUpChoice" } & PopUpChoice)
  | {
      readonly kind: "openList";
      readonly items: readonly (PopUpItem | null)[];
      readonly current: number | null;
    }
  | { readonly kind: "darkness"; readonly isDark: boolean }
  | { readonly kind: "form"; readonly form: SentForm }
  | { readonly kind: "document"; readonly url: string }
  | { readonly kind: "portMessage"; readonly port: number; readonly data: unknown }
  | { readonly kind: "portClosed"; readonly port: number }
  | { readonly kind: "fullScreen"; readonly entered: boolean }
  | { readonly kind: "wheelZoom"; readonly direction: "in" | "out" }
  | {
      readonly kind: "permission";
      readonly id: number;
      readonly call: PermissionCall;
      readonly hasGesture: boolean;
    }
  | { readonly kind: "captureDrawn"; readonly capture: number }
  | { readonly kind: "cursor"; readonly cursor: string }
  | { readonly kind: "viewPointer"; readonly view: number; readonly pointer: WirePointer }
  | { readonly kind: "viewKey"; readonly view: number; readonly type: "down" | "up"; readonly press: WireKey }
  /** `picture` is set only when there is no text. */
  | { readonly kind: "copied"; readonly text: string; readonly picture?: string }
  | {
      readonly kind: "viewPaste";
      readonly view: number;
      readonly text: string;
      readonly press: WireKey | null;
    }
  | { readonly kind: "viewText"; readonly view: number; readonly text: string; readonly isComposing: boolean }
  | { readonly kind: "viewFocus"; readonly view: number; readonly hasFocus: boolean }
  | { readonly kind: "viewDrawn"; readonly view: number; readonly frame: number };

/** From the main process to a page. */
export type ToPage =
  | { readonly kind: "answer"; readonly id: number; readonly value: unknown }
  | { readonly kind: "failure"; readonly id: number; readonly message: string }
  | { readonly kind: "event"; readonly name: string; readonly data: unknown }
  | { readonly kind: "port"; readonly port: number; readonly channel: string; readonly data: unknown }
  | { readonly kind: "portMessage"; readonly port: number; readonly data: unknown }
  | { readonly kind: "placeView"; readonly place: WirePlace }
  /** `isAway` means that the whole window is away, and its views with it. The view that has the keyboard gets it back. */
  | { readonly kind: "dropView"; readonly view: number; readonly isAway: boolean }
  | { readonly kind: "focusView"; readonly view: number | null }
  | { readonly kind: "viewCursor"; readonly view: number; readonly cursor: string }
  | { readonly kind: "drawView"; readonly view: number; readonly frame: number; readonly jpeg: string }
  | { readonly kind: "permission"; readonly id: number; readonly isAllowed: boolean }
  | { readonly kind: "drawCapture"; readonly capture: number; readonly jpeg: string }
  | { readonly kind: "popUp"; readonly popUp: PopUp }
  | { readonly kind: "closePopUp"; readonly menu: number }
  | { readonly kind: "chooseOption"; readonly item: number }
  /** A script writes another document in place of this one, which has taken every listener from its window. */
  | { readonly kind: "written" };

/** Every kind of buffer, by the name under which it travels. */
const BUFFERS = {
  ArrayBuffer,
  DataView,
  Int8Array,
  Uint8Array,
  Uint8ClampedArray,
  Int16Array,
  Uint16Array,
  Int32Array,
  Uint32Array,
  Float32Array,
  Float64Array,
  BigInt64Array,
  BigUint64Array,
};

/** Keeps bytes ready that are too many for a text, and answers under which number. With null they go into the text. */
type SetAside = (bytes: Uint8Array<ArrayBuffer>) => number | null;
/** Answers room for such bytes, into which they may come later. */
type MakeRoom = (id: number, size: number) => Uint8Array<ArrayBuffer>;

/** Plain data as text. Buffers, lists with `undefined` and odd numbers arrive as they left, unlike in bare JSON. */
export function toWire(value: unknown, setAside: SetAside = () => null): string {
  return JSON.stringify(value, function (this: object, name, inner: unknown) {
    if (inner === undefined) return Array.isArray(this) ? { $: "undefined" } : undefined;
    if (typeof inner === "number") return Number.isFinite(inner) ? inner : { $: "number", is: String(inner) };
    if (typeof inner === "function" || typeof inner === "symbol" || typeof inner === "bigint") {
      throw new Error("An object could not be cloned.");
    }
    // `inner` may be no buffer any more: those of Node.js turn themselves into JSON of their own.
    const original: unknown = Reflect.get(this, name);
    const kind = Object.prototype.toString.call(original).slice(8, -1);
    if (Object.hasOwn(BUFFERS, kind)) {
      const bytes = bytesOf(original as ArrayBuffer | ArrayBufferView<ArrayBuffer>);
      const aside = setAside(bytes);
      const content = aside === null ? { is: toBase64(bytes) } : { aside, size: bytes.length };
      return { $: "buffer", kind, ...content };
    }
    if (isRecord(inner) && "$" in inner) return { $: "record", is: Object.entries(inner) };
    return inner;
  });
}

export function fromWire(text: string, makeRoom: MakeRoom = (_, size) => new Uint8Array(size)): unknown {
  return JSON.parse(text, (_name, inner: unknown) => {
    if (!isRecord(inner) || !("$" in inner)) return inner;
    if (inner.$ === "buffer") {
      const { kind, is, aside, size } = inner;
      const { buffer } = typeof is === "string" ? fromBase64(is) : makeRoom(Number(aside), Number(size));
      return kind === "ArrayBuffer" ? buffer : new BUFFERS[kind as "DataView"](buffer);
    }
    if (inner.$ === "number") return Number(inner.is);
    if (inner.$ === "record" && Array.isArray(inner.is)) return Object.fromEntries(inner.is);
    return undefined;
  });
}

function bytesOf(data: ArrayBuffer | ArrayBufferView<ArrayBuffer>): Uint8Array<ArrayBuffer> {
  return ArrayBuffer.isView(data)
    ? new Uint8Array(data.buffer, data.byteOffset, data.byteLength)
    : new Uint8Array(data);
}

function isRecord(value: unknown): value is Readonly<Record<string, unknown>> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

export function toBase64(bytes: Uint8Array): string {
  let text = "";
  for (let start = 0; start < bytes.length; start += 0x8000) {
    text += String.fromCharCode(...bytes.subarray(start, start + 0x8000));
  }
  return btoa(text);
}

export function fromBase64(text: string): Uint8Array<ArrayBuffer> {
  const letters = atob(text);
  const bytes = new Uint8Array(letters.length);
  for (let index = 0; index < letters.length; index++) bytes[index] = letters.charCodeAt(index);
  return bytes;
}
