/**
 * Runs among a stranger's scripts, before the first of them, in every frame: whatever asks the user for something asks
 * the application first. The browser itself refuses all that the application has not granted, so nothing is gained by
 * a way around this; yet it takes what it uses before the page can replace it.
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
const { dispatchEvent, CustomEvent, DOMException, FocusEvent, setInterval, clearInterval } = globalThis;
const getterOf = (owner: object, name: string) =>
  Object.getOwnPropertyDescriptor(owner, name)?.get as (this: unknown) => unknown;
const detailOf = getterOf(CustomEvent.prototype, "detail");
const canvasOf = getterOf(FocusEvent.prototype, "relatedTarget");
const stateOf = getterOf(MediaStreamTrack.prototype, "readyState");
const { captureStream } = HTMLCanvasElement.prototype;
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

/** Fails like the browser when the answer is no. */
async function ask(call: PermissionCall): Promise<Answer> {
  const id = ++lastId;
  const answer = await new Promise<Answer>((resolve) => {
    waiting[id] = resolve;
    tell(id, call);
  });
  if (!answer.isAllowed) throw new DOMException("Permission denied", "NotAllowedError");
  return answer;
}

/** Puts another method in the place of one, where the browser has it: it leaves some out on pages that are not safe. */
function replace(owner: string, name: string, make: (native: Method) => Method, isStatic = false): void {
  const made = Reflect.get(globalThis, owner);
  const object = isStatic ? made : made?.prototype;
  const own = object && Object.getOwnPropertyDescriptor(object, name);
  if (typeof own?.value === "function")
    Object.defineProperty(object, name, { ...own, value: make(own.value) });
}

/** For methods that answer by promise. */
function guard(owner: string, names: readonly string[], permission: string): void {
  for (const name of names) {
    replace(
      owner,
      name,
      (native) =>
        async function (...values) {
          await ask({ for: "permission", name: permission, mediaTypes: [] });
          return apply(native, this, values);
        },
    );
  }
}

const FULL_SCREEN = ["requestFullscreen", "webkitRequestFullscreen", "webkitRequestFullScreen"];
guard("Element", FULL_SCREEN, "fullscreen");
guard("HTMLVideoElement", ["webkitEnterFullscreen", "webkitEnterFullScreen"], "fullscreen");
guard("Element", ["requestPointerLock"], "pointerLock");
guard("Clipboard", ["read", "readText"], "clipboard-read");
guard("Clipboard", ["write", "writeText"], "clipboard-sanitized-write");
guard("Navigator", ["requestMIDIAccess"], "midi");

replace(
  "MediaDevices",
  "getUserMedia",
  (native) =>
    async function (wanted) {
      // Read once: what the application hears of must be what the browser gets.
      const { audio, video } = (wanted ?? {}) as MediaStreamConstraints;
      const mediaTypes = [audio && "audio", video && "video"].filter((type) => typeof type === "string");
      if (mediaTypes.length > 0) await ask({ for: "permission", name: "media", mediaTypes });
      return apply(native, this, [{ audio, video }]);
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
  () => async (callback) => {
    const call = { for: "permission", name: "notifications", mediaTypes: [] } as const;
    const answer = await ask(call).then(
      () => "granted",
      () => "denied",
    );
    if (typeof callback === "function") callback(answer);
    return answer;
  },
  true,
);

/** The browser's numbers of the places that a page watches, by our own: a page gets its number at once. */
const watches: Record<number, number> = Object.create(null);
let lastWatch = 0;

function locate(failed: unknown, find: () => void): void {
  ask({ for: "permission", name: "geolocation", mediaTypes: [] }).then(find, () => {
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
  replace(owner, name, () => async () => {
    tell(0, { for: "device", device });
    throw new DOMException("No device selected.", "NotFoundError");
  });
}

/** The browser has nothing to offer here, so the host draws the chosen window for the page. */
replace("MediaDevices", "getDisplayMedia", () => async (wanted) => {
  const { audio = false, video = true } = (wanted ?? {}) as DisplayMediaStreamOptions;
  const { id, canvas } = await ask({ for: "capture", audio: Boolean(audio), video: Boolean(video) });
  const stream = apply(captureStream, canvas, [30]) as MediaStream;
  const track = (apply(getVideoTracks, stream, []) as MediaStreamTrack[])[0];
  const look = setInterval(() => {
    if (apply(stateOf, track, []) !== "ended") return;
    clearInterval(look);
    tell(id, { for: "captureEnd" });
  }, 1000);
  return stream;
});
