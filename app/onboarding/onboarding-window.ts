import { installTextContextMenu } from "../core/text-context-menu.ts";
import { installDesktopZoomShortcuts } from "../core/window-keys.ts";
import type { Platform } from "../platform/platform.ts";
import type { AppWindow } from "../platform/windows.ts";

/** The page's own background, so that no other colour shows before the page does, or while the window grows. */
const LIGHT_GROUND = "#f5f2eb";
const DARK_GROUND = "#151817";

export interface OnboardingWindowOptions {
  readonly title: string;
  readonly icon: string;
  readonly parent: AppWindow | null;
  /** The account service's page for new users: the only address that the page can open, and not in this window. */
  readonly registerUrl: string;
}

/** Makes the set-up window, hidden and without its page. No other document ever gets into it. */
export function createOnboardingWindow(
  { application, fileManager, menus, theme, windows }: Platform,
  { title, icon, parent, registerUrl }: OnboardingWindowOptions,
): AppWindow {
  const window = windows.createWindow({
    size: { width: 1040, height: 820 },
    minimumSize: { width: 900, height: 720 },
    title,
    icon,
    background: theme.isDark ? DARK_GROUND : LIGHT_GROUND,
    ...(parent && { parent }),
    page: { script: "bridge", devTools: true, dialogs: "off", spellCheck: false },
  });
  const { page } = window;
  installTextContextMenu(page, menus);
  // Windows and Linux have no menu to zoom with.
  installDesktopZoomShortcuts(page, application.platform);
  const openRegistration = (url: string) => {
    if (url === registerUrl) fileManager.openLink(url).catch(() => {});
  };
  page.onWindowRequest(({ url }) => {
    openRegistration(url);
    return "refuse";
  });
  page.willNavigate.listen((request) => {
    request.refuse();
    openRegistration(request.url);
  });
  return window;
}
