import { readFileSync } from "node:fs";
import {
  type BrowserWindowConstructorOptions,
  type HandlerDetails,
  type PostBody,
  type WebContents,
  WebContentsView,
  type WebPreferences,
  type WindowOpenHandlerResponse,
  webContents,
} from "electron";
import type { PageOffer, PopupRequest, WindowAnswer, WindowRequest } from "../../app/platform/pages.ts";

/** The engine's page for a popup, until a view takes it. */
export class ElectronOffer implements PageOffer {
  /** Null when the engine has made none: then the application loads the address itself. */
  contents: WebContents | null = null;
  /** What a sandboxed opener may not do, its popup may not do either. */
  limits: object = {};
  /** The page of the view that took the offer. */
  taken: WebContents | null = null;

  get loads(): boolean {
    return this.contents !== null;
  }
}

/** A page wants a new window: the rule decides now, and its function makes the view when the engine asks for it. */
export function answerPopup(
  details: HandlerDetails,
  rule: ((request: WindowRequest) => WindowAnswer) | null,
  preferences: WebPreferences,
): WindowOpenHandlerResponse {
  const offer = new ElectronOffer();
  let answer: WindowAnswer = "refuse";
  try {
    answer = rule?.({ url: details.url, request: popupRequest(details), offer }) ?? "refuse";
  } catch (error) {
    failLater(error);
  }
  if (answer === "refuse") return { action: "deny" };
  return {
    action: "allow",
    outlivesOpener: true,
    overrideBrowserWindowOptions: { webPreferences: preferences },
    createWindow: (options) => {
      offer.contents = offeredContents(options);
      offer.limits = openersLimits(options);
      try {
        answer(offer);
        if (offer.taken) return offer.taken;
        throw new Error("No view took the offered page.");
      } catch (error) {
        failLater(error);
        // The engine wants a page in any case; this one closes before anybody sees it.
        const unwanted = offer.taken ?? offer.contents ?? new WebContentsView().webContents;
        setImmediate(() => unwanted.close());
        return unwanted;
      }
    },
  };
}

/** A failure of the application's must not decide for the engine what happens to the popup. */
function failLater(error: unknown): void {
  queueMicrotask(() => {
    throw error;
  });
}

/** The engine passes its page among the window's options, where the published types do not name it. */
function offeredContents(options: BrowserWindowConstructorOptions): WebContents | null {
  const offered = "webContents" in options ? options.webContents : null;
  return webContents.getAllWebContents().find((contents) => contents === offered) ?? null;
}

/** The limits of the opener have no published name either. A page that the engine has made obeys them already. */
function openersLimits({ webPreferences = {}, ...options }: BrowserWindowConstructorOptions): object {
  const holder = [webPreferences, options].find((place) => "openerSandboxFlags" in place);
  return holder ? { openerSandboxFlags: Reflect.get(holder, "openerSandboxFlags") } : {};
}

function popupRequest({ referrer, postBody }: HandlerDetails): PopupRequest | null {
  const form = postBody && popupForm(postBody);
  if (!referrer.url && !form) return null;
  return { ...(referrer.url && { referrer: referrer.url }), ...(form && { form }) };
}

function popupForm({ contentType, boundary, data }: PostBody) {
  const parts = data.map((part) => {
    if (part.type === "rawData") return part.bytes;
    const { offset = 0, length = Infinity } = part;
    return readFileSync(part.filePath).subarray(offset, offset + length);
  });
  return {
    contentType: boundary ? `${contentType}; boundary=${boundary}` : contentType,
    body: new Uint8Array(Buffer.concat(parts)),
  };
}
