import type { Protocol } from "devtools-protocol";
import { Signal } from "../../app/core/signal.ts";
import type { DevToolsChannel } from "../../app/platform/devtools.ts";
import type { Browser } from "./browser.ts";
import type { ChromiumPage } from "./page.ts";
import type { Session } from "./protocol.ts";

/** The ends of a press: when something is dragged, a drop comes in place of the button's release. */
const RELEASES = ["mouseReleased", "drop", "dragCancel"];

/** A session of the shell's own beside the host's: neither hears the other's answers, both hear the page's events. */
export class ChromiumDevTools implements DevToolsChannel {
  readonly message = new Signal<{ method: string; parameters: unknown; sessionId: string | null }>();
  readonly detached = new Signal<{ reason: string }>();
  readonly #browser: Browser;
  readonly #page: ChromiumPage;
  /** The client answers file fields itself. */
  interceptsFiles = false;
  /** The client holds a button of the mouse. */
  holdsButton = false;
  #session: Promise<Session> | null = null;

  constructor(browser: Browser, page: ChromiumPage) {
    this.#browser = browser;
    this.#page = page;
  }

  get isAttached(): boolean {
    return this.#session !== null;
  }

  attach(): void {
    if (this.#session) throw new Error("The page's DevTools are attached already.");
    const session = this.#open();
    this.#session = session;
    session
      .then((opened) => opened.closed.listen(() => this.#end(session, "target closed")))
      .catch((error: Error) => this.#end(session, error.message));
  }

  detach(): void {
    const session = this.#session;
    if (!session) return;
    this.#end(session, "");
    Promise.all([session, this.#browser.connection])
      .then(([{ id }, { browser }]) => browser.command("Target.detachFromTarget", { sessionId: id }))
      .catch(() => {});
  }

  async send(method: string, parameters?: object, sessionId?: string): Promise<unknown> {
    if (!this.#session) throw new Error("The page's DevTools are not attached.");
    const { dialogs, keys, lists, place, target } = this.#page;
    const own = await this.#session;
    const session = sessionId === undefined ? own : own.other(sessionId);
    if (method === "Page.handleJavaScriptDialog") {
      const { accept } = parameters as Protocol.Page.HandleJavaScriptDialogRequest;
      dialogs.decided(accept);
    }
    if (method === "Page.setInterceptFileChooserDialog") {
      this.interceptsFiles = (parameters as Protocol.Page.SetInterceptFileChooserDialogRequest).enabled;
    }
    if (method.startsWith("Input.dispatch")) {
      lists.isUsersPress = false;
      const { type } = parameters as { readonly type: string };
      if (type === "mousePressed") this.holdsButton = true;
      else if (RELEASES.includes(type)) this.holdsButton = false;
    }
    const ask = () => session.forward(method, parameters);
    const answer = await (method === "Page.captureScreenshot" ? place.whileUp(ask) : ask());
    // A key counts as sent when the page has it, and not when the host has held it back.
    if (method === "Input.dispatchKeyEvent") {
      const page = await target.ready;
      await keys.taken(page.session).catch(() => {});
    }
    return answer;
  }

  async #open(): Promise<Session> {
    const session = await this.#page.target.openSession();
    this.#hear(session, null);
    return session;
  }

  /** A session that the shell opens in this one belongs to the same channel. */
  #hear(session: Session, sessionId: string | null): void {
    let isOurs = false;
    session.all.listen(({ method, params }) => {
      // A question of the application's own script travels as a dialog of the page. The users of this channel must not hear of
      // it.
      if (method === "Page.javascriptDialogOpening") {
        isOurs = (params as Protocol.Page.JavascriptDialogOpeningEvent).message.startsWith(
          this.#page.services.secret,
        );
      }
      if (isOurs && method.startsWith("Page.javascriptDialog")) return;
      this.message.raise({ method, parameters: params, sessionId });
    });
    session.on("Target.attachedToTarget", (event) =>
      this.#hear(session.other(event.sessionId), event.sessionId),
    );
  }

  #end(session: Promise<Session>, reason: string): void {
    if (this.#session !== session) return;
    this.#session = null;
    this.interceptsFiles = this.holdsButton = false;
    this.detached.raise({ reason });
  }
}
