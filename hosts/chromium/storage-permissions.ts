import type { Protocol } from "devtools-protocol";
import type { StorageRules } from "../../app/platform/storage.ts";
import type { ChromiumFrame } from "./frames.ts";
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

type Permission = (typeof PERMISSIONS)[number];

/** What the application has allowed a frame. The browser allows it to the whole page around it. */
interface Grant {
  readonly frame: ChromiumFrame;
  readonly permission: Permission;
  /** The origin of the whole page. */
  readonly origin: string;
}

interface StoragePermissionsDeps {
  readonly pages: ReadonlySet<ChromiumPage>;
  rules(): StorageRules | null;
  /** In the main storage, the host doesn't hear what a page asks the user for, so the browser must refuse it. */
  isMain(): boolean;
  set(command: Protocol.Browser.SetPermissionRequest): Promise<void>;
}

/**
 * Tells the browser which permissions a page holds. The browser goes by the address of the whole page, also for the frames
 * inside; there, the host's scripts in the page tell the two apart. When a permission is taken back, the browser ends what the
 * page does with it.
 */
export class StoragePermissions {
  readonly #deps: StoragePermissionsDeps;
  #grants: readonly Grant[] = [];

  constructor(deps: StoragePermissionsDeps) {
    this.#deps = deps;
  }

  /** The whole page is about to load a document from there, whose first script already reads what it may do. */
  async expect(url: string): Promise<void> {
    const origin = originOf(url);
    if (origin && this.#deps.rules()) await this.#tell(origin, PERMISSIONS);
  }

  /** The application has said yes. */
  async grant(frame: ChromiumFrame, name: string, mediaTypes: readonly string[]): Promise<void> {
    const origin = originOf(frame.page.url);
    if (!origin) return;
    const granted = PERMISSIONS.filter(
      (one) => one.name === name && (!one.mediaType || mediaTypes.includes(one.mediaType)),
    );
    this.#grants = [...this.#grants, ...granted.map((permission) => ({ frame, permission, origin }))];
    await this.#tell(origin, granted);
  }

  /** The frame has another document, or has gone. What it was allowed ends with it, unless the page holds it by itself. */
  left(frame: ChromiumFrame): void {
    const ended = this.#grants.filter((grant) => grant.frame.isIn(frame));
    if (ended.length === 0) return;
    this.#grants = this.#grants.filter((grant) => !ended.includes(grant));
    for (const { origin, permission } of ended) void this.#tell(origin, [permission]);
  }

  async #tell(origin: string, permissions: readonly Permission[]): Promise<void> {
    const commands = permissions.map((permission) => {
      const setting = this.#isHeld(origin, permission)
        ? "granted"
        : this.#deps.isMain()
          ? "denied"
          : "prompt";
      return this.#deps.set({ permission: { name: permission.browserName }, setting, origin });
    });
    await Promise.all(commands);
  }

  #isHeld(origin: string, permission: Permission): boolean {
    const { name, mediaType } = permission;
    const { pages, rules } = this.#deps;
    // Other pages of the same storage may be using it.
    return (
      this.#grants.some((grant) => grant.origin === origin && grant.permission === permission) ||
      [...pages].some((page) =>
        rules()?.holdsPermission?.({ page, name, origin: addressToShell(origin), mediaType }),
      )
    );
  }
}

function originOf(url: string): string | null {
  const browserUrl = addressToBrowser(url);
  return /^https?:/i.test(browserUrl) ? new URL(browserUrl).origin : null;
}
