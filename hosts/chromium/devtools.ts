import type { Protocol } from "devtools-protocol";
import { Signal } from "../../app/core/signal.ts";
import type { DevToolsChannel } from "../../app/platform/devtools.ts";
import type { Browser } from "./browser.ts";
import type { PassingKeys } from "./input.ts";
import type { PagePlace } from "./page.ts";
import type { PageDialogs } from "./page-dialogs.ts";
import type { PageTarget } from "./page-target.ts";
import type { Session } from "./protocol.ts";

/** A session of the shell's own beside the host's: neither hears the other's answers, both hear the page's events. */
export class ChromiumDevTools implements DevToolsChannel {
  readonly message = new Signal<{ method: string; parameters: unknown; sessionId: string | null }>();
  readonly detached = new Signal<{ reason: string }>();
  readonly #browser: Browser;
  readonly #target: PageTarget;
  readonly #keys: PassingKeys;
  readonly #place: PagePlace;
  readonly #secret: string;
  readonly #dialogs: PageDialogs;
  #session: Promise<Session> | null = null;

  constructor(
    browser: Browser,
    target: PageTarget,
    keys: PassingKeys,
    place: PagePlace,
    secret: string,
    dialogs: PageDialogs,
  ) {
    this.#secret = secret;
    this.#dialogs = dialogs;
    this.#keys = keys;
    this.#place = place;
    this.#browser = browser;
    this.#target = target;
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
    const own = await this.#session;
    const session = sessionId === undefined ? own : own.other(sessionId);
    if (method === "Page.handleJavaScriptDialog") {
      const { accept } = parameters as Protocol.Page.HandleJavaScriptDialogRequest;
      this.#dialogs.decided(accept);
    }
    const ask = () => session.forward(method, parameters);
    const answer = await (method === "Page.captureScreenshot" ? this.#place.whileUp(ask) : ask());
    // A key counts as sent when the page has it, and not when the host has held it back.
    if (method === "Input.dispatchKeyEvent") {
      const page = await this.#target.ready;
      await this.#keys.taken(page.session).catch(() => {});
    }
    return answer;
  }

  async #open(): Promise<Session> {
    const session = await this.#target.openSession();
    this.#hear(session, null);
    return session;
  }

  /** A session that the shell opens in this one belongs to the same channel. */
  #hear(session: Session, sessionId: string | null): void {
    let isOurs = false;
    session.all.listen(({ method, params }) => {
      // A question of the application's own script travels as a dialog of the page, and is nobody else's affair.
      if (method === "Page.javascriptDialogOpening") {
        isOurs = (params as Protocol.Page.JavascriptDialogOpeningEvent).message.startsWith(this.#secret);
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
    this.detached.raise({ reason });
  }
}
