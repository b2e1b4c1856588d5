import type { Protocol } from "devtools-protocol";
import type { StorageRules } from "../../app/platform/storage.ts";
import type { ChromiumPage } from "./page.ts";
import { addressToBrowser, addressToShell } from "./private-addresses.ts";

/** What the browser lets the host decide about, by its own names and by those of the rules. */
const PERMISSIONS = [
  { browserName: "geolocation", name: "geolocation", mediaType: null },
  { browserName: "notifications", name: "notifications", mediaType: null },
  { browserName: "clipboard-read", name: "clipboard-read", mediaType: null },
  { browserName: "clipboard-write", name: "clipboard-sanitized-write", mediaType: null },
  { browserName: "midi", name: "midi", mediaType: null },
  { browserName: "camera", name: "media", mediaType: "video" },
  { browserName: "microphone", name: "media", mediaType: "audio" },
] as const;

type SetPermission = (command: Protocol.Browser.SetPermissionRequest) => Promise<void>;

/**
 * Tells the browser which permissions a page holds. It goes by the address of the whole page, also for the frames inside,
 * and ends what a page does with a permission that is taken back.
 */
export class StoragePermissions {
  readonly #pages: ReadonlySet<ChromiumPage>;
  readonly #set: SetPermission;

  constructor(pages: ReadonlySet<ChromiumPage>, set: SetPermission) {
    this.#pages = pages;
    this.#set = set;
  }

  /** The whole page is about to load a document from there, whose first script already reads what it may do. */
  async expect(url: string, rules: StorageRules, isMain: boolean): Promise<void> {
    const origin = originOf(url);
    if (!origin) return;
    const commands = PERMISSIONS.map(({ browserName, name, mediaType }) => {
      // Other pages of the same storage may be using it.
      const isHeld = [...this.#pages].some((page) =>
        rules.holdsPermission?.({ page, name, origin: addressToShell(origin), mediaType }),
      );
      // Whoever does not hold it may ask; in the main storage nobody would hear that.
      const setting = isHeld ? "granted" : isMain ? "denied" : "prompt";
      return this.#set({ permission: { name: browserName }, setting, origin });
    });
    await Promise.all(commands);
  }

  /** The application has said yes. */
  async grant(page: ChromiumPage, permission: string, mediaTypes: readonly string[]): Promise<void> {
    const origin = originOf(page.url);
    if (!origin) return;
    const granted = PERMISSIONS.filter(
      ({ name, mediaType }) => name === permission && (!mediaType || mediaTypes.includes(mediaType)),
    );
    const setting = "granted";
    await Promise.all(
      granted.map(({ browserName }) => this.#set({ permission: { name: browserName }, setting, origin })),
    );
  }
}

function originOf(url: string): string | null {
  const browserUrl = addressToBrowser(url);
  return /^https?:/i.test(browserUrl) ? new URL(browserUrl).origin : null;
}
