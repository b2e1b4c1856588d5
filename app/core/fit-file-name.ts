import { extname } from "node:path";

/** As many bytes as a name may have on the file systems of today. */
export const MAX_NAME_BYTES = 255;
/** No real ending is longer. When more text follows the last dot, it belongs to the title. */
const MAX_ENDING_BYTES = 32;

/** Shortens a name, between two characters and before its ending, until it has no more bytes than that. */
export function fitFileName(name: string, maxBytes = MAX_NAME_BYTES): string {
  if (Buffer.byteLength(name) <= maxBytes) return name;
  const last = extname(name);
  const ending = Buffer.byteLength(last) <= MAX_ENDING_BYTES ? last : "";
  let room = maxBytes - Buffer.byteLength(ending);
  let kept = "";
  for (const character of name.slice(0, name.length - ending.length)) {
    room -= Buffer.byteLength(character);
    if (room < 0) break;
    kept += character;
  }
  return kept + ending;
}
