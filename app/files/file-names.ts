import { posix } from "node:path";
import { fitFileName } from "../core/fit-file-name.ts";

/** Marks of direction would show "invoice…fdp.exe" as a document. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: no file name may have them.
const FORBIDDEN = /[\u0000-\u001f\u007f<>:|?*"\p{Bidi_Control}]/gu;

/** The name that a save dialog begins with. */
export function suggestedFileName(name: unknown, fallback: string): string {
  const base = posix.basename(String(name ?? "").replaceAll("\\", "/"));
  return fitFileName(base.replace(FORBIDDEN, "_").replace(/^\.+/, "")) || fallback;
}
