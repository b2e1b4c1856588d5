import type { Clock } from "../../core/clock.ts";
import type { DesktopExitPhase, ExitState } from "../../core/exit-state.ts";
import type { AppWindow } from "../../platform/windows.ts";
import type { ShellTelemetry } from "../shell-telemetry.ts";

const VETO_MS = 15_000;

export interface WindowsSessionEndDeps {
  readonly clock: Clock;
  readonly exit: ExitState;
  quit(): { setAppExitPhase(next: DesktopExitPhase, reason: string): void };
  readonly telemetry: Pick<ShellTelemetry, "finishSession">;
  readonly tray: { destroyWindowsTray(): void };
  readonly gateway: { readonly stop: { stopGateway(): void } };
}

/** Lets Windows end the session at once, and takes the announcement back when Windows then goes on. */
export class WindowsSessionEnd {
  readonly #deps: WindowsSessionEndDeps;
  /** The phase that the announcement replaced. A quit that is abandoned meanwhile corrects it. */
  windowsSessionEndPreviousPhase: DesktopExitPhase | null = null;
  #cancelReset: (() => void) | null = null;

  constructor(deps: WindowsSessionEndDeps) {
    this.#deps = deps;
  }

  observe(window: AppWindow): void {
    window.systemEndAsked.listen(() => this.#asked());
    window.systemEnding.listen(() => this.#ending());
  }

  /**
   * For an exit that was prepared and doesn't happen. While Windows ends the session, the phase stays "committed": it becomes
   * "running" only if Windows goes on after all.
   */
  callOffExit(reason: string, hasRaisedQuitting: boolean): void {
    const { exit } = this.#deps;
    const isFinal = exit.systemSessionEnding && this.windowsSessionEndPreviousPhase === null;
    if (isFinal) return;
    if (hasRaisedQuitting) exit.isQuitting = false;
    if (exit.systemSessionEnding) this.windowsSessionEndPreviousPhase = "running";
    else this.#deps.quit().setAppExitPhase("running", reason);
  }

  #commit(): void {
    const { exit } = this.#deps;
    if (!exit.systemSessionEnding) this.windowsSessionEndPreviousPhase = exit.phase;
    exit.systemSessionEnding = true;
    this.#deps.quit().setAppExitPhase("committed", "windows session ending");
  }

  #asked(): void {
    this.#commit();
    this.#cancelReset?.();
    // Windows doesn't say when another program prevents the shutdown.
    this.#cancelReset = this.#deps.clock.after(VETO_MS, () => this.#takeBack());
  }

  #takeBack(): void {
    const { exit } = this.#deps;
    this.#cancelReset = null;
    if (!exit.systemSessionEnding) return;
    const phase = this.windowsSessionEndPreviousPhase ?? "running";
    this.windowsSessionEndPreviousPhase = null;
    exit.systemSessionEnding = false;
    if (exit.phase === "committed") {
      this.#deps.quit().setAppExitPhase(phase, "Windows session end was not committed");
    }
  }

  #ending(): void {
    this.#cancelReset?.();
    this.#cancelReset = null;
    this.#commit();
    this.windowsSessionEndPreviousPhase = null;
    // Set before the stop: there is no time left for a graceful drain.
    this.#deps.exit.isQuitting = true;
    this.#deps.telemetry.finishSession();
    this.#deps.tray.destroyWindowsTray();
    this.#deps.gateway.stop.stopGateway();
  }
}
