import { DesktopBrowserError } from "../browser/desktop-browser-error.ts";
import type { CurrentCheck } from "../browser/page-driver.ts";
import { recordOf } from "../core/record.ts";
import type { Picture } from "../platform/pages.ts";
import type { BrowserScreenshotResult } from "./surface-events.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";

const MAX_PNG_BYTES = 8 * 1024 * 1024;
const MAX_BASE64_CHARACTERS = 12 * 1024 * 1024;

/** A picture of the page as it is, also of one that was never on the screen, without showing it. */
export async function captureBrowserPage(
  record: NativeWorkbenchSurfaceRecord,
  assertCurrent: CurrentCheck,
): Promise<BrowserScreenshotResult> {
  const generation = record.annotationDocumentGeneration;
  const shown = await record.contents.capture();
  const { height, png, width } =
    shown.png.length > 0 ? shown : await captureByProtocol(record, assertCurrent);
  assertCurrent();
  if (record.annotationDocumentGeneration !== generation) {
    throw new DesktopBrowserError("PAGE_CHANGED", "The page navigated during capture.");
  }
  if (png.length === 0 || png.length > MAX_PNG_BYTES || width < 1 || height < 1) {
    throw new DesktopBrowserError("SCREENSHOT_UNAVAILABLE", "The screenshot is empty or exceeds 8 MiB.");
  }
  const dataBase64 = Buffer.from(png).toString("base64");
  return { targetRef: record.targetRef, mimeType: "image/png", dataBase64, width, height };
}

async function captureByProtocol(
  record: NativeWorkbenchSurfaceRecord,
  assertCurrent: CurrentCheck,
): Promise<Picture> {
  const parameters = { format: "png", captureBeyondViewport: false };
  const answer = await record.channel.command("Page.captureScreenshot", parameters, assertCurrent);
  const data = recordOf(answer)?.data;
  const isUsable = typeof data === "string" && data.length <= MAX_BASE64_CHARACTERS;
  const png = Buffer.from(isUsable ? data : "", "base64");
  const isPng = png.length >= 24 && png.toString("latin1", 1, 4) === "PNG";
  return { png, width: isPng ? png.readUInt32BE(16) : 0, height: isPng ? png.readUInt32BE(20) : 0 };
}
