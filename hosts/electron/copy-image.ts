// Imported by its own name, something as new as `ClipboardItem` could keep the whole application from starting.
import * as engine from "electron";
import type { ElectronFrame } from "./frames.ts";
import type { ElectronStorage } from "./storage.ts";

/** How long to wait for a picture: that of a camera has no end. */
const PATIENCE_MS = 30_000;

export interface PageMenu {
  readonly x: number;
  readonly y: number;
  readonly frame: ElectronFrame | null;
  /** The address of the picture there. */
  readonly image: string;
}

/** The engine's own command finds no picture in a frame that has another process than the page, as those of other sites do. */
export function isOutOfReach(frame: engine.WebFrameMain | null | undefined): boolean {
  for (let inner = frame; inner?.parent; inner = inner.parent) {
    if (inner.processId !== inner.parent.processId) return true;
  }
  return false;
}

/**
 * Fetches such a picture, and has `run` turn it into one that every program takes. `run` must work where no script of the page
 * can look: many pages show pictures that they may not read.
 */
export async function copyImageOf(
  url: string,
  storage: ElectronStorage,
  run: (code: string) => Promise<unknown>,
): Promise<void> {
  const signal = AbortSignal.timeout(PATIENCE_MS);
  const response = url.startsWith("data:")
    ? await fetch(url)
    : await storage.fetch(new Request(url, { signal }));
  const base64 = Buffer.from(await response.arrayBuffer()).toString("base64");
  const drawn = await run(`(async () => {
    const base64 = "${base64}";
    const image = await createImageBitmap(new Blob([Uint8Array.fromBase64(base64)])).catch(async () => {
      const drawing = new Image();
      drawing.src = "data:image/svg+xml;base64," + base64;
      await drawing.decode();
      return drawing;
    });
    const canvas = new OffscreenCanvas(image.width, image.height);
    canvas.getContext("2d").drawImage(image, 0, 0);
    const picture = await canvas.convertToBlob();
    return new Uint8Array(await picture.arrayBuffer()).toBase64();
  })()`);
  const picture = Buffer.from(String(drawn), "base64");
  const item = new engine.ClipboardItem({ "image/png": new Blob([picture], { type: "image/png" }) });
  await engine.clipboard.write([item]);
}
