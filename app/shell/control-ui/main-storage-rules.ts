import { isDesktopRendererUrl } from "../../core/renderer-address.ts";
import type { StorageRules } from "../../platform/storage.ts";

/** The Control UI gets every permission that it asks for, and what it embeds gets none. */
export const mainStorageRules: StorageRules = {
  holdsPermission: ({ name, origin }) => mayUse(name, origin),
  asksPermission: async ({ name, frameUrl }) => mayUse(name, frameUrl),
  // This rule decides nothing, so the user is asked where to save.
  download: () => {},
};

/** The main window's guard opens links to other programs itself. Those that get here are unwanted. */
function mayUse(permission: string, address: string): boolean {
  return permission !== "openExternal" && isDesktopRendererUrl(address);
}
