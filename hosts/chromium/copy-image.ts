import type { ChromiumPage } from "./page.ts";
import type { HostContext } from "./page-target.ts";
import type { FoundImage } from "./wire.ts";

/** Copies the picture at a point of a document. */
export async function copyImage(page: ChromiumPage, from: HostContext, x: number, y: number): Promise<void> {
  const found = (await run(from, `hostImageAt(${Number(x)}, ${Number(y)})`)) as FoundImage | null;
  if (!found) return;
  const original = found.url && (await contentOf(from, found.url));
  if (original && (await copyPicture(page, original))) return;
  // What has no file, or one that the browser cannot turn into a picture, is taken as it looks.
  const clip = { ...found.clip, scale: 1 };
  const shown = await page.place.whileUp(() => from.session.send("Page.captureScreenshot", { clip }));
  // A new document has something else at this place.
  if (page.target.contextOf(from.frameId) === from) await copyPicture(page, shown.data);
}

/**
 * Answers whether this was a picture, and is copied now. An embedded page has a clipboard of its own. So the page of its window
 * does the copying: that one shares the system's clipboard.
 */
export async function copyPicture(page: ChromiumPage, base64: string): Promise<boolean> {
  const to = [...page.services.pages].find((other) => other === page.window?.page)?.topContext;
  if (!to) return false;
  // Without this, the browser refuses while another window has the focus, or none.
  await to.session.send("Emulation.setFocusEmulationEnabled", { enabled: true });
  try {
    return await write(to, base64);
  } finally {
    to.session.command("Emulation.setFocusEmulationEnabled", { enabled: false });
  }
}

/** As the page has it already, without asking the server again. */
async function contentOf({ session, frameId }: HostContext, url: string): Promise<string> {
  try {
    const { content, base64Encoded } = await session.send("Page.getResourceContent", { frameId, url });
    return base64Encoded ? content : Buffer.from(content).toString("base64");
  } catch {
    return "";
  }
}

async function write(to: HostContext, base64: string): Promise<boolean> {
  const copied = await run(
    to,
    `(async () => {
      const image = await createImageBitmap(new Blob([Uint8Array.fromBase64(${JSON.stringify(base64)})])).catch(() => null);
      if (!image) return false;
      const canvas = new OffscreenCanvas(image.width, image.height);
      canvas.getContext("2d").drawImage(image, 0, 0);
      await navigator.clipboard.write([new ClipboardItem({ "image/png": canvas.convertToBlob() })]);
      return true;
    })()`,
  );
  return copied === true;
}

async function run({ session, id }: HostContext, expression: string): Promise<unknown> {
  const how = { contextId: id, awaitPromise: true, returnByValue: true, userGesture: true };
  const { result, exceptionDetails } = await session.send("Runtime.evaluate", { expression, ...how });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result.value;
}
