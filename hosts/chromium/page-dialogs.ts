import type { Protocol } from "devtools-protocol";
import type { Plain } from "../../app/platform/events.ts";
import type { Answer } from "./boxes.ts";
import type { ChromiumPage } from "./page.ts";
import type { Session } from "./protocol.ts";
import { fromWire } from "./wire.ts";

/** Answers everything for which a page stands still: alerts, questions of the application's scripts, and its own end. */
export class PageDialogs {
  readonly #page: ChromiumPage;
  /** Ends the question that the user sees. */
  #open = new AbortController();
  /** The application waits to hear whether the page is left. */
  #tellLeaving: ((leaves: boolean) => void) | null = null;
  #count = 0;
  #hasBlocked = false;
  #hasTold = false;
  #isContinued = false;

  constructor(page: ChromiumPage) {
    this.#page = page;
  }

  /** A page that stands still for a dialog is not hanging. */
  isOpen = false;

  opened(session: Session, dialog: Protocol.Page.JavascriptDialogOpeningEvent): void {
    this.isOpen = true;
    const { services, options } = this.#page;
    const reply = (accept: boolean, promptText?: string) =>
      session.command("Page.handleJavaScriptDialog", { accept, promptText });
    if (dialog.type === "beforeunload") return this.#leave(reply);
    if (dialog.type === "prompt" && dialog.message === services.secret) {
      return this.#question(dialog, reply);
    }
    if (this.#hasBlocked) this.#tellOfBlocked();
    if (options.dialogs === "off" || this.#hasBlocked) return reply(false);
    // A page that asks again and again would keep the user from everything else.
    const mayBlock = this.#count++ > 0 && typeof options.dialogs === "object";
    const { signal } = this.#open;
    void this.#ask(dialog, mayBlock ? [services.words.blockDialogs] : [], signal).then(
      ({ button, field }) => {
        if (signal.aborted) return;
        this.#hasBlocked = button === (dialog.type === "alert" ? 1 : 2);
        reply(button === 0, field);
      },
    );
  }

  /** The dialog has been answered, by the user, on the desk, or by a DevTools client. */
  closed(isAccepted: boolean): void {
    this.isOpen = false;
    this.withdraw();
    this.decided(isAccepted);
  }

  /** The application hears of it before the page does: the end of a navigation comes faster than the end of its dialog. */
  decided(leaves: boolean): void {
    this.#tellLeaving?.(leaves);
    this.#tellLeaving = null;
  }

  /** Takes the question away from the user. The page still waits, for the answer of a DevTools client. */
  withdraw(): void {
    this.#open.abort();
    this.#open = new AbortController();
  }

  /** The page has another document. If the page has loaded it by itself, the user's decision to block dialogs still holds. */
  hasDocument(isByItself: boolean): void {
    this.#isContinued = isByItself;
    if (!isByItself) this.#beginAgain();
  }

  /** The user has done something in the document, and so taken it as a new one. */
  pressed(): void {
    if (this.#isContinued) this.#beginAgain();
  }

  #beginAgain(): void {
    this.#isContinued = false;
    this.#count = 0;
    this.#hasBlocked = this.#hasTold = false;
  }

  /** Tells the user only once. Otherwise the page could go on with this notice in place of its dialogs. */
  #tellOfBlocked(): void {
    const { options, services, window } = this.#page;
    if (this.#hasTold || typeof options.dialogs !== "object") return;
    this.#hasTold = true;
    void services.boxes.tell(window, options.dialogs.noticeForRepeated, "");
  }

  #question(
    dialog: Protocol.Page.JavascriptDialogOpeningEvent,
    reply: (accept: boolean, text?: string) => void,
  ) {
    const { services, topFrame, questionRule } = this.#page;
    const frame = services.frames.find(dialog.frameId) ?? topFrame;
    const rule = questionRule.answer;
    if (!rule || !frame) return reply(false);
    const value = fromWire(dialog.defaultPrompt ?? "") as Plain;
    rule({ frame, value, reply: (text) => reply(text !== null, text ?? undefined) });
  }

  #leave(reply: (accept: boolean) => void): void {
    const { guard, place, services, unloadRule } = this.#page;
    if (place.kind === "window") {
      const mayLeave = guard.leaving() ?? place.mayClose();
      reply(mayLeave);
      if (!mayLeave) this.#page.beAsked();
      return;
    }
    const answer = unloadRule.answer?.() ?? "stay";
    if (typeof answer === "string") return reply(answer === "leave");
    const { title, message, detail, leaveButton, stayButton } = answer;
    const buttons = { buttons: [stayButton, leaveButton], defaultButton: 0, cancelButton: 0 };
    const question = { kind: "question", title, message, detail, ...buttons } as const;
    this.#tellLeaving = (leaves) => answer.answered?.(leaves);
    const { signal } = this.#open;
    void services.boxes.ask(this.#page.window, question, signal).then(({ button }) => {
      if (signal.aborted) return;
      this.decided(button === 1);
      reply(button === 1);
    });
  }

  /** The browser itself shows the alerts of a window. Those of a view would be seen by nobody, so they get a box. */
  #ask(
    dialog: Protocol.Page.JavascriptDialogOpeningEvent,
    block: readonly string[],
    signal: AbortSignal,
  ): Promise<Answer> {
    const { place, services, url, window } = this.#page;
    const { type, message, defaultPrompt = "" } = dialog;
    const own = type === "alert" ? [services.words.ok] : [services.words.ok, services.words.cancel];
    const labels = [...own, ...block];
    const field = type === "prompt" ? defaultPrompt : undefined;
    const cancelButton = own.length - 1;
    if (place.kind === "view") {
      const buttons = { buttons: labels, defaultButton: 0, cancelButton };
      return services.boxes.ask(window, { kind: "info", title: url, message, field, ...buttons }, signal);
    }
    return new Promise((resolve) => {
      const buttons = labels.map((label) => ({ label }));
      const question = { title: url, text: message, field, buttons, cancelButton };
      const takeFromDesk = services.desk.ask(question, (button, text) => resolve({ button, field: text }));
      signal.addEventListener("abort", takeFromDesk);
    });
  }
}
