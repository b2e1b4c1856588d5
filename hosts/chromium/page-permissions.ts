/*
 * Takes the permission messages of a page's documents, puts them to the rules of its storage and
 * sends the outcome back to the document that asked. A refusal or a plain permission is answered
 * at once, while a capture that is allowed starts a WindowCast, whose pictures go to that
 * document. Running casts are kept under a key of document and call, so that later messages find
 * theirs. They end when the page says so, when its top frame gets another document, or when it is
 * destroyed.
 */
import type { CaptureSource } from "../../app/platform/storage.ts";
import type { ChromiumFrame } from "./frames.ts";
import type { ChromiumPage } from "./page.ts";
import type { HostContext } from "./page-target.ts";
import { sourceOf, WindowCast } from "./window-cast.ts";
import type { FromPage, PermissionCall } from "./wire.ts";

type Asked = Extract<FromPage, { kind: "permission" }>;

/** Asks the rules of its storage about everything that a page wants of the user, or of the computer. */
export class PagePermissions {
  readonly #page: ChromiumPage;
  readonly #casts = new Map<string, WindowCast>();

  constructor(page: ChromiumPage) {
    this.#page = page;
    page.destroyed.listen(() => this.#endCasts());
    page.navigationCommitted.listen(({ isTopFrame }) => isTopFrame && this.#endCasts());
  }

  async asked(context: HostContext, { id, call, hasGesture }: Asked): Promise<void> {
    const page = this.#page;
    const { rules } = page.storage.requests;
    const frame = page.services.frames.find(context.frameId);
    if (call.for === "device") {
      rules?.deviceRefused?.({ device: call.device, page, url: page.url });
    } else if (call.for === "captureEnd") {
      // The id is that of the request which began the capture, as the cast was stored under it.
      this.#casts.get(keyOf(context, id))?.end();
      this.#casts.delete(keyOf(context, id));
    } else if (call.for === "permission") {
      const isAllowed = await this.#mayUse(call, frame?.url ?? "");
      // The document that has asked may have gone meanwhile.
      const isThere = frame !== null && page.target.contextOf(frame.id) === context;
      // The grant comes before the answer, so that it is in place when the page goes on. A frame
      // that shows another document by now has another context, and gets no grant.
      if (isAllowed && isThere) await page.storage.permissions.grant(frame, call.name, call.mediaTypes);
      page.target.tellContext(context, { kind: "permission", id, isAllowed });
    } else {
      const source = await this.#mayCapture(call, frame, hasGesture);
      // With the first picture the page gets its answer.
      if (source && this.#film(context, id, source)) return;
      page.target.tellContext(context, { kind: "permission", id, isAllowed: false });
    }
  }

  drawn(context: HostContext, capture: number): void {
    this.#casts.get(keyOf(context, capture))?.drawn();
  }

  async #mayUse(call: Extract<PermissionCall, { for: "permission" }>, frameUrl: string): Promise<boolean> {
    const page = this.#page;
    const { name, mediaTypes } = call;
    const { rules } = page.storage.requests;
    // Where there are rules, what they leave out is refused.
    const isAllowed =
      !rules || (await this.#try(() => rules.asksPermission?.({ page, name, frameUrl, mediaTypes })));
    // Without rules everything is allowed. With rules only a plain true counts: a missing
    // asksPermission, an undefined answer and a failure all refuse.
    return isAllowed === true;
  }

  async #mayCapture(
    { video, audio }: Extract<PermissionCall, { for: "capture" }>,
    frame: ChromiumFrame | null,
    userGesture: boolean,
  ): Promise<CaptureSource | null> {
    // Unlike a plain permission, a capture is refused where there are no rules, as nobody names a
    // source.
    const { rules } = this.#page.storage.requests;
    const origin = URL.canParse(frame?.url ?? "") ? new URL(frame?.url ?? "").origin : "null";
    const granted = await this.#try(() => rules?.asksCapture?.({ frame, origin, userGesture, video, audio }));
    return granted?.source ?? null;
  }

  #film(context: HostContext, capture: number, source: CaptureSource): boolean {
    const filmed = [...this.#page.services.pages].find((page) => sourceOf(page)?.id === source.id);
    // The page may have been destroyed while the rule was deciding. Its casts have been ended by
    // then, and nothing would end a new one.
    if (!filmed || this.#page.isDestroyed) return false;
    const draw = (jpeg: string) =>
      this.#page.target.tellContext(context, { kind: "drawCapture", capture, jpeg });
    this.#casts.set(keyOf(context, capture), new WindowCast(filmed.target, draw));
    return true;
  }

  #endCasts(): void {
    for (const cast of this.#casts.values()) cast.end();
    this.#casts.clear();
  }

  /** A rule that fails has not said yes. */
  async #try<T>(ask: () => Promise<T> | undefined): Promise<T | undefined> {
    try {
      // The await has to stay: without it, a promise that rejects would get past the catch.
      return await ask();
    } catch (error) {
      this.#page.services.log(`The rule for permissions: ${error}`);
      return undefined;
    }
  }
}

/**
 * A context's number is unique only within its session, so both are needed: call 7 of context 3 in
 * session "A" gives "A 3 7".
 */
function keyOf({ session, id }: HostContext, call: number): string {
  return `${session.id} ${id} ${call}`;
}
