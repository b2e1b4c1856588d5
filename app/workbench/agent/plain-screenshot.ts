import { DesktopBrowserError } from "../../browser/desktop-browser-error.ts";
import type { CurrentCheck } from "../../browser/driver/page-driver.ts";
import { pictureOf } from "../../browser/driver/page-picture.ts";
import type { BrowserScreenshotResult } from "../surface/surface-events.ts";
import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";

const MAX_PNG_BYTES = 8 * 1024 * 1024;

/** A picture of the page as it is, also of one that was never on the screen, without showing it. */
export async function captureBrowserPage(
  record: NativeWorkbenchSurfaceRecord,
  assertCurrent: CurrentCheck,
): Promise<BrowserScreenshotResult> {
  const generation = record.annotationDocumentGeneration;
  const { channel, contents, manager } = record;
  const { height, png, width } = await pictureOf(
    { clock: manager.options.clock, contents },
    (method, parameters) => channel.command(method, parameters, assertCurrent),
  );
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
