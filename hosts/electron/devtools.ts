import type { WebContents } from "electron";
import { inTime, systemClock } from "../../app/core/clock.ts";
import { Signal } from "../../app/core/signal.ts";
import type { DevToolsChannel } from "../../app/platform/devtools.ts";
import { goneError } from "../common/gone.ts";

/** A page that is awake answers in a few milliseconds. */
const ANSWER_MS = 500;
/** How long a page may take over its input. If the user has left the page meanwhile, the engine never answers. */
const INPUT_MS = 10_000;
/** How much later a page may still tell what the input has written. */
const ECHO_MS = 300;

export class ElectronDevTools implements DevToolsChannel {
  readonly message = new Signal<{
    readonly method: string;
    readonly parameters: unknown;
    readonly sessionId: string | null;
  }>();
  readonly detached = new Signal<{ readonly reason: string }>();
  readonly #contents: WebContents;
  #writesUntil = 0;

  constructor(contents: WebContents) {
    this.#contents = contents;
    contents.debugger.on("message", (_event, method, parameters, sessionId) =>
      this.message.raise({ method, parameters, sessionId: sessionId || null }),
    );
    contents.debugger.on("detach", (_event, reason) => this.detached.raise({ reason }));
  }

  get isAttached(): boolean {
    return !this.#contents.isDestroyed() && this.#contents.debugger.isAttached();
  }

  attach(version: "1.3"): void {
    if (!this.#contents.isDestroyed()) this.#contents.debugger.attach(version);
  }

  detach(): void {
    if (this.isAttached) this.#contents.debugger.detach();
  }

  async send(method: string, parameters?: object, sessionId?: string): Promise<unknown> {
    if (this.#contents.isDestroyed()) throw goneError("page");
    const writes = mayWrite(method, parameters);
    if (writes) this.#writesUntil = systemClock.monotonic() + INPUT_MS;
    try {
      return await this.#contents.debugger.sendCommand(method, parameters, sessionId);
    } finally {
      if (writes) this.#writesUntil = systemClock.monotonic() + ECHO_MS;
    }
  }

  /** Whether a text that appears in the page now comes from input over this channel, and not from the user. */
  get isWriting(): boolean {
    return systemClock.monotonic() < this.#writesUntil;
  }

  /**
   * Whether a script keeps the page from everything else: it then answers only what may interrupt one. While the user chooses a
   * printer the page stands still too, and answers nothing at all before its script goes on.
   */
  async isScriptStuck(): Promise<boolean> {
    const settled = () => true;
    const answers = (question: Promise<unknown>) =>
      inTime(systemClock, ANSWER_MS, question.then(settled, settled), () => false);
    const awake = answers(this.send("Runtime.evaluate", { expression: "0" }));
    const interrupted = answers(this.send("Performance.getMetrics"));
    return (await interrupted) && !(await awake);
  }
}

/**
 * Whether a command may write something. A click may: on the arrows of a number, for example. A mouse that only moves doesn't,
 * and the user may dictate meanwhile.
 */
function mayWrite(method: string, parameters: object = {}): boolean {
  return method.startsWith("Input.") && !("type" in parameters && parameters.type === "mouseMoved");
}
