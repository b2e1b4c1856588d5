import { basename, delimiter } from "node:path";
import type { Question } from "../../app/platform/dialogs.ts";
import type { Size } from "../../app/platform/events.ts";
import type { AppWindow } from "../../app/platform/windows.ts";
import type { Desk, DeskQuestion } from "./desk.ts";
import { judgeChoice, listFolder, splitPath, type Wish } from "./folders.ts";
import { SmallWindow, type SmallWindowsDeps } from "./small-window.ts";
import type { Card, FromSmallWindow, ToSmallWindow } from "./small-wire.ts";
import { ChromiumWindow } from "./window.ts";
import type { Words } from "./words.ts";

export interface BoxesDeps extends SmallWindowsDeps {
  readonly desk: Desk;
  readonly words: Words;
  /** Whether a running download will put its file there. */
  isPromised(path: string): boolean;
}

export interface Answer {
  readonly button: number;
  /** What stood in the text field, if there was one. */
  readonly field: string;
}

const BOX: Size = { width: 480, height: 190 };
const CHOOSER: Size = { width: 620, height: 480 };

/**
 * Everything that the user has to be asked. Each question gets a small window over the window that it is about, else in the
 * middle of the screen. It also lies on the desk, where a test or a developer may answer first.
 */
export class Boxes {
  readonly #deps: BoxesDeps;

  constructor(deps: BoxesDeps) {
    this.#deps = deps;
  }

  /** When the box is closed, also by the signal, that counts as its `cancelButton`. */
  ask(
    over: AppWindow | null,
    question: Question & { readonly field?: string },
    signal?: AbortSignal,
  ): Promise<Answer> {
    const { title, message, detail, field, buttons, cancelButton } = question;
    const text = [message, detail].filter(Boolean).join("\n\n");
    const onDesk = { title, text, field, buttons: buttons.map((label) => ({ label })), cancelButton };
    return new Promise((resolve) => {
      const window = this.#open(over, BOX, { look: "box", ...question }, onDesk, resolve);
      signal?.addEventListener("abort", () => window.close());
    });
  }

  /** Shows something that only has to be read. */
  async tell(
    over: AppWindow | null,
    message: string,
    detail: string,
    kind: Question["kind"] = "info",
  ): Promise<void> {
    const button = { buttons: [this.#deps.words.ok], defaultButton: 0, cancelButton: 0 };
    await this.ask(over, { kind, title: "Pellowmarsh", message, detail, ...button });
  }

  /** Answers no path when the user cancels. */
  choose(
    over: AppWindow | null,
    wish: Wish & { readonly title: string; readonly path: string },
    signal?: AbortSignal,
  ): Promise<readonly string[]> {
    const { title, path, wants, endings } = wish;
    const { words } = this.#deps;
    const buttons = [wants === "save" ? words.save : words.open, words.cancel] as const;
    const hint = endings.map((ending) => `*.${ending}`).join(", ");
    const onDesk = {
      title,
      text: hint,
      field: path,
      buttons: buttons.map((label) => ({ label })),
      cancelButton: 1,
    };
    return new Promise((resolve) => {
      const card: Card = { look: "chooser", title, hint, path, wants, words, buttons };
      const answered = ({ button, field }: Answer) =>
        resolve(button === 0 ? field.split(wants === "files" ? delimiter : "\0").filter(Boolean) : []);
      const window = this.#open(over, CHOOSER, card, onDesk, answered, async (message) => {
        if (message.kind === "typed") return window.tell(await this.#list(message.text, wish));
        if (message.kind !== "choose") return;
        const reply = await this.#judge(message.paths, message.isSure, wish);
        if (reply.kind !== "made") return window.tell(reply);
        resolve(reply.paths);
        window.close();
      });
      signal?.addEventListener("abort", () => window.close());
    });
  }

  /** `field` is the new text of the path's field. With null, the field changes only if its text has ".." in it. */
  async #list(typed: string, wish: Wish, field: string | null = null): Promise<ToSmallWindow> {
    const { folder, name } = splitPath(typed);
    const hasSteps = /(^|[\\/])\.\.[\\/]/.test(typed);
    try {
      const listing = await listFolder(field ?? typed, wish);
      return { kind: "listing", listing, typed, field: field ?? (hasSteps ? folder + name : null) };
    } catch {
      return { kind: "listing", listing: { folder, entries: [], more: 0 }, typed, field };
    }
  }

  async #judge(typed: readonly string[], isSure: boolean, wish: Wish) {
    const choice = await judgeChoice(typed, wish, this.#deps.isPromised);
    if (choice.is === "made") return { kind: "made", paths: choice.paths } as const;
    const { is, path } = choice;
    if (is === "folder") return this.#list(typed[0] ?? "", wish, path);
    if (is === "there already" && isSure) return { kind: "made", paths: [path] } as const;
    if (is === "there already") return this.#problem("thereAlready", path, this.#deps.words.replace);
    if (is === "too long") return this.#problem("tooLong", path);
    return this.#problem(is === "missing" ? "missing" : "noFolder", path);
  }

  #problem(
    word: "missing" | "noFolder" | "thereAlready" | "tooLong",
    path: string,
    goOn: string | null = null,
  ): Extract<ToSmallWindow, { kind: "problem" }> {
    return { kind: "problem", text: this.#deps.words[word].replace("{name}", basename(path) || path), goOn };
  }

  /** `answered` may be called again when the window closes after its answer; only the first time counts. */
  #open(
    over: AppWindow | null,
    size: Size,
    card: Card,
    onDesk: DeskQuestion,
    answered: (answer: Answer) => void,
    heard: (message: FromSmallWindow) => void = () => {},
  ): SmallWindow {
    const answer = (given: Answer) => {
      answered(given);
      window.close();
    };
    const takeFromDesk = this.#deps.desk.ask(onDesk, (button, field) => answer({ button, field }));
    const window = new SmallWindow(this.#deps, {
      card,
      size,
      over: over instanceof ChromiumWindow && !over.isDestroyed ? over : null,
      heard: (message) => (message.kind === "answer" ? answer(message) : heard(message)),
      closed: () => {
        takeFromDesk();
        answered({ button: onDesk.cancelButton, field: "" });
      },
    });
    return window;
  }
}
