import { setTimeout as wait } from "node:timers/promises";
import type { Picture } from "../../app/platform/pages.ts";

const TIME = 10_000;

/** What the browser has painted, or an empty picture: a page that hangs gives none, and one that has crashed neither. */
export async function pictureFrom(painted: Promise<{ readonly data: string }>): Promise<Picture> {
  const shown = await Promise.race([painted, wait(TIME, null, { ref: false })]).catch(() => null);
  if (!shown) return { png: new Uint8Array(), width: 0, height: 0 };
  const png = Buffer.from(shown.data, "base64");
  // A PNG tells its size at a fixed place.
  return { png, width: png.readUInt32BE(16), height: png.readUInt32BE(20) };
}
