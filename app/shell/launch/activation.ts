import type { DesktopLog } from "../../core/desktop-log.ts";
import { canRevealDesktopApp } from "../../core/desktop-window-lifecycle.ts";
import type { ExitState } from "../../core/exit-state.ts";
import type { DesktopWindows } from "../desktop-windows.ts";

export interface ActivationDeps {
  readonly application: { bringToFront(): void };
  readonly exit: ExitState;
  readonly log: DesktopLog;
  readonly windows: DesktopWindows;
  openOrResumeDesktopApp(): Promise<void>;
}

/** The one way in which the application shows itself: tray, dock, second launch, deep link and sign-in all come here. */
export class Activation {
  readonly #deps: ActivationDeps;
  /** Set when the application begins to open. A request to show it that comes earlier is ignored: the window comes by itself. */
  hasBegun = false;

  constructor(deps: ActivationDeps) {
    this.#deps = deps;
  }

  /** An existing window is focused before the first wait. Without one, the application opens again. */
  async activateMainWindow(source = "desktop-activation"): Promise<void> {
    const { application, exit, log, windows } = this.#deps;
    if (!canRevealDesktopApp(exit.phase)) {
      log("main_window_activation_ignored", { source, appExitPhase: exit.phase });
      return;
    }
    application.bringToFront();
    const focused = windows.focusMainWindow();
    if (exit.isQuitting) {
      log("main_window_activation_during_shutdown", { source, focused });
      return;
    }
    if (focused) {
      // No open flow here: a new one would take the place of a start that is still under way.
      log("main_window_activated", { source, created: false, focused });
      return;
    }
    await this.#deps.openOrResumeDesktopApp();
    application.bringToFront();
    log("main_window_activated", { source, created: true, focused: windows.focusMainWindow() });
  }

  revealDesktopApp(): void {
    if (this.hasBegun) void this.activateMainWindow("desktop-reveal");
  }
}
