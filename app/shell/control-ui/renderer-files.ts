import { type FileHandle, open } from "node:fs/promises";
import { extname } from "node:path";
import { DESKTOP_RENDERER_ORIGIN } from "../../core/renderer-address.ts";
import { streamBody } from "./stream-body.ts";

/** Scripts and WebAssembly modules do not run without their type. */
const CONTENT_TYPES: Readonly<Record<string, string>> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json; charset=utf-8",
  ".map": "application/json; charset=utf-8",
  ".webmanifest": "application/manifest+json",
  ".txt": "text/plain; charset=utf-8",
  ".md": "text/markdown; charset=utf-8",
  ".xml": "text/xml; charset=utf-8",
  ".wasm": "application/wasm",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".avif": "image/avif",
  ".ico": "image/x-icon",
  ".woff": "font/woff",
  ".woff2": "font/woff2",
  ".ttf": "font/ttf",
  ".otf": "font/otf",
  ".mp3": "audio/mpeg",
  ".wav": "audio/wav",
  ".ogg": "audio/ogg",
  ".mp4": "video/mp4",
  ".webm": "video/webm",
  ".pdf": "application/pdf",
};

/** Scripts may compile WebAssembly, but may not evaluate text as code. */
const DOCUMENT_POLICY = [
  `default-src 'self' ${DESKTOP_RENDERER_ORIGIN}`,
  `base-uri ${DESKTOP_RENDERER_ORIGIN}`,
  "object-src 'none'",
  "frame-ancestors 'none'",
  `script-src 'self' ${DESKTOP_RENDERER_ORIGIN} 'unsafe-inline' 'wasm-unsafe-eval'`,
  `style-src 'self' ${DESKTOP_RENDERER_ORIGIN} 'unsafe-inline'`,
  `img-src 'self' ${DESKTOP_RENDERER_ORIGIN} blob: data: http: https:`,
  `font-src 'self' ${DESKTOP_RENDERER_ORIGIN} data:`,
  `media-src 'self' ${DESKTOP_RENDERER_ORIGIN} blob: data: http: https:`,
  `connect-src 'self' ${DESKTOP_RENDERER_ORIGIN} http: https: ws: wss:`,
  "frame-src blob: data: http: https:",
  `worker-src 'self' ${DESKTOP_RENDERER_ORIGIN} blob:`,
].join("; ");

/** The same response under the policy of the Control UI's documents. */
export function secureDesktopRendererDocument(response: Response): Response {
  const headers = new Headers(response.headers);
  headers.set("x-content-type-options", "nosniff");
  headers.set("content-security-policy", DOCUMENT_POLICY);
  return new Response(response.body, { status: response.status, statusText: response.statusText, headers });
}

/** A file as a response that streams, or null when there is no regular file. */
export async function readRendererFile(path: string, method: string): Promise<Response | null> {
  let file: FileHandle | null = null;
  try {
    file = await open(path);
    const status = await file.stat();
    if (!status.isFile()) return null;
    const headers = {
      "content-type": CONTENT_TYPES[extname(path).toLowerCase()] ?? "application/octet-stream",
      "content-length": String(status.size),
    };
    if (method.toUpperCase() === "HEAD" || status.size === 0) return new Response(null, { headers });
    const body = streamBody(file.createReadStream({ highWaterMark: 256 * 1024 }));
    // From here on the stream closes the file, also when the page gives up.
    file = null;
    return new Response(body, { headers });
  } catch {
    return null;
  } finally {
    await file?.close();
  }
}
