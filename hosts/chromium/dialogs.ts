import { delimiter } from "node:path";
import type { Dialogs, FileFilter, Question } from "../../app/platform/dialogs.ts";
import type { AppWindow } from "../../app/platform/windows.ts";
import type { Desk } from "./desk.ts";

/** Message boxes and file dialogs lie on the desk until somebody answers. */
export class ChromiumDialogs implements Dialogs {
  readonly #desk: Desk;

  constructor(desk: Desk) {
    this.#desk = desk;
  }

  async showErrorBox(title: string, text: string): Promise<void> {
    this.#desk.note("errorBox", `${title}\n${text}`);
    process.stderr.write(`${title}\n${text}\n`);
  }

  askUser(_window: AppWindow | null, question: Question): Promise<number> {
    const { title, message, detail, buttons } = question;
    const text = detail ? `${message}\n\n${detail}` : message;
    return new Promise((resolve) =>
      this.#desk.ask({ title, text, buttons: buttons.map((label) => ({ label })) }, resolve),
    );
  }

  chooseSavePath(
    _window: AppWindow,
    { suggested, filter }: { readonly suggested: string; readonly filter?: FileFilter },
  ): Promise<string | null> {
    const text = filter ? `${filter.name}: ${filter.extensions.join(", ")}` : "";
    const buttons = [{ label: "Save" }, { label: "Cancel" }];
    return new Promise((resolve) =>
      this.#desk.ask({ title: "Save as", text, field: suggested, buttons }, (button, path) =>
        resolve(button === 0 && path ? path : null),
      ),
    );
  }

  choosePaths(
    _window: AppWindow | null,
    {
      title,
      kind,
      startFolder = "",
    }: { readonly title: string; readonly kind: "files" | "folder"; readonly startFolder?: string },
  ): Promise<readonly string[]> {
    const text = kind === "files" ? `Paths, with "${delimiter}" between them` : "The path of a folder";
    const buttons = [{ label: "Open" }, { label: "Cancel" }];
    return new Promise((resolve) =>
      this.#desk.ask({ title, text, field: startFolder, buttons }, (button, paths) =>
        resolve(button === 0 ? paths.split(kind === "files" ? delimiter : "\0").filter(Boolean) : []),
      ),
    );
  }
}
