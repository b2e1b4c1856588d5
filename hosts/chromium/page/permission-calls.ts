/**
 * Runs among a stranger's scripts, before the first of them, in every frame: whatever asks the user for something asks
 * the application first. The browser refuses what the application has granted to nobody, but cannot tell a page from a frame
 * inside it. So this is the gate, and it uses nothing that a page can replace: what it needs is taken at once, and promises
 * are only made, never awaited, because a page can change what becomes of an answer on that way.
 */
import type { PermissionCall } from "../wire.ts";

/** A random name, by which the page's two worlds find each other. */
declare const permissionLine: string;

interface Answer {
  readonly id: number;
  readonly isAllowed: boolean;
  /** Where the host draws what the page may capture. */
  readonly canvas: unknown;
}

type Method = (this: unknown, ...values: unknown[]) => unknown;

const { apply } = Reflect;
const { dispatchEvent, CustomEvent, DOMException, FocusEvent, Promise: OwnPromise } = globalThis;
const { setInterval, clearInterval } = globalThis;
const getterOf = (owner: object, name: string) =>
  Object.getOwnPropertyDescriptor(owner, name)?.get as (this: unknown) => unknown;
const detailOf = getterOf(CustomEvent.prototype, "detail");
const canvasOf = getterOf(FocusEvent.prototype, "relatedTarget");
const stateOf = getterOf(MediaStreamTrack.prototype, "readyState");
const { captureStream } = HTMLCanvasElement.prototype;
const { then } = OwnPromise.prototype;
const { getVideoTracks } = MediaStream.prototype;

const waiting: Record<number, (answer: Answer) => void> = Object.create(null);
let lastId = 0;
let canvas: unknown = null;

/** Both worlds hold this object, and the page never does. An event can carry it over as the target of another. */
const line = new EventTarget();
const offerLine = () => {
  apply(dispatchEvent, globalThis, [new FocusEvent(permissionLine, { relatedTarget: line })]);
};
offerLine();
line.addEventListener("canvas", (event) => {
  canvas = apply(canvasOf, event, []);
});
line.addEventListener("answer", (event) => {
  const { id, isAllowed } = apply(detailOf, event, []) as Answer;
  const answer = waiting[id];
  delete waiting[id];
  answer?.({ id, isAllowed, canvas });
});

function tell(id: number, call: PermissionCall): void {
  // In a popup the host may come later than this script.
  offerLine();
  apply(dispatchEvent, line, [new CustomEvent("call", { detail: { id, call } })]);
}

function ask(call: PermissionCall, allowed: (answer: Answer) => void, refused: () => void): void {
  const id = ++lastId;
  waiting[id] = (answer) => (answer.isAllowed ? allowed(answer) : refused());
  tell(id, call);
}

/** For methods that answer by promise. Fails like the browser when the application says no. */
function promise(call: PermissionCall, act: (answer: Answer) => unknown): Promise<unknown> {
  return new OwnPromise((resolve, reject) => {
    const allowed = (answer: Answer) => {
      try {
        resolve(act(answer));
      } catch (error) {
        reject(error);
      }
    };
    ask(call, allowed, () => reject(new DOMException("Permission denied", "NotAllowedError")));
  });
}

/** Replaces a method, where the browser has it: it leaves some out on pages that are not safe. */
function replace(owner: string, name: string, make: (native: Method) => Method, isStatic = false): void {
  const made = Reflect.get(globalThis, owner);
  const object = isStatic ? made : made?.prototype;
  const own = object && Object.getOwnPropertyDescriptor(object, name);
  if (typeof own?.value === "function")
    Object.defineProperty(object, name, { ...own, value: make(own.value) });
}

function guard(owner: string, names: readonly string[], permission: string): void {
  for (const name of names) {
    replace(
      owner,
      name,
      (native) =>
        function (...values) {
          const call = { for: "permission", name: permission, mediaTypes: [] } as const;
          return promise(call, () => apply(native, this, values));
        },
    );
  }
}

const FULL_SCREEN = ["requestFullscreen", "webkitRequestFullscreen", "webkitRequestFullScreen"];
guard("Element", FULL_SCREEN, "fullscreen");
guard("HTMLVideoElement", ["webkitEnterFullscreen", "webkitEnterFullScreen"], "fullscreen");
guard("Element", ["requestPointerLock"], "pointerLock");
guard("Clipboard", ["read", "readText"], "clipboard-read");
guard("Navigator", ["requestMIDIAccess"], "midi");

async function blobIn(copied: ClipboardItems, type: string): Promise<Blob | undefined> {
  return copied.find(({ types }) => types.includes(type))?.getType(type);
}

