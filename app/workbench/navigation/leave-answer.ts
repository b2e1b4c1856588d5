import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";

/**
 * What the user last said when the page was to be left. It holds for whatever the page starts by itself: one that tries to go
 * somewhere every moment would otherwise ask every moment, and keep the user from everything else.
 */
export class LeaveAnswer {
  readonly #record: NativeWorkbenchSurfaceRecord;
  #last: { readonly leaves: boolean; readonly commands: number } | null = null;

  constructor(record: NativeWorkbenchSurfaceRecord) {
    this.#record = record;
    // A user who presses something in the page may want to go where it leads now.
    record.contents.pressed.listen(() => {
      if (!this.#last?.leaves) this.forget();
    });
  }

  /** Null when the user has to be asked. */
  get standing(): "leave" | "stay" | null {
    const { browserCloseWatchdog, contents, navigation } = this.#record;
    const isPagesOwn = !browserCloseWatchdog && this.#last?.commands === navigation.commands;
    if (!this.#last || !isPagesOwn) return null;
    if (!this.#last.leaves) return "stay";
    // The navigation may have brought nothing, and what the user has written is still there.
    return contents.isTopFrameLoading ? "leave" : null;
  }

  given(leaves: boolean): void {
    this.#last = { leaves, commands: this.#record.navigation.commands };
  }

  /**
   * A page also asks whether it may be left when its link opens another program. The user is being asked about that program
   * already, and doesn't leave the page.
   */
  async staysDuring(question: Promise<void>): Promise<void> {
    this.given(false);
    const stay = this.#last;
    try {
      await question;
    } finally {
      if (this.#last === stay) this.forget();
    }
  }

  /** The page that has asked is gone. */
  forget(): void {
    this.#last = null;
  }
}
