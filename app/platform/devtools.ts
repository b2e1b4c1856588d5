import type { Happening } from "./events.ts";

/** The DevTools protocol of one page. One attachment serves several users, told apart by session ids. */
export interface DevToolsChannel {
  /** May throw. A view that never loaded anything has nothing to attach to: load about:blank first. */
  attach(version: "1.3"): void;
  readonly isAttached: boolean;
  detach(): void;
  /** Fails with the engine's message. May never settle. */
  send(method: string, parameters?: object, sessionId?: string): Promise<unknown>;
  readonly message: Happening<{
    readonly method: string;
    readonly parameters: unknown;
    readonly sessionId: string | null;
  }>;
  /** After `detach` too. The reason may be empty. */
  readonly detached: Happening<{ readonly reason: string }>;
}