/** The system's clipboard has to be told. By now the page may write there whatever it likes, so nothing is guarded. */
async function tellCopied(copied: string | ClipboardItems): Promise<void> {
  const isText = typeof copied === "string";
  const text = isText ? copied : ((await (await blobIn(copied, "text/plain"))?.text()) ?? "");
  const image = isText || text ? null : await blobIn(copied, "image/png");
  const picture = image ? new Uint8Array(await image.arrayBuffer()) : null;
  if (text || picture) apply(dispatchEvent, line, [new CustomEvent("copied", { detail: { text, picture } })]);
}

for (const name of ["write", "writeText"]) {
  replace(
    "Clipboard",
    name,
    (native) =>
      function (given) {
        const copied = name === "write" ? (given as ClipboardItems) : `${given}`;
        const call = { for: "permission", name: "clipboard-sanitized-write", mediaTypes: [] } as const;
        return promise(call, () => {
          const written = apply(native, this, [copied]);
          apply(then, written, [() => void tellCopied(copied).catch(() => {}), () => {}]);
          return written;
        });
      },
  );
}

replace(
  "MediaDevices",
  "getUserMedia",
  (native) =>
    function (wanted) {
      // Read once: what the application hears of must be what the browser gets.
      const { audio, video } = (wanted ?? {}) as MediaStreamConstraints;
      const find = () => apply(native, this, [{ audio, video }]);
      if (!audio && !video) return find();
      const mediaTypes = audio && video ? ["audio", "video"] : [audio ? "audio" : "video"];
      return promise({ for: "permission", name: "media", mediaTypes }, find);
    },
);
for (const name of ["getUserMedia", "webkitGetUserMedia"]) {
  replace("Navigator", name, () => (wanted, found, failed) => {
    const media = navigator.mediaDevices.getUserMedia(wanted as MediaStreamConstraints);
    media.then(found as () => void, failed as () => void);
  });
}

replace(
  "Notification",
  "requestPermission",
  () => (callback) =>
    new OwnPromise((resolve) => {
      const answer = (permission: "granted" | "denied") => {
        resolve(permission);
        if (typeof callback === "function") callback(permission);
      };
      const call = { for: "permission", name: "notifications", mediaTypes: [] } as const;
      ask(
        call,
        () => answer("granted"),
        () => answer("denied"),
      );
    }),
  true,
);

/** A page that watches its location gets a number of ours at once. This finds the browser's own number for it. */
const watches: Record<number, number> = Object.create(null);
let lastWatch = 0;

function locate(failed: unknown, find: () => void): void {
  ask({ for: "permission", name: "geolocation", mediaTypes: [] }, find, () => {
    const about = { code: { value: 1 }, message: { value: "User denied Geolocation" } };
    if (typeof failed === "function") failed(Object.create(GeolocationPositionError.prototype, about));
  });
}

replace(
  "Geolocation",
  "getCurrentPosition",
  (native) =>
    function (found, failed, options) {
      locate(failed, () => apply(native, this, [found, failed, options]));
    },
);
replace(
  "Geolocation",
  "watchPosition",
  (native) =>
    function (found, failed, options) {
      const watch = ++lastWatch;
      watches[watch] = 0;
      locate(failed, () => {
        if (watch in watches) watches[watch] = apply(native, this, [found, failed, options]) as number;
      });
      return watch;
    },
);
replace(
  "Geolocation",
  "clearWatch",
  (native) =>
    function (watch) {
      const own = watches[Number(watch)];
      delete watches[Number(watch)];
      if (own) apply(native, this, [own]);
    },
);

/** No device is ever given to a page, and the browser would leave it without an answer. */
for (const [owner, name, device] of [
  ["HID", "requestDevice", "hid"],
  ["USB", "requestDevice", "usb"],
  ["Serial", "requestPort", "serial"],
  ["Bluetooth", "requestDevice", "bluetooth"],
] as const) {
  replace(owner, name, () => () => {
    tell(0, { for: "device", device });
    return new OwnPromise((_resolve, reject) =>
      reject(new DOMException("No device selected.", "NotFoundError")),
    );
  });
}

/** The browser has nothing to offer here, so the host draws the chosen window for the page. */
replace("MediaDevices", "getDisplayMedia", () => (wanted) => {
  const { audio = false, video = true } = (wanted ?? {}) as DisplayMediaStreamOptions;
  const call = { for: "capture", audio: !!audio, video: !!video } as const;
  return promise(call, ({ id, canvas }) => {
    const stream = apply(captureStream, canvas, [30]) as MediaStream;
    const track = (apply(getVideoTracks, stream, []) as MediaStreamTrack[])[0];
    const look = setInterval(() => {
      if (apply(stateOf, track, []) !== "ended") return;
      clearInterval(look);
      tell(id, { for: "captureEnd" });
    }, 1000);
    return stream;
  });
});
