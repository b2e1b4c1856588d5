import type { Bridge, Sender } from "../platform/bridge.ts";
import type { Plain } from "../platform/events.ts";
import { type Caller, type OperationName, operations } from "./operations.ts";

/** One call that passed its check. */
export interface Call {
  readonly sender: Sender;
  /** Tests the operation's check again: a page that has navigated away since may no longer get what it asked for. */
  isStillTrusted(): boolean;
}

type Rows = typeof operations;
type Passed<T extends readonly string[]> = { readonly [I in keyof T]: unknown };

type Handle<K extends OperationName> = (call: Call, ...arguments_: Passed<Rows[K]["arguments"]>) => unknown;

/** A row whose refusal the room answers itself demands that answer beside its handler. */
export interface AnsweringHandler<K extends OperationName> {
  readonly handle: Handle<K>;
  readonly refused: () => unknown;
}

export type Handler<K extends OperationName> = Rows[K]["refusal"] extends { kind: "asksRoom" }
  ? AnsweringHandler<K>
  : Handle<K>;

/** One handler for every row: a missing one does not compile. */
export type Handlers = { readonly [K in OperationName]: Handler<K> };

/** Registers every operation. The row's check runs before an argument is looked at. */
export function registerOperations(
  bridge: Bridge,
  isTrusted: (caller: Caller, sender: Sender) => boolean,
  handlers: Handlers,
): void {
  for (const name of Object.keys(operations) as OperationName[]) {
    const { from, refusal, arguments: names } = operations[name];
    const handler: ((...arguments_: never[]) => unknown) | AnsweringHandler<never> = handlers[name];
    const handle = (typeof handler === "function" ? handler : handler.handle) as (
      call: Call,
      ...arguments_: Plain[]
    ) => unknown;
    bridge.handle(name, (sender, ...arguments_) => {
      const isStillTrusted = () => isTrusted(from, sender);
      if (isStillTrusted()) {
        return handle({ sender, isStillTrusted }, ...names.map((_, index) => arguments_[index]));
      }
      if (refusal.kind === "fails") throw new Error(refusal.message);
      if (refusal.kind === "answers") return refusal.value;
      return typeof handler === "function" ? undefined : handler.refused();
    });
  }
}
