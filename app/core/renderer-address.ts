/** The addresses of the Control UI: a fixed local origin that guards and sender checks can recognise. */

export const DESKTOP_RENDERER_SCHEME = "pellowmarsh-app";
const DESKTOP_RENDERER_HOST = "desktop";
export const DESKTOP_RENDERER_ORIGIN = `${DESKTOP_RENDERER_SCHEME}://${DESKTOP_RENDERER_HOST}`;
/** The document that the main window loads. */
export const DESKTOP_RENDERER_URL = `${DESKTOP_RENDERER_ORIGIN}/chat/new`;

const DOCUMENT_PATHS = new Set([
  "/",
  "/approvals",
  "/channels",
  "/chat",
  "/chat/new",
  "/config",
  "/cron",
  "/health",
  "/logs",
  "/overview",
  "/sessions",
  "/settings",
  "/setup",
  "/skills",
  "/usage",
]);

/** The parsed address when it lies on the renderer's origin, whatever its path. */
export function parseDesktopRendererUrl(address: string): URL | null {
  const url = URL.canParse(address) ? new URL(address) : null;
  const isOurs =
    url?.protocol === `${DESKTOP_RENDERER_SCHEME}:` &&
    url.hostname === DESKTOP_RENDERER_HOST &&
    url.port === "" &&
    url.username === "" &&
    url.password === "";
  return isOurs ? url : null;
}

export function isDesktopRendererUrl(address: string): boolean {
  return parseDesktopRendererUrl(address) !== null;
}

/** Whether the address is one of the Control UI's pages: the only documents that the main window may go to. */
export function isDesktopRendererDocumentUrl(address: string): boolean {
  const url = parseDesktopRendererUrl(address);
  if (!url) return false;
  const path = url.pathname || "/";
  return DOCUMENT_PATHS.has(path) || /^\/settings\/[^/]+\/?$/.test(path);
}
