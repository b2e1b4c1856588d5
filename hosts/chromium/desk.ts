import { Signal } from "../../app/core/signal.ts";
import type { DeskEntry } from "./small-wire.ts";

export interface DeskQuestion {
  readonly title: string;
  readonly text: string;
  /** What a text field holds at first, for a path or an answer. */
  readonly field?: string;
  readonly buttons: readonly { readonly label: string; readonly isEnabled?: boolean }[];
  /** The button that counts when the question is closed without an answer. */
  readonly cancelButton: number;
}

/** Something that waits for an answer on the desk. */
export interface DeskItem extends DeskQuestion {
  /** Presses the button with this label, after writing into the text field. */
  press(label: string, field?: string): void;
}

/** What the application has asked of the desktop, in order. */
export interface DeskRecord {
  readonly what: "errorBox" | "openLink" | "openPath" | "revealPath" | "copyText";
  readonly text: string;
}

/**
 * Knows what the application asks of the desktop: it keeps what was asked for, and lets a test (by call) or a developer
 * (in the desk's window) answer, beside the user who answers on the screen.
 */
export class Desk {
  readonly records: DeskRecord[] = [];
  readonly changed = new Signal<void>();

  /** What else can happen on a desktop. */
  readonly activated = new Signal<void>();
  readonly suspended = new Signal<void>();
  readonly resumed = new Signal<void>();
  readonly sessionEndAsked = new Signal<void>();
  readonly sessionEnding = new Signal<void>();

  readonly #waiting = new Map<number, { question: DeskQuestion; isLasting: boolean; answer: Answer }>();
  #lastItem = 0;

  constructor() {
    const events = [
      ["Suspend", this.suspended],
      ["Resume", this.resumed],
      ["Activate", this.activated],
      ["Ask to end the session", this.sessionEndAsked],
      ["End the session", this.sessionEnding],
    ] as const;
    this.offer(
      { title: "System", text: "", buttons: events.map(([label]) => ({ label })), cancelButton: -1 },
      (button) => events[button]?.[1].raise(),
    );
  }

  /** Everything that waits for an answer, oldest first. */
  get waiting(): readonly DeskItem[] {
    return [...this.#waiting].filter(([, { isLasting }]) => !isLasting).map(([item]) => this.#item(item));
  }

  /** Answers how to take the question back. */
  ask(question: DeskQuestion, answer: Answer): () => void {
    return this.#add(question, false, answer);
  }

  /** Something that may be used any number of times, such as the application's menu. */
  offer(question: DeskQuestion, answer: Answer): () => void {
    return this.#add(question, true, answer);
  }

  note(what: DeskRecord["what"], text: string): void {
    this.records.push({ what, text });
  }

  press(item: number, button: number, field: string): void {
    const card = this.#waiting.get(item);
    if (!card) return;
    if (!card.isLasting) this.#remove(item);
    card.answer(button, field);
  }

  get entries(): readonly DeskEntry[] {
    return [...this.#waiting].map(([item, { question }]) => ({
      item,
      title: question.title,
      text: question.text,
      field: question.field ?? null,
      buttons: question.buttons.map(({ label, isEnabled = true }) => ({ label, isEnabled })),
    }));
  }

  cancelAll(): void {
    for (const [item, { question, isLasting }] of [...this.#waiting]) {
      if (!isLasting) this.press(item, question.cancelButton, "");
    }
  }

  #add(question: DeskQuestion, isLasting: boolean, answer: Answer): () => void {
    const item = ++this.#lastItem;
    this.#waiting.set(item, { question, isLasting, answer });
    this.changed.raise();
    return () => this.#remove(item);
  }

  #remove(item: number): void {
    if (this.#waiting.delete(item)) this.changed.raise();
  }

  #item(item: number): DeskItem {
    const question = this.#waiting.get(item)?.question ?? {
      title: "",
      text: "",
      buttons: [],
      cancelButton: -1,
    };
    return {
      ...question,
      press: (label, field = question.field ?? "") => {
        const button = question.buttons.findIndex((one) => one.label === label);
        if (button < 0) throw new Error(`"${question.title}" has no button "${label}".`);
        this.press(item, button, field);
      },
    };
  }
}

type Answer = (button: number, field: string) => void;
