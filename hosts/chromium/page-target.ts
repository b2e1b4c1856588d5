import { randomUUID } from "node:crypto";
import type { Protocol } from "devtools-protocol";
import type { PageScript } from "../../app/platform/pages.ts";
import type { Browser, Target } from "./browser.ts";
import { readBytes } from "./page-objects.ts";
import type { Command, ParametersOf, Session } from "./protocol.ts";
import { type FromPage, fromWire, type PageSetup, type ToPage, toWire } from "./wire.ts";

/** Otherwise the browser would send along what a page uploads. That can be more than fits into one text. */
const WITHOUT_BODIES = { maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 1 };

const TWO_FRAMES = "new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(() => done())))";

/** A document in which the host's script runs. */
export interface HostContext {
  readonly session: Session;
  readonly id: number;
  readonly frameId: string;
}

export interface PageTargetOptions {
  readonly browser: Browser;
  readonly target: Promise<Target>;
  /** The bundled page script. */
  readonly code: string;
  readonly secret: string;
  readonly script: PageScript | null;
  /** For pages of strangers: what runs among their scripts. */
  readonly permissionCode: string | null;
  readonly place: PageSetup["place"];
  /** Sent to every new page before its first document. */
  first(session: Session): readonly unknown[];
  /** Called for the page's own session and for that of each frame in another process, before anything happens there. */
  watch(session: Session): void;
  watchWorker(session: Session): void;
  /** Large buffers in the message are empty until `rest` has settled. */
  receive(message: FromPage, context: HostContext, rest: Promise<unknown> | null): void;
}

/**
 * The browser's end of one page: its sessions, and the host's script in its documents. Commands wait until the page is
 * prepared, and keep their order.
 */
export class PageTarget {
  readonly ready: Promise<Target>;
  readonly #options: PageTargetOptions;
  readonly #contexts = new Map<string, HostContext>();
  #window: Promise<number> | null = null;

  constructor(options: PageTargetOptions) {
    this.#options = options;
    this.ready = options.target.then(async (target) => {
      await this.#prepare(target.session, true);
      return target;
    });
    this.ready.catch(() => {});
  }

  command<M extends Command>(method: M, ...params: ParametersOf<M>): void {
    this.ready.then(({ session }) => session.command(method, ...params)).catch(() => {});
  }

  /** Gives up what the page is loading. */
  stop(): void {
    this.#options.target.then(({ session }) => session.command("Page.stopLoading")).catch(() => {});
  }

  /** Closes the page without asking it: it may still wait for its first document, and answer nothing. */
  close(): void {
    this.#options.target
      .then(async ({ id }) => {
        const { browser } = await this.#options.browser.connection;
        browser.command("Target.closeTarget", { targetId: id });
      })
      .catch(() => {});
  }

  /** Moves or sizes the page's window, or minimises it. */
  move(bounds: Protocol.Browser.Bounds): void {
    void this.inWindow((browser, windowId) => browser.send("Browser.setWindowBounds", { windowId, bounds }));
  }

