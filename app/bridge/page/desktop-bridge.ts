import type { PageHost } from "../../platform/bridge.ts";
import {
  type Answer,
  type Arguments,
  type BridgeEvents,
  events,
  type OperationName,
  operations,
  QUIT_DIALOG_RESPOND,
} from "../operations.ts";
import type { Unread } from "../row.ts";

/** The arguments as a page passes them, also those that the room reads itself. */
type Passed<A extends readonly unknown[]> = { [I in keyof A]: A[I] extends Unread<infer T> ? T : A[I] };

/**
 * `pellowmarshDesktop` as the pages of this application use it. `selectAttachmentFile` is missing: only the Control UI takes
 * dropped files.
 */
export type PageBridge = {
  readonly [K in Exclude<OperationName, "selectAttachmentFile">]: (
    ...arguments_: Passed<Arguments<K>>
  ) => Promise<Answer<K>>;
} & {
  /** Answers how to stop listening. */
  readonly [E in keyof BridgeEvents]: (callback: (data: BridgeEvents[E]) => void) => () => void;
};

/**
 * Gives the top frame of a window the object `pellowmarshDesktop`. It forwards each call as it comes and decides
 * nothing: the main process checks who calls.
 */
export function exposeDesktopBridge(host: PageHost): void {
  if (!host.isTopFrame) return;
  const bridge: Record<string, unknown> = {};

  for (const [name, { parsers }] of Object.entries(operations)) {
    bridge[name] = (...arguments_: unknown[]) =>
      host.request(
        name,
        parsers.map((_, index) => arguments_[index]),
      );
  }

  for (const name of Object.keys(events)) {
    bridge[name] = (callback: (data: unknown) => void) =>
      host.on(name, (data) => {
        if (name === "onSessionDeepLink" && typeof data !== "string") return;
        callback(data);
      });
  }

  const nativePath = async (file: object) => (await host.pathOf(file)) || null;
  bridge.resolveNativeFilePath = nativePath;
  // The path always comes from the engine, so the main process never takes one that a page typed or built.
  bridge.selectAttachmentFile = async (request: unknown, file: object) => {
    const path = await nativePath(file);
    return path === null ? null : host.request("selectAttachmentFile", [request, path]);
  };
  bridge[QUIT_DIALOG_RESPOND] = (answer: unknown) => host.tell(QUIT_DIALOG_RESPOND, answer);

  host.expose("pellowmarshDesktop", bridge);
}
