/**
 * Shows a page an object whose functions run in the host's own world. Both worlds share the document's events; what
 * they carry is copied on the way, so neither ever holds an object of the other.
 */

type Up =
  | { readonly kind: "names" }
  | {
      readonly kind: "call";
      readonly id: number;
      readonly name: string;
      readonly arguments: unknown[];
      /**
       * Pairs of a position in `arguments` and the id of the page's function that stood there.
       */
      readonly callbacks: [number, number][];
    }
  | { readonly kind: "undo"; readonly id: number };

/**
 * A call is answered at once with "value", "later", "function" or "threw"; "settled" or "failed"
 * follows only after "later".
 */
type Down =
  | { readonly kind: "names"; readonly object: string; readonly names: string[] }
  | { readonly kind: "value"; readonly id: number; readonly value: unknown }
  | { readonly kind: "later"; readonly id: number }
  | { readonly kind: "function"; readonly id: number }
  | { readonly kind: "threw"; readonly id: number; readonly message: string }
  | { readonly kind: "settled"; readonly id: number; readonly value: unknown }
  | { readonly kind: "failed"; readonly id: number; readonly message: string }
  | { readonly kind: "callback"; readonly callback: number; readonly arguments: unknown[] };

/** In the host's world: answers the calls that the page's object passes on. */
export function answerExposedObject(
  secret: string,
  object: string,
  functions: Readonly<Record<string, unknown>>,
): void {
  const undos = new Map<number, () => void>();
  const send = (message: Down) => dispatchEvent(new CustomEvent(`${secret}-down`, { detail: message }));

  const call = ({ id, name, arguments: values, callbacks }: Extract<Up, { kind: "call" }>) => {
    // Own properties only, so a name such as "toString" doesn't reach an inherited function.
    // Without an answer, the caller in the page gets an error.
    const run = Object.hasOwn(functions, name) ? functions[name] : null;
    if (typeof run !== "function") return;
    for (const [index, callback] of callbacks) {
      // Fills the place that the page left null. Whatever the page's function returns doesn't come
      // back to the host's.
      values[index] = (...passed: unknown[]) => send({ kind: "callback", callback, arguments: passed });
    }
    let result: unknown;
    try {
      result = run(...values);
    } catch (error) {
      return send({ kind: "threw", id, message: messageOf(error) });
    }
    if (result instanceof Promise) {
      send({ kind: "later", id });
      result.then(
        (value) => send({ kind: "settled", id, value }),
        (error) => send({ kind: "failed", id, message: messageOf(error) }),
      );
    } else if (typeof result === "function") {
      // The returned function can't cross, so it stays here under the call's id until the page
      // asks for it to be run.
      const undo = result;
      undos.set(id, () => undo());
      send({ kind: "function", id });
    } else {
      send({ kind: "value", id, value: result });
    }
  };

  addEventListener(`${secret}-up`, (event) => {
    const message = (event as CustomEvent<Up | null>).detail;
    // What cannot be copied arrives as nothing; the page's side then tells its caller.
    if (!message) return;
    if (message.kind === "names") send({ kind: "names", object, names: Object.keys(functions) });
    else if (message.kind === "call") call(message);
    else {
      undos.get(message.id)?.();
      // Once forgotten, a second "undo" with the same id does nothing.
      undos.delete(message.id);
    }
  });
}

/** Among the page's scripts, before the first of them: puts up what the host's world exposes, if anything. */
export function putUpExposedObjects(secret: string): void {
  // The page may replace these later on, and would learn the secret from them.
  const { dispatchEvent, CustomEvent } = globalThis;
  const { apply } = Reflect;
  const settle = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const callbacks = new Map<number, (...values: unknown[]) => unknown>();
  // Holds an answer only between its arrival, during the dispatch of the call, and the moment the
  // caller picks it up.
  const answers = new Map<number, Down>();
  let lastId = 0;

  const send = (message: Up) =>
    apply(dispatchEvent, globalThis, [new CustomEvent(`${secret}-up`, { detail: message })]);

  const makeFunction =
    (name: string) =>
    (...values: unknown[]) => {
      // Calls and callbacks share one counter. If the first call is `f("a", g)`, it gets id 1 and
      // `g` gets 2; `passed` is ["a", null] and `given` is [[1, 2]].
      const id = ++lastId;
      const given: [number, number][] = [];
      const passed = values.map((value, index) => {
        if (typeof value !== "function") return value;
        const callback = ++lastId;
        callbacks.set(callback, (...inner) => value(...inner));
        given.push([index, callback]);
        return null;
      });
      // Dispatching runs the listeners before it returns, so the host's function has run and its
      // answer is in `answers` by the next line. That is how the page gets plain values without
      // waiting.
      send({ kind: "call", id, name, arguments: passed, callbacks: given });
      const answer = answers.get(id);
      answers.delete(id);
      if (!answer) throw new Error("An object could not be cloned.");
      if (answer.kind === "threw") throw new Error(answer.message);
      if (answer.kind === "value") return answer.value;
      if (answer.kind === "later") {
        // The entry is there in time: a promise's reactions run only after the current code has
        // finished, so "settled" can't overtake this.
        return new Promise((resolve, reject) => settle.set(id, { resolve, reject }));
      }
      // The page gets a function of its own in place of the host's. Its callbacks go first, so one
      // that the host still calls during or after the undo finds nothing to run.
      return () => {
        for (const [, callback] of given) callbacks.delete(callback);
        send({ kind: "undo", id });
      };
    };

  addEventListener(`${secret}-down`, (event) => {
    const message = (event as CustomEvent<Down>).detail;
    if (message.kind === "names") {
      const object = Object.fromEntries(message.names.map((name) => [name, makeFunction(name)]));
      // Not writable or configurable by default, and frozen besides, so page scripts can neither
      // replace the object nor change its functions.
      Object.defineProperty(globalThis, message.object, { value: Object.freeze(object), enumerable: true });
    } else if (message.kind === "callback") {
      callbacks.get(message.callback)?.(...message.arguments);
    } else if (message.kind === "settled" || message.kind === "failed") {
      const waiting = settle.get(message.id);
      settle.delete(message.id);
      if (message.kind === "settled") waiting?.resolve(message.value);
      else waiting?.reject(new Error(message.message));
    } else {
      // The direct answers to a call, left for `makeFunction` to collect.
      answers.set(message.id, message);
    }
  });
  // Has to come after the listener above, as the names arrive while this line runs. The object is
  // therefore up before later scripts start; if nobody answers, nothing is put up.
  send({ kind: "names" });
}

/**
 * Only the text of an error crosses. The page throws a new Error with it, without the first one's
 * class or stack.
 */
function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
