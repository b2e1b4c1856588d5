/** Files of a folder for a web server: regular ones inside it, never through a link that leads out. */
import { createReadStream, fstatSync, openSync, realpathSync, statSync } from "node:fs";
import { extname, resolve, sep } from "node:path";
import type { Answer } from "../../common/http.ts";

const TYPES: Readonly<Record<string, string>> = {
  ".html": "text/html; charset=utf-8",
  ".htm": "text/html; charset=utf-8",
  ".xhtml": "application/xhtml+xml; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".webp": "image/webp",
  ".ico": "image/x-icon",
  ".woff2": "font/woff2",
  ".wasm": "application/wasm",
  ".txt": "text/plain; charset=utf-8",
  ".md": "text/markdown; charset=utf-8",
};

function contentType(path: string): string {
  return TYPES[extname(path).toLowerCase()] ?? "application/octet-stream";
}

/** The file's own path; null when there is none or the path leads elsewhere. */
export function fileBelow(root: string, path: string): string | null {
  try {
    const folder = realpathSync(root);
    const file = realpathSync(resolve(folder, `.${sep}${path}`));
    return file.startsWith(folder + sep) && statSync(file).isFile() ? file : null;
  } catch {
    return null;
  }
}

/** Answers with the file that an address names, percent-encoded as it is there. */
export function fileAnswer(root: string, encoded: string, headers: Answer["headers"] = {}): Answer | null {
  let path: string;
  try {
    path = decodeURIComponent(encoded);
  } catch {
    return null;
  }
  const file = fileBelow(root, path);
  if (!file) return null;
  const fd = openSync(file, "r");
  return {
    status: 200,
    headers: { "content-type": contentType(file), "content-length": fstatSync(fd).size, ...headers },
    body: createReadStream(file, { fd }),
  };
}
