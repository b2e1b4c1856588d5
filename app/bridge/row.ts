/** What the rows of the bridge's table are made of. */

/** Who may call an operation; `sender-checks.ts` says what each word means. */
export type Caller =
  | "anyPage"
  | "mainWindowPage"
  | "mainWindowControl"
  | "controlUi"
  | "openWorkbench"
  | "recoveryPage"
  | "onboardingPage"
  | "accountPage";

/** Reads one argument as a page passed it, or fails with a fixed text. Its type is also what a page should pass. */
export type Parser<T> = (value: unknown) => T;

/** For an argument that the room reads itself. */
export const anything: Parser<unknown> = (value) => value;

/** An argument that the room reads later, because it has an answer of its own for one that cannot be read. */
export interface Unread<T> {
  /** Fails like the parser. */
  read(): T;
}

export function unread<T>(parse: Parser<T>): Parser<Unread<T>> {
  return (value) => ({ read: () => parse(value) });
}

/** What a caller gets when it may not call the operation. */
export type Refusal<R> = { readonly fails: string } | { readonly answers: R };

/** An operation with the arguments A that answers R. */
export interface Row<A extends readonly unknown[], R, F = Refusal<R> | "room"> {
  readonly from: Caller;
  readonly parsers: { readonly [I in keyof A]: Parser<A[I]> };
  /** "room": the room also answers callers that may not call. */
  readonly refusal: F;
  /** Only a type. */
  readonly answer?: R;
}

/** Begins a row. `answers` or `answersAnyway` completes it with the type of the answer. */
export function from<A extends readonly unknown[]>(caller: Caller, ...parsers: Row<A, unknown>["parsers"]) {
  return {
    answers: <R>(refusal: Refusal<R> = { fails: "Untrusted request." }): Row<A, R, Refusal<R>> => ({
      from: caller,
      parsers,
      refusal,
    }),
    /** The room has an answer also for those who may not call, for example its current state. */
    answersAnyway: <R>(): Row<A, R, "room"> => ({ from: caller, parsers, refusal: "room" }),
  };
}

/** Whose pages hear an event. */
export type Audience = "mainWindow" | "mainAndOnboardingWindow" | "everyWindow";

/** An event with data of the type D. */
export interface EventRow<D> {
  readonly to: Audience;
  /** Only a type. */
  readonly data?: D;
}

export const event = <D>(to: Audience): EventRow<D> => ({ to });
