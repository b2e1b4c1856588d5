/*
 * Turns a close of the main window into one of several outcomes: the window closes, onboarding
 * comes forward, the application quits, the window hides, or the user is asked. The choice comes
 * from the platform, the exit phase, the onboarding window, the tray and the stored preference,
 * read anew at each close. A question goes out to the quit object with the window attached, and
 * the prompt offered here shows the dialog through that same object. The single shared state is
 * the prompt that is still open.
 */
import type { DesktopLog } from "../../core/desktop-log.ts";
import type { DesktopPreferencesStore } from "../../core/desktop-preferences-store.ts";
import { mainWindowCloseAction } from "../../core/desktop-window-lifecycle.ts";
import type { ExitState } from "../../core/exit-state.ts";
import type { MessageKey } from "../../core/messages/en.ts";
import type { QuitActivityState } from "../../gateway/stop/quit-budget.ts";
import type { Refusable } from "../../platform/events.ts";
import type { Platform } from "../../platform/platform.ts";
import type { AppWindow } from "../../platform/windows.ts";
import type { DesktopWindows } from "../desktop-windows.ts";
import type { DesktopQuit } from "./desktop-quit.ts";
import type { DesktopQuitDialogDecision } from "./quit-dialog.ts";
import type { WindowsTray } from "./windows-tray.ts";

export interface MainWindowCloseDeps {
  readonly platform: Pick<Platform, "application">;
  readonly exit: ExitState;
  readonly log: DesktopLog;
  readonly windows: DesktopWindows;
  readonly tray: WindowsTray;
  readonly preferences: DesktopPreferencesStore;
  text(key: MessageKey): string;
  /**
   * Called at each use and not in the constructor, so the quit object may be created after this
   * one.
   */
  quit(): Pick<
    DesktopQuit,
    "isConfirmationPending" | "quitConfirmed" | "holdQuitForTaskConfirmation" | "showDesktopQuitConfirmation"
  >;
}

/** What closing the main window does: hide it, quit or ask, as the user prefers. */
export class MainWindowClose {
  readonly #deps: MainWindowCloseDeps;
  #prompt: Promise<DesktopQuitDialogDecision> | null = null;

  constructor(deps: MainWindowCloseDeps) {
    this.#deps = deps;
  }

  handleMainWindowClose(window: AppWindow, event: Refusable): void {
    const { platform, exit, windows, tray, preferences } = this.#deps;
    const quit = this.#deps.quit();
    const action = mainWindowCloseAction({
      platform: platform.application.platform,
      exitPhase: exit.phase,
      systemSessionEnding: exit.systemSessionEnding,
      isOnboardingOpen: windows.currentOnboardingWindow() !== null,
      behavior: preferences.record.value.main_window_close_behavior,
      hasWindowsTray: tray.exists,
    });
    // The close goes through here because the event is left unrefused; every other action keeps
    // the window and refuses first.
    if (action === "allow") return;
    event.refuse();
    // While a question is open, a further close is refused and has no other effect, so no second
    // quit or hide starts behind the dialog.
    if (quit.isConfirmationPending()) return;
    // In the last branch the event is already refused when the quit object gets it. In any phase
    // but running nothing is asked, and the window just stays.
    if (action === "focus-onboarding") windows.focusOnboardingWindow();
    else if (action === "quit") platform.application.quit();
    else if (action === "hide") this.#hideUnlessLeaving(window);
    else if (exit.phase === "running") quit.holdQuitForTaskConfirmation(event, window);
  }

  #hideUnlessLeaving(window: AppWindow): void {
    const { exit, quit } = this.#deps;
    // Once the application is on its way out, hiding is skipped. The close was refused before this
    // point, so the window stays as it is.
    const isLeaving = exit.systemSessionEnding || exit.updateApplying || quit().quitConfirmed;
    if (!window.isDestroyed && !isLeaving) this.hideMainWindow(window);
  }

  /** Tasks, pages and the gateway go on. */
  hideMainWindow(window: AppWindow): void {
    const { platform, log, tray, windows } = this.#deps;
    windows.send("onWindowHidden", undefined);
    window.hide();
    log("main_window_hidden", { platform: platform.application.platform });
    tray.showWindowsBackgroundCloseNotice();
  }

  /** Asks once, however often the window is closed meanwhile. */
  promptForMainWindowClose(
    window: AppWindow,
    activity: QuitActivityState,
    tabCount: number,
    insisted: AbortSignal,
  ): Promise<DesktopQuitDialogDecision> {
    // A call during an open prompt gets the same promise, and its own window, activity, tab count
    // and signal are ignored. The field is emptied on success and on failure, before a waiting
    // caller continues, so the next close can ask afresh.
    this.#prompt ??= this.#ask(window, activity, tabCount, insisted).finally(() => {
      this.#prompt = null;
    });
    return this.#prompt;
  }

  #ask(
    parent: AppWindow,
    activity: QuitActivityState,
    tabCount: number,
    insisted: AbortSignal,
  ): Promise<DesktopQuitDialogDecision> {
    const { text, quit } = this.#deps;
    const message = {
      idle: "closePrompt.message",
      active: "closePrompt.active",
      unknown: "closePrompt.unknown",
    } as const;
    // With 3 tabs the placeholder in the detail becomes 3; with none the detail is empty and the
    // dialog leaves out that paragraph. Passing a background label gives the dialog its third
    // button.
    return quit().showDesktopQuitConfirmation({
      parent,
      insisted,
      title: text("closePrompt.title"),
      message: text(message[activity]),
      detail: tabCount > 0 ? text("quit.pagesDetail").replace("{count}", String(tabCount)) : "",
      keepRunning: text("closePrompt.cancel"),
      background: text("closePrompt.background"),
      confirm: text("quit.confirm"),
      remember: text("closePrompt.remember"),
    });
  }
}
