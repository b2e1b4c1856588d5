import type { MenuCommand, MenuEntry, Menus } from "../../app/platform/menus.ts";
import type { Frame } from "../../app/platform/pages.ts";
import type { AppWindow } from "../../app/platform/windows.ts";
import type { Desk, DeskQuestion } from "./desk.ts";
import type { ChromiumPage } from "./page.ts";

/** The engine's names of what a menu's editing commands do. */
const EDITING: Partial<Record<MenuCommand, string>> = {
  undo: "Undo",
  redo: "Redo",
  cut: "Cut",
  copy: "Copy",
  paste: "Paste",
  pasteAndMatchStyle: "PasteAndMatchStyle",
  delete: "Delete",
  selectAll: "SelectAll",
};

export interface MenusDeps {
  readonly desk: Desk;
  readonly focusedPage: () => ChromiumPage | null;
  readonly quit: () => void;
}

interface Choice {
  readonly label: string;
  readonly isEnabled: boolean;
  readonly run: () => void;
}

/** Menus lie on the desk as rows of buttons. */
export class ChromiumMenus implements Menus {
  readonly #deps: MenusDeps;
  #removeMenu: () => void = () => {};
  #removePopUp: () => void = () => {};

  constructor(deps: MenusDeps) {
    this.#deps = deps;
  }

  setApplicationMenu(entries: readonly MenuEntry[] | null): void {
    this.#removeMenu();
    this.#removeMenu = () => {};
    if (!entries) return;
    const choices = this.#choices(entries, this.#deps.focusedPage);
    this.#removeMenu = this.#deps.desk.offer(describe("Application menu", choices), (button) =>
      choices[button]?.run(),
    );
  }

  popUpMenu(entries: readonly MenuEntry[], window: AppWindow, _frame: Frame | null): void {
    if (window.isDestroyed) return;
    // Only one menu can be open, and answering on the desk takes the keyboard away from the page.
    this.#removePopUp();
    const page = this.#deps.focusedPage();
    const choices = this.#choices(entries, () => page);
    const close = { label: "Close the menu", isEnabled: true, run: () => {} };
    this.#removePopUp = this.#deps.desk.ask(describe("Menu", [...choices, close]), (button) =>
      choices[button]?.run(),
    );
  }

  #choices(entries: readonly MenuEntry[], page: () => ChromiumPage | null, above = ""): readonly Choice[] {
    return entries.flatMap((entry): readonly Choice[] => {
      if (entry.kind === "separator") return [];
      if (entry.kind === "submenu") return this.#choices(entry.entries, page, `${above}${entry.label} › `);
      const isEnabled = entry.enabled ?? true;
      if (entry.kind === "action") {
        return [{ label: above + entry.label, isEnabled, run: () => entry.run() }];
      }
      return [{ label: above + entry.command, isEnabled, run: () => this.#run(entry.command, page()) }];
    });
  }

  #run(command: MenuCommand, page: ChromiumPage | null): void {
    const editing = EDITING[command];
    if (command === "quit") this.#deps.quit();
    else if (!page) return;
    else if (editing) page.command("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [editing] });
    else if (command === "resetZoom") page.zoom = 1;
    else if (command === "zoomIn") page.zoom *= 1.2;
    else if (command === "zoomOut") page.zoom /= 1.2;
    // The others are about windows and panels that the browser leaves to its own buttons.
  }
}

function describe(title: string, choices: readonly Choice[]): DeskQuestion {
  return { title, text: "", buttons: choices.map(({ label, isEnabled }) => ({ label, isEnabled })) };
}
