import { isUtf8 } from "node:buffer";
import { extname } from "node:path";

/** The kinds of files that can be attached, and how large each may be. */

const MIME_TYPES: Readonly<Record<string, string>> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".pdf": "application/pdf",
  ".txt": "text/plain",
  ".md": "text/markdown",
  ".markdown": "text/markdown",
  ".html": "text/html",
  ".htm": "text/html",
  ".csv": "text/csv",
  ".json": "application/json",
  ".docx": "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
  ".xlsx": "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
  ".pptx": "application/vnd.openxmlformats-officedocument.presentationml.presentation",
  ".eml": "message/rfc822",
  ".mbox": "application/mbox",
  ".msg": "application/vnd.ms-outlook",
};

const MAX_FILE_BYTES = 50 * 1024 * 1024;
const MAX_IMAGE_BYTES = 5 * 1024 * 1024;
const MAX_MAIL_BYTES = 2_000_000;
const MAX_SNIFFED_TEXT_BYTES = 4_000_000;
const MAIL_TYPES = ["message/rfc822", "application/mbox", "application/vnd.ms-outlook"];

export const isImage = (mime: string) => mime.startsWith("image/");

/** An image is what its first bytes say; any other file is what its name says, else text or unknown. */
export function mimeFor(name: string, bytes: Uint8Array): string {
  const declared = MIME_TYPES[extname(name).toLowerCase()];
  if (declared !== undefined) {
    if (!isImage(declared)) return declared;
    return imageTypeOf(bytes) ?? declared;
  }
  const isText = bytes.length <= MAX_SNIFFED_TEXT_BYTES && !bytes.includes(0) && isUtf8(bytes);
  return isText ? "text/plain" : "application/octet-stream";
}

function imageTypeOf(bytes: Uint8Array): string | null {
  const start = Buffer.from(bytes.subarray(0, 12)).toString("latin1");
  if (start.startsWith("\x89PNG\r\n\x1a\n")) return "image/png";
  if (start.startsWith("\xff\xd8\xff")) return "image/jpeg";
  if (/^GIF8[79]a/.test(start)) return "image/gif";
  return /^RIFF.{4}WEBP/s.test(start) ? "image/webp" : null;
}

/** Without a type, the limit is that of the largest. */
export function assertSize(size: number, mime = ""): void {
  const limit = isImage(mime) ? MAX_IMAGE_BYTES : MAIL_TYPES.includes(mime) ? MAX_MAIL_BYTES : MAX_FILE_BYTES;
  if (Number.isSafeInteger(size) && size >= 1 && size <= limit) return;
  throw new Error("Attachment exceeds its file size limit or is empty");
}
