import { isDesktopRendererUrl } from "../../core/renderer-address.ts";
import type { StorageRules } from "../../platform/storage.ts";

/** The Control UI gets every permission that it asks for, and what it embeds gets none. */
export const mainStorageRules: StorageRules = {
  holdsPermission: ({ name, origin }) => mayUse(name, origin),
  asksPermission: async ({ name, frameUrl }) => mayUse(name, frameUrl),
  // Without a word about it, the user is asked where to save.
  download: () => {},
};

/** Links to other programs never come this far when they are wanted: the main window's guard opens them itself. */
function mayUse(permission: string, address: string): boolean {
  return permission !== "openExternal" && isDesktopRendererUrl(address);
}
