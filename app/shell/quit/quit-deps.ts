import type { Clock } from "../../core/clock.ts";
import type { Departure } from "../../core/departure.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import type { DesktopExitPhase, ExitState } from "../../core/exit-state.ts";
import type { Leaving } from "../../core/leaving.ts";
import type { MessageKey } from "../../core/messages/en.ts";
import type { DesktopWriterAdmission } from "../../core/writer-admission.ts";
import type { GatewaySupervision } from "../../gateway/gateway-supervision.ts";
import type { GatewayRestart } from "../../gateway/start/gateway-restart.ts";
import type { GatewayReturn } from "../../gateway/start/gateway-return.ts";
import type { LateReadiness } from "../../gateway/start/late-readiness.ts";
import type { QuitActivityState } from "../../gateway/stop/quit-budget.ts";
import type { Application } from "../../platform/application.ts";
import type { Dialogs } from "../../platform/dialogs.ts";
import type { AppWindow } from "../../platform/windows.ts";
import type { DesktopQuitDialog, DesktopQuitDialogDecision } from "./quit-dialog.ts";

/** What a quit needs of the application: who decides about it, whom it ends, and who shows how far it has come. */
export interface DesktopQuitDeps {
  readonly application: Pick<Application, "platform" | "quit" | "startAgain" | "exitNow">;
  readonly dialogs: Pick<Dialogs, "showErrorBox">;
  readonly clock: Clock;
  readonly log: DesktopLog;
  readonly exit: ExitState;
  readonly departure: Departure;
  /** Nobody can answer a question. */
  readonly isUnattended: boolean;
  readonly writers: DesktopWriterAdmission;
  /** Looks up a text in the current language. */
  text(key: MessageKey): string;
  /** Every room that has something to end. */
  readonly leaving: Leaving;

  readonly gateway: Pick<GatewaySupervision, "children" | "cleanup" | "connection" | "stop"> & {
    readonly lateReadiness: Pick<LateReadiness, "dropLateReadiness">;
    readonly restart: Pick<GatewayRestart, "cancelGatewayUnexpectedExitRestart">;
    readonly return: Pick<GatewayReturn, "settle">;
  };

  readonly dialog: Pick<DesktopQuitDialog, "showDesktopQuitConfirmation">;
  readonly windows: {
    currentMainWindow(): AppWindow | null;
    currentOnboardingWindow(): AppWindow | null;
  };
  readonly mainWindowClose: {
    hideMainWindow(window: AppWindow): void;
    promptForMainWindowClose(
      window: AppWindow,
      activity: QuitActivityState,
      tabCount: number,
      insisted: AbortSignal,
    ): Promise<DesktopQuitDialogDecision>;
  };
  readonly tray: { rebuildWindowsTrayMenu(): void };
  /** The phase that comes back when Windows does not end the session after all. */
  readonly sessionEnd: { windowsSessionEndPreviousPhase: DesktopExitPhase | null };
  readonly preferences: { save(patch: unknown): Promise<unknown> };

  readonly surfaces: {
    readonly hasBrowserTabs: boolean;
    /** Answers false when the user declined, or has kept a page after all. */
    closeBrowserTabs(options: {
      readonly confirm: (tabs: { readonly tabCount: number }) => Promise<boolean>;
      /** From then on no page is asked whether it wants to stay. */
      readonly insisted: AbortSignal;
    }): Promise<boolean>;
  };
  readonly updates: { stopScheduler(): void };
  readonly recovery: { readonly recoveryOperationBusy: boolean; readonly desktopCleanupBusy: boolean };
}
