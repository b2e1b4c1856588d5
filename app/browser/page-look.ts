import type { Page as ClientPage } from "playwright-core";
import type { BrowserPageDriver } from "./browser-page-driver.ts";
import { DesktopBrowserError } from "./desktop-browser-error.ts";
import { ACTION_TIMEOUT_MS } from "./driver-connection.ts";
import { observeViewport } from "./in-page.js";
import type { BrowserPageViewport, BrowserScreenshot } from "./page-driver.ts";
import { callInPage, runPageScript } from "./page-script.ts";

/** What the page looks like now, and whether it still looks as it did. */

const MAX_SCREENSHOT_BYTES = 5 * 1024 * 1024;
const CURSOR_ID = "__pellowmarsh-browser-pointer";
const VIEWPORT_CODE = callInPage(observeViewport, CURSOR_ID);

/** The last screenshot, with what it was taken of. */
export interface BrowserLatestVisual {
  readonly observationId: string;
  readonly imageId: string;
  readonly documentEpoch: number;
  readonly generation: number;
  readonly viewport: BrowserPageViewport;
  readonly imageWidth: number;
  readonly imageHeight: number;
  readonly dataBase64: string;
}

export async function viewportOf(driver: BrowserPageDriver): Promise<BrowserPageViewport> {
  const seen = await runPageScript(driver, VIEWPORT_CODE, 1005, ACTION_TIMEOUT_MS);
  const { contents } = driver;
  const bounds = contents.window?.views.find(({ page }) => page === contents)?.bounds;
  const surface = bounds && { surfaceWidth: bounds.width, surfaceHeight: bounds.height };
  return { ...(seen as unknown as BrowserPageViewport), ...surface };
}

export type ViewportChange = "viewport_changed" | "scroll_changed";

export function viewportChangeReason(
  one: BrowserPageViewport,
  other: BrowserPageViewport,
): ViewportChange | null {
  const differs = (name: keyof BrowserPageViewport) => one[name] !== other[name];
  const sizes = ["width", "height", "deviceScaleFactor", "surfaceWidth", "surfaceHeight"] as const;
  if (sizes.some(differs)) return "viewport_changed";
  return differs("scrollX") || differs("scrollY") ? "scroll_changed" : null;
}

export function sameViewport(one: BrowserPageViewport, other: BrowserPageViewport): boolean {
  return viewportChangeReason(one, other) === null && one.revision === other.revision;
}

/** The user sees the page. */
export function isSurfaceVisible({ contents, pointerVisible }: BrowserPageDriver): boolean {
  if (contents.isDestroyed || !pointerVisible()) return false;
  const { window } = contents;
  if (!window?.isVisible) return false;
  return (
    window.page === contents || window.views.some(({ isVisible, page }) => page === contents && isVisible)
  );
}

/** Without the agent's cursor, one pixel of the image for each of the page's own. */
export async function captureScreenshot(
  driver: BrowserPageDriver,
  page: ClientPage,
): Promise<BrowserScreenshot> {
  const { invalidationEpoch } = driver;
  const png = await driver.pointer.pauseForScreenshot(() =>
    page.screenshot({ type: "png", scale: "css", caret: "initial", timeout: ACTION_TIMEOUT_MS }),
  );
  if (driver.invalidationEpoch !== invalidationEpoch) {
    throw new DesktopBrowserError("PAGE_CHANGED", "The page changed during capture.");
  }
  const isPng =
    png.length >= 24 && png.length <= MAX_SCREENSHOT_BYTES && png.toString("latin1", 1, 4) === "PNG";
  if (!isPng) {
    const message = "The screenshot is empty or exceeds 5 MiB.";
    throw new DesktopBrowserError("SCREENSHOT_UNAVAILABLE", message);
  }
  return {
    mimeType: "image/png",
    dataBase64: png.toString("base64"),
    width: png.readUInt32BE(16),
    height: png.readUInt32BE(20),
  };
}
