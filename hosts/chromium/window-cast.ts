import type { CaptureSource } from "../../app/platform/storage.ts";
import type { ChromiumPage } from "./page.ts";
import type { PageTarget } from "./page-target.ts";
import type { Session } from "./protocol.ts";

/** What a page may capture: the browser offers nothing but the application's own windows. */
export function sourceOf(page: ChromiumPage): CaptureSource | null {
  const isSeen = page.place.kind === "window" && page.window?.isVisible;
  return isSeen ? { id: `window:${page.id}`, name: page.title } : null;
}

/** Films a page, one picture after the other: the next comes when the last has been drawn. */
export class WindowCast {
  readonly #session: Promise<Session>;
  #frame = 0;

  constructor(target: PageTarget, draw: (jpeg: string) => void) {
    this.#session = target.openSession().then(async (session) => {
      session.on("Page.screencastFrame", ({ data, sessionId }) => {
        this.#frame = sessionId;
        draw(data);
      });
      await session.send("Page.startScreencast", { format: "jpeg", quality: 80 });
      return session;
    });
    // The filmed page may go at any time; then there are no more pictures.
    this.#session.catch(() => {});
  }

  drawn(): void {
    this.#tell((session) => session.command("Page.screencastFrameAck", { sessionId: this.#frame }));
  }

  end(): void {
    this.#tell((session) => session.command("Page.stopScreencast"));
  }

  #tell(act: (session: Session) => void): void {
    this.#session.then(act).catch(() => {});
  }
}
