import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { isAbsolute, join, sep } from "node:path";
import type { Dialogs, FileFilter, Question } from "../../app/platform/dialogs.ts";
import type { AppWindow } from "../../app/platform/windows.ts";
import type { Boxes } from "./boxes.ts";
import type { Desk } from "./desk.ts";
import type { Words } from "./words.ts";

export interface DialogsDeps {
  readonly desk: Desk;
  readonly boxes: Boxes;
  readonly words: Words;
  readonly downloadsDir: string;
  /** Whether a box would be seen. */
  hasScreen(): boolean;
}

export class ChromiumDialogs implements Dialogs {
  readonly #deps: DialogsDeps;

  constructor(deps: DialogsDeps) {
    this.#deps = deps;
  }

  /** Before there is a browser only the terminal can show it. */
  async showErrorBox(title: string, text: string): Promise<void> {
    const { boxes, desk, hasScreen } = this.#deps;
    desk.note("errorBox", `${title}\n${text}`);
    console.error(`${title}\n${text}`);
    if (hasScreen()) await boxes.tell(null, title, text, "error");
  }

  async askUser(window: AppWindow | null, question: Question): Promise<number> {
    return (await this.#deps.boxes.ask(window, question)).button;
  }

  async chooseSavePath(
    window: AppWindow | null,
    {
      suggested,
      filter,
      title = "",
    }: { readonly suggested: string; readonly filter?: FileFilter; readonly title?: string },
  ): Promise<string | null> {
    const { boxes, downloadsDir, words } = this.#deps;
    // Not every home has such a folder, and a file in a missing one would only be refused.
    const folder = existsSync(downloadsDir) ? downloadsDir : homedir();
    const path = isAbsolute(suggested) ? suggested : join(folder, suggested);
    const wish = { wants: "save", endings: filter?.extensions ?? [] } as const;
    const [chosen = null] = await boxes.choose(window, { title: title || words.saveAs, path, ...wish });
    return chosen;
  }

  choosePaths(
    window: AppWindow | null,
    {
      title = this.#deps.words.open,
      kind,
      startFolder = homedir(),
    }: { readonly title?: string; readonly kind: "files" | "folder"; readonly startFolder?: string },
  ): Promise<readonly string[]> {
    return this.#deps.boxes.choose(window, { title, path: join(startFolder, sep), wants: kind, endings: [] });
  }
}
