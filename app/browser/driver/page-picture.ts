import { type Clock, inTime } from "../../core/clock.ts";
import { recordOf } from "../../core/record.ts";
import type { Size } from "../../platform/events.ts";
import type { Page, Picture } from "../../platform/pages.ts";
import { DesktopBrowserError } from "../desktop-browser-error.ts";

const MAX_BASE64_CHARACTERS = 12 * 1024 * 1024;
/** It takes a fraction of a second, or never comes: of a page that nobody sees, the engine may paint no further frame. */
const PICTURE_MS = 5000;

type Send = (method: string, parameters: object) => Promise<unknown>;

/**
 * The page as it is, also one that was never on the screen, without showing it. Of that one the engine may have no picture; then
 * `send` has the protocol paint it. Empty when there is none at all.
 */
export function pictureOf(
  { clock, contents }: { readonly clock: Clock; readonly contents: Page },
  send: Send,
  size?: Size,
): Promise<Picture> {
  return inTime(clock, PICTURE_MS, take(contents, send, size), () => {
    throw new DesktopBrowserError("SCREENSHOT_UNAVAILABLE", "The page gives no picture now.");
  });
}

async function take(contents: Page, send: Send, size?: Size): Promise<Picture> {
  const shown = await contents.capture(size);
  if (shown.png.length > 0) return shown;
  const answer = await send("Page.captureScreenshot", { format: "png", captureBeyondViewport: false });
  const data = recordOf(answer)?.data;
  const isUsable = typeof data === "string" && data.length <= MAX_BASE64_CHARACTERS;
  const png = Buffer.from(isUsable ? data : "", "base64");
  const isPng = png.length >= 24 && png.toString("latin1", 1, 4) === "PNG";
  return { png, width: isPng ? png.readUInt32BE(16) : 0, height: isPng ? png.readUInt32BE(20) : 0 };
}
