import { WebSocket } from "ws";

interface Target {
  readonly type: string;
  readonly url: string;
  readonly webSocketDebuggerUrl: string;
}

/** A page of the running application, as a developer's tools see it. */
export class DevToolsPage {
  readonly #socket: WebSocket;
  readonly #pending = new Map<number, (message: { result?: unknown; error?: { message: string } }) => void>();
  #lastId = 0;

  private constructor(socket: WebSocket) {
    this.#socket = socket;
    socket.on("message", (data) => {
      const message = JSON.parse(String(data));
      this.#pending.get(message.id)?.(message);
      this.#pending.delete(message.id);
    });
    socket.on("close", () => {
      for (const settle of this.#pending.values()) settle({ error: { message: "The page has gone." } });
    });
  }

  /** The first page whose address matches, as soon as there is one. */
  static async find(port: number, address: RegExp): Promise<DevToolsPage> {
    const target = await eventually(`a page ${address}`, async () => {
      const response = await fetch(`http://127.0.0.1:${port}/json/list`);
      const targets = (await response.json()) as Target[];
      return targets.find(({ type, url }) => type === "page" && address.test(url));
    });
    const socket = new WebSocket(target.webSocketDebuggerUrl, { perMessageDeflate: false });
    await new Promise((resolve, reject) => socket.once("open", resolve).once("error", reject));
    return new DevToolsPage(socket);
  }

  get hasGone(): boolean {
    return this.#socket.readyState === WebSocket.CLOSED;
  }

  async send(method: string, parameters: object = {}): Promise<unknown> {
    // A closed socket takes everything and answers nothing.
    if (this.hasGone) throw new Error("The page has gone.");
    const id = ++this.#lastId;
    const answer = new Promise<{ result?: unknown; error?: { message: string } }>((resolve) => {
      this.#pending.set(id, resolve);
    });
    this.#socket.send(JSON.stringify({ id, method, params: parameters }));
    const { result, error } = await answer;
    if (error) throw new Error(error.message);
    return result;
  }

  /** Runs an expression among the page's scripts; a promise is awaited. */
  async run<T = unknown>(expression: string): Promise<T> {
    const { result, exceptionDetails } = (await this.send("Runtime.evaluate", {
      expression,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
      // Otherwise the page's own handlers could evaluate text when they are called from here.
      allowUnsafeEvalBlockedByCSP: false,
    })) as {
      result: { value: T };
      exceptionDetails?: { exception?: { description?: string }; text: string };
    };
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  /** Waits until the expression is true. */
  async until(expression: string): Promise<void> {
    await eventually(expression, () => this.run<boolean>(`Boolean(${expression})`).catch(() => false));
  }

  close(): void {
    this.#socket.close();
  }
}

/** Asks until there is an answer. */
export async function eventually<T>(
  what: string,
  ask: () => T | Promise<T>,
  timeoutMs = 60_000,
): Promise<NonNullable<Exclude<T, false>>> {
  const deadline = performance.now() + timeoutMs;
  for (;;) {
    let failure: unknown;
    try {
      const answer = await ask();
      if (answer) return answer as NonNullable<Exclude<T, false>>;
    } catch (error) {
      failure = error;
    }
    if (performance.now() > deadline) throw new Error(`Waited in vain for ${what}.`, { cause: failure });
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
}
