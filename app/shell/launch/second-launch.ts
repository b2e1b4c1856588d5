import type { Departure } from "../../core/departure.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import type { ExitState } from "../../core/exit-state.ts";
import type { Application } from "../../platform/application.ts";
import type { Instance } from "../../platform/instance.ts";
import type { DesktopWindows } from "../desktop-windows.ts";
import type { ActivationReceipts } from "./activation-receipts.ts";
import type { DeepLinks } from "./deep-links.ts";

export interface SecondLaunchDeps {
  readonly instance: Instance;
  readonly application: Pick<Application, "userDataDir">;
  readonly exit: ExitState;
  readonly departure: Departure;
  readonly log: DesktopLog;
  readonly windows: DesktopWindows;
  readonly deepLinks: DeepLinks;
  readonly receipts: ActivationReceipts;
  revealDesktopApp(): void;
}

/** Shows the application when it is started again, and says so only when a window really came up. */
export function answerSecondLaunches(deps: SecondLaunchDeps): void {
  const { instance, application, departure, exit, log, windows, deepLinks, receipts } = deps;
  instance.secondLaunch.listen(({ commandLine, data }) => {
    const hadDeepLink = deepLinks.handleDeepLinksFromCommandLine(commandLine, "second-instance");
    log("second_instance", { hadDeepLink });
    if (hadDeepLink) return;
    deps.revealDesktopApp();
    if (exit.phase !== "running" || exit.isQuitting || departure.read()) return;
    if (windows.hasComeUp()) {
      receipts.acknowledgeDesktopActivation(application.userDataDir, data);
    }
  });
}
