import type { BridgeHub } from "../common/bridge-hub.ts";
import type { Boxes } from "./boxes.ts";
import type { Desk } from "./desk.ts";
import type { Frames } from "./frames.ts";
import type { ChromiumMenus } from "./menus.ts";
import type { ChromiumPage } from "./page.ts";
import type { ChromiumTheme } from "./theme.ts";
import type { Words } from "./words.ts";

/** What all pages of one host share. */
export interface PageServices {
  readonly frames: Frames;
  readonly pages: Set<ChromiumPage>;
  readonly bridge: BridgeHub;
  readonly desk: Desk;
  readonly boxes: Boxes;
  readonly menus: ChromiumMenus;
  readonly words: Words;
  readonly theme: ChromiumTheme;
  /** The bundled page script. */
  readonly pageCode: string;
  /** The bundled script that runs among the scripts of strangers' pages. */
  readonly permissionCode: string;
  /** A random name that pages cannot guess. */
  readonly secret: string;
  nextId(): number;
  log(text: string): void;
}
