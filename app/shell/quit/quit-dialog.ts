/*
 * Shows a small question window and turns whatever happens to it into one decision. The caller's
 * texts become an HTML document that is loaded as a data URL, and the page's answer comes back
 * over the bridge. An answer, an insisting signal, a closed window, a dead page and a failed load
 * all meet in one settle function, where the first to arrive wins.
 */
import { QUIT_DIALOG_RESPOND } from "../../bridge/operations.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import type { DesktopLocaleId } from "../../core/languages.ts";
import { placeOverParent } from "../../core/place-over-parent.ts";
import { recordOf } from "../../core/record.ts";
import type { Bridge } from "../../platform/bridge.ts";
import type { Size } from "../../platform/events.ts";
import type { Theme } from "../../platform/theme.ts";
import type { AppWindow, Windows } from "../../platform/windows.ts";
import {
  buildDesktopQuitDialogHtml,
  type DesktopQuitDialogCopy,
  type DesktopQuitDialogPalette,
  type DesktopQuitDialogResponse,
  parseDesktopQuitDialogResponse,
} from "./quit-dialog-document.ts";

export interface DesktopQuitDialogDecision {
  readonly response: DesktopQuitDialogResponse;
  readonly remember: boolean;
}

export interface DesktopQuitDialogOptions extends Omit<DesktopQuitDialogCopy, "lang"> {
  readonly parent?: AppWindow | null;
  /** Answers with "confirm" in the user's place. */
  readonly insisted?: AbortSignal;
}

export interface DesktopQuitDialogDeps {
  readonly platform: NodeJS.Platform;
  readonly windows: Pick<Windows, "createWindow">;
  readonly bridge: Pick<Bridge, "hear">;
  readonly theme: Pick<Theme, "workAreaFor">;
  readonly locale: { readonly current: DesktopLocaleId };
  readonly log: DesktopLog;
  /** The colours that the Control UI last chose. */
  palette(): DesktopQuitDialogPalette;
}

/**
 * Shared by the ways out in which nobody chose anything. With remember false, a failure can't be
 * saved as a preference.
 */
const CANCEL: DesktopQuitDialogDecision = { response: "cancel", remember: false };

/**
 * The content size follows from what is asked: the background choice widens the window, and it and
 * a non-empty detail add 32 to the height each. With both, that gives 520 by 288; with neither,
 * 480 by 224.
 */
function dialogSize({ background, detail }: DesktopQuitDialogOptions): Size {
  const hasBackground = background !== undefined;
  const lines = (hasBackground ? 1 : 0) + (detail ? 1 : 0);
  return { width: hasBackground ? 520 : 480, height: 224 + 32 * lines };
}

/** Asks one question in a small window in the application's own theme and language. Whatever goes wrong is a "cancel". */
export class DesktopQuitDialog {
  readonly #deps: DesktopQuitDialogDeps;

  constructor(deps: DesktopQuitDialogDeps) {
    this.#deps = deps;
  }

  showDesktopQuitConfirmation(options: DesktopQuitDialogOptions): Promise<DesktopQuitDialogDecision> {
    const { bridge, locale, log, palette, windows } = this.#deps;
    // A destroyed parent counts as none: the window is then not modal, and it is centred instead
    // of placed over the parent.
    const parent = options.parent && !options.parent.isDestroyed ? options.parent : null;
    const size = dialogSize(options);
    const window = windows.createWindow({
      size,
      sizesContent: true,
      title: options.title,
      ...(parent ? { parent, modal: true } : {}),
      card: true,
      fixedSize: true,
      page: { script: "bridge", devTools: false, dialogs: "off", spellCheck: false },
    });
    return new Promise((resolve) => {
      let isSettled = false;
      const settle = (decision: DesktopQuitDialogDecision) => {
        if (isSettled) return;
        // Set before the window closes, because the closed listener calls settle again with a
        // cancel, which must not replace the real decision.
        isSettled = true;
        stopHearing();
        if (!window.isDestroyed) window.close();
        resolve(decision);
      };
      const stopHearing = bridge.hear(QUIT_DIALOG_RESPOND, (sender, value) => {
        // Other pages may send the same operation, so only an answer from this window's own page
        // counts.
        if (sender.page.id !== window.page.id) return;
        const response = parseDesktopQuitDialogResponse(value);
        // An unreadable answer, or "background" when that was not offered, is ignored, and the
        // question stays open.
        if (!response || (response === "background" && options.background === undefined)) return;
        // Counts only when the option was offered and the page sent exactly true.
        const remember = options.remember !== undefined && recordOf(value)?.remember === true;
        settle({ response, remember });
      });
      // An already aborted signal raises no event, so QuitHold checks it before asking.
      options.insisted?.addEventListener("abort", () => settle({ response: "confirm", remember: false }));
      window.closed.listen(() => settle(CANCEL));
      // A dead page could never answer, and every later quit would wait for it.
      window.page.rendererGone.listen(() => settle(CANCEL));
      window.page.willNavigate.listen((request) => request.refuse());
      window.readyToShow.listen(() => {
        // The decision may come before the page is ready, and then the window must not appear any
        // more.
        if (!isSettled && !window.isDestroyed) this.#present(window, parent, size);
      });
      const html = buildDesktopQuitDialogHtml({ ...options, lang: locale.current }, palette());
      // Encoding keeps characters such as "#" and "%" in the texts from being read as part of the
      // URL's syntax.
      window.page.load(`data:text/html;charset=utf-8,${encodeURIComponent(html)}`).catch((error: Error) => {
        if (isSettled) return;
        log("quit_confirmation_window_failed", { error: error.message });
        settle(CANCEL);
      });
    });
  }

  #present(window: AppWindow, parent: AppWindow | null, size: Size): void {
    const place = () => {
      if (!parent || parent.isDestroyed) return window.center();
      const { bounds } = parent;
      window.bounds = placeOverParent(bounds, size, this.#deps.theme.workAreaFor(bounds));
    };
    // Placed before it is shown, so that it doesn't jump on screen.
    place();
    window.show();
    const { width, height } = window.contentSize;
    if (this.#deps.platform === "darwin" && (width !== size.width || height !== size.height)) {
      // Attaching a window to its parent can take a title bar's height from it.
      window.contentSize = size;
      // The position was worked out for the intended size, so it is set again once that size is
      // restored.
      place();
    }
    window.focus();
  }
}
