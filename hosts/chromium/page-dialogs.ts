import type { Protocol } from "devtools-protocol";
import type { Plain } from "../../app/platform/events.ts";
import type { ChromiumPage } from "./page.ts";
import type { Session } from "./protocol.ts";
import { fromWire } from "./wire.ts";

/** Answers everything for which a page stands still: alerts, questions of the application's scripts, and its own end. */
export class PageDialogs {
  readonly #page: ChromiumPage;
  #takeFromDesk: (() => void) | null = null;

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
    if (dialog.type === "prompt" && dialog.message.startsWith(services.secret)) {
      return this.#question(dialog, reply);
    }
    if (options.dialogs === "off") return reply(false);
    const question = {
      title: `${this.#page.url} says`,
      text: dialog.message,
      field: dialog.type === "prompt" ? (dialog.defaultPrompt ?? "") : undefined,
      isInBrowser: true,
      buttons: dialog.type === "alert" ? [{ label: "OK" }] : [{ label: "OK" }, { label: "Cancel" }],
    };
    this.#takeFromDesk = services.desk.ask(question, (button, field) => reply(button === 0, field));
  }

  /** Whoever answered: the desk, the user in the browser's own box, or a DevTools client. */
  closed(): void {
    this.isOpen = false;
    this.#takeFromDesk?.();
    this.#takeFromDesk = null;
  }

  #question(
    dialog: Protocol.Page.JavascriptDialogOpeningEvent,
    reply: (accept: boolean, text?: string) => void,
  ) {
    const { services, topFrame, questionRule } = this.#page;
    const frame = services.frames.find(dialog.frameId) ?? topFrame;
    const rule = questionRule.answer;
    if (!rule || !frame) return reply(false);
    const value = fromWire(dialog.message.slice(services.secret.length)) as Plain;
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
    const { title, message, detail = "", leaveButton, stayButton } = answer;
    const buttons = [{ label: stayButton }, { label: leaveButton }];
    services.desk.ask({ title, text: `${message}\n\n${detail}`.trim(), buttons }, (button) => {
      answer.answered?.(button === 1);
      reply(button === 1);
    });
  }
}
