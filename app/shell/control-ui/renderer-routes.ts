import { resolve, sep } from "node:path";
import { parseDesktopRendererUrl } from "../../core/renderer-address.ts";

/** The single-page entry, which answers every client route of the Control UI. */
const DESKTOP_RENDERER_ENTRY = "desktop.html";

export type DesktopRendererRoute =
  | { readonly kind: "reject" }
  | { readonly kind: "gateway"; readonly pathAndQuery: string }
  | { readonly kind: "file"; readonly relativePath: string }
  | { readonly kind: "spa"; readonly relativePath: typeof DESKTOP_RENDERER_ENTRY };

const REJECT = { kind: "reject" } as const;
const SINGLE_FILES = ["/pellowmarsh-mark.png", "/desktop.html", "/webui-artifact-manifest.json"];

const isDotSegment = (segment: string) => segment === "." || segment === "..";

/** Where a request of the Control UI goes. The base path is the one under which an owned gateway mounts its own copy. */
export function routeDesktopRendererRequest(
  address: string,
  method = "GET",
  basePath = "",
): DesktopRendererRoute {
  const url = parseDesktopRendererUrl(address);
  if (!url) return REJECT;
  const path = url.pathname || "/";
  if (path === "/api" || path.startsWith("/api/"))
    return { kind: "gateway", pathAndQuery: path + url.search };

  const isRead = ["GET", "HEAD"].includes(method.toUpperCase());
  if (path.startsWith("/static/img/")) {
    return isRead && isSafeBasePath(basePath)
      ? { kind: "gateway", pathAndQuery: basePath + path + url.search }
      : REJECT;
  }
  const decoded = isRead ? decodePath(path) : null;
  if (decoded === null) return REJECT;
  if (decoded.startsWith("/static/dist/")) {
    return { kind: "file", relativePath: decoded.slice("/static/dist/".length) };
  }
  if (decoded.startsWith("/assets/") || SINGLE_FILES.includes(decoded)) {
    return { kind: "file", relativePath: decoded.slice(1) };
  }
  return { kind: "spa", relativePath: DESKTOP_RENDERER_ENTRY };
}

/**
 * The base path comes from a configuration that the user edits, and becomes part of an address that carries the owner's token.
 */
function isSafeBasePath(basePath: string): boolean {
  if (basePath === "") return true;
  // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what must not pass.
  if (!basePath.startsWith("/") || /[\\?#%\u0000-\u0020]/.test(basePath)) return false;
  return basePath
    .slice(1)
    .split("/")
    .every((segment) => segment !== "" && !isDotSegment(segment));
}

/** The path as a file system would read it, or null when it could lead out of its folder. */
function decodePath(path: string): string | null {
  try {
    const decoded = decodeURIComponent(path);
    const isUnsafe =
      decoded.includes("\0") || decoded.includes("\\") || decoded.split("/").some(isDotSegment);
    return isUnsafe ? null : decoded;
  } catch {
    return null;
  }
}

/** The absolute path of a file under the root, or null when it would leave the root. */
export function resolveDesktopRendererFile(root: string, relativePath: string): string | null {
  const base = resolve(root);
  const candidate = resolve(base, relativePath);
  return candidate === base || candidate.startsWith(base.endsWith(sep) ? base : base + sep)
    ? candidate
    : null;
}
