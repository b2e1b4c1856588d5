import { type Clock, inTime } from "../../core/clock.ts";
import { recordOf } from "../../core/record.ts";
import type { Size } from "../../platform/events.ts";
import type { Page, Picture } from "../../platform/pages.ts";
import { DesktopBrowserError } from "../desktop-browser-error.ts";

const MAX_BASE64_CHARACTERS = 12 * 1024 * 1024;
/** A picture takes a fraction of a second, or never comes: the engine may paint no further frame of a hidden page. */
const PICTURE_MS = 5000;

type Send = (method: string, parameters: object) => Promise<unknown>;

/**
 * Takes a picture of the page without showing it. If the page was never on the screen, the engine may have none; then `send` has
 * the protocol paint it. The picture is empty when that brings none either.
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