  /** Gives the browser's window of this page something to do. */
  async inWindow(act: (browser: Session, windowId: number) => Promise<void>): Promise<void> {
    try {
      const [{ browser }, windowId] = await Promise.all([this.#options.browser.connection, this.#windowId()]);
      await act(browser, windowId);
    } catch {
      // The window may be gone by now. Nothing else can fail in these few commands.
    }
  }

  async windowState(): Promise<Protocol.Browser.WindowState | undefined> {
    const { browser } = await this.#options.browser.connection;
    const { bounds } = await browser.send("Browser.getWindowBounds", { windowId: await this.#windowId() });
    return bounds.windowState;
  }

  /**
   * Asks for a picture again where the browser would never answer. When the page gets another document, the browser forgets the
   * question. And a page behind another tab gives its picture out only when it paints once more. At rest, it does that for
   * nothing but the next question.
   */
  async painted<T>(takePicture: () => Promise<T>, isBehind = false): Promise<T> {
    const { id, session } = await this.ready;
    let isTaken = false;
    let stop = () => {};
    try {
      return await new Promise<T>((resolve, reject) => {
        const ask = () => {
          takePicture().then(resolve, reject);
          if (!isBehind) return;
          const where = { contextId: this.contextOf(id)?.id, awaitPromise: true };
          session
            .send("Runtime.evaluate", { expression: TWO_FRAMES, ...where })
            .then(() => isTaken || ask())
            // The page has another document by now, or has gone.
            .catch(() => {});
        };
        stop = session.all.listen(({ method, params }) => {
          if (method !== "Page.frameNavigated") return;
          if (!(params as Protocol.Page.FrameNavigatedEvent).frame.parentId) ask();
        });
        ask();
      });
    } finally {
      isTaken = true;
      stop();
    }
  }

  /** The message is dropped when the host's script doesn't run in the frame's document. */
  tell(frameId: string, message: ToPage): void {
    const context = this.contextOf(frameId);
    if (context) this.tellContext(context, message);
  }

  tellContext(context: HostContext, message: ToPage): void {
    context.session.command("Runtime.callFunctionOn", {
      functionDeclaration: "function (text) { hostReceive(text) }",
      executionContextId: context.id,
      arguments: [{ value: toWire(message) }],
    });
  }

  contextOf(frameId: string): HostContext | null {
    return [...this.#contexts.values()].findLast((context) => context.frameId === frameId) ?? null;
  }

  /** Those of all frames that have a document. */
  get contexts(): readonly HostContext[] {
    const latest = new Map([...this.#contexts.values()].map((context) => [context.frameId, context]));
    return [...latest.values()];
  }

  /** Another channel to the page, which hears nothing of what is asked on the others. */
  async openSession(): Promise<Session> {
    const { id } = await this.ready;
    const { browser } = await this.#options.browser.connection;
    const { sessionId } = await browser.send("Target.attachToTarget", { targetId: id, flatten: true });
    return browser.other(sessionId);
  }

  #windowId(): Promise<number> {
    this.#window ??= this.ready.then(async ({ id }) => {
      const { browser } = await this.#options.browser.connection;
      return (await browser.send("Browser.getWindowForTarget", { targetId: id })).windowId;
    });
    return this.#window;
  }

  async #prepare(session: Session, isWhole: boolean): Promise<void> {
    const { script, place, secret, permissionCode, first, watch, watchWorker } = this.#options;
    this.#followContexts(session);
    watch(session);
    session.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      const inner = session.other(sessionId);
      if (targetInfo.type === "worker") {
        watchWorker(inner);
        inner.command("Network.enable", WITHOUT_BODIES);
        return inner.command("Runtime.runIfWaitingForDebugger");
      }
      this.#prepare(inner, false).catch((error: Error) => inner.failed("A frame", error));
    });
    const permissionLine = permissionCode === null ? null : randomUUID();
    const setup: PageSetup = { world: "host", secret, script, place, permissionLine };
    const runFirst = (own: PageSetup, worldName?: string) =>
      session.send("Page.addScriptToEvaluateOnNewDocument", { worldName, source: this.#source(own) });
    // A navigation before the last answer would miss scripts and events.
    await Promise.all([
      session.send("Page.enable"),
      session.send("Runtime.enable"),
      session.send("Network.enable", WITHOUT_BODIES),
      session.send("Log.enable"),
      session.send("Runtime.addBinding", { name: "hostCall", executionContextName: "host" }),
      runFirst(setup, "host"),
      // The script "bridge" runs in the top frame only, and the others in every frame.
      script && (isWhole || script !== "bridge") && runFirst({ ...setup, world: "page" }),
      permissionLine &&
        session.send("Page.addScriptToEvaluateOnNewDocument", {
          source: `(() => { const permissionLine = "${permissionLine}";\n${permissionCode}\n})()`,
        }),
      session.send("Target.setAutoAttach", {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        // The browser holds workers even when they aren't in this list, and only a session can let them run.
        filter: [{ type: "iframe" }, { type: "worker" }],
      }),
      ...(isWhole ? first(session) : []),
      session.send("Runtime.runIfWaitingForDebugger"),
    ]);
  }

  #source(setup: PageSetup): string {
    return `(() => { const hostSetup = ${JSON.stringify(setup)};\n${this.#options.code}\n})()`;
  }

  #followContexts(session: Session): void {
    const keyOf = (id: number) => `${session.id} ${id}`;
    session.on("Runtime.executionContextCreated", ({ context: { id, name, auxData } }) => {
      if (name === "host" && auxData?.frameId) {
        this.#contexts.set(keyOf(id), { session, id, frameId: auxData.frameId });
      }
    });
    session.on("Runtime.executionContextDestroyed", ({ executionContextId }) =>
      this.#contexts.delete(keyOf(executionContextId)),
    );
    const forget = () => {
      for (const [key, context] of this.#contexts)
        if (context.session === session) this.#contexts.delete(key);
    };
    session.on("Runtime.executionContextsCleared", forget);
    session.closed.listen(forget);
    session.on("Runtime.bindingCalled", ({ payload, executionContextId }) => {
      const context = this.#contexts.get(keyOf(executionContextId));
      // Only the host's own script holds the other end.
      if (!context) return;
      const parts: Promise<void>[] = [];
      const message = fromWire(payload, (id, size) => {
        const bytes = new Uint8Array(size);
        parts.push(readBytes(context, id, bytes));
        return bytes;
      }) as FromPage;
      this.#options.receive(message, context, parts.length > 0 ? Promise.all(parts) : null);
    });
  }
}
