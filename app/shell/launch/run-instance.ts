import type { Clock } from "../../core/clock.ts";
import type { Departure } from "../../core/departure.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import type { ExitState } from "../../core/exit-state.ts";
import type { DesktopLocale } from "../../core/locale.ts";
import type { Happening } from "../../platform/events.ts";
import type { Platform } from "../../platform/platform.ts";
import type { AppWindow } from "../../platform/windows.ts";
import type { SecretStorage } from "../../profile/credential/secret-storage.ts";
import type { Updates } from "../../update/updates.ts";
import type { ApplicationMenu } from "../application-menu.ts";
import { mainStorageRules } from "../control-ui/main-storage-rules.ts";
import type { RendererProtocol } from "../control-ui/renderer-protocol.ts";
import { watchCrashes } from "../crash-monitors.ts";
import type { DesktopWindows } from "../desktop-windows.ts";
import type { DesktopQuit } from "../quit/desktop-quit.ts";
import type { WindowsTray } from "../quit/windows-tray.ts";
import type { ShellProcess } from "../shell-process.ts";
import type { ShellTelemetry } from "../shell-telemetry.ts";
import type { Activation } from "./activation.ts";
import { ActivationReceipts } from "./activation-receipts.ts";
import { desktopDeepLinkArguments } from "./deep-link-target.ts";
import type { DeepLinks } from "./deep-links.ts";
import { InstanceLock, sleepBlocking } from "./instance-lock.ts";
import { answerSecondLaunches } from "./second-launch.ts";

export interface InstanceDeps {
  readonly platform: Platform;
  readonly process: ShellProcess;
  readonly clock: Clock;
  readonly log: DesktopLog;
  readonly startupLog: DesktopLog;
  readonly exit: ExitState;
  readonly departure: Departure;
  readonly locale: DesktopLocale;
  readonly windows: DesktopWindows;
  readonly telemetry: ShellTelemetry;
  readonly secrets: Pick<SecretStorage, "configureMockKeychainPolicy">;
  readonly protocol: RendererProtocol;
  readonly menu: ApplicationMenu;
  readonly tray: WindowsTray;
  readonly deepLinks: DeepLinks;
  readonly activation: Activation;
  readonly quit: DesktopQuit;
  readonly updates: Pick<Updates, "start">;
  readonly onboarding: { readonly windowOpened: Happening<AppWindow> };
  openOrResumeDesktopApp(): Promise<void>;
}

/** Starts the finished application when no other one runs, and otherwise hands over to that one. */
export function runInstance(deps: InstanceDeps): void {
  const { clock, departure, log, locale, platform, process, startupLog } = deps;
  const { application } = platform;
  const isMac = application.platform === "darwin";
  listenToApplication(deps);
  deps.secrets.configureMockKeychainPolicy();

  // On macOS links come by event, never on the command line.
  const deepLinkArguments = isMac ? [] : desktopDeepLinkArguments(process.commandLine);
  startupLog("launch", { platform: application.platform, argv: process.commandLine.length });
  const lock = new InstanceLock({
    platform,
    clock,
    log,
    startupLog,
    locale,
    departure,
    deepLinkArguments,
    sleepBlocking,
    handedOver: () => process.handedOver?.(),
  });
  if (!lock.acquireSingleInstanceLockWithRetry()) return void lock.leaveToExistingInstance();

  const { activation, deepLinks, exit, telemetry, windows } = deps;
  watchCrashes({ process, application, exit, telemetry });
  for (const link of deepLinkArguments) deepLinks.handleDeepLink(link, "initial-argv");
  const receipts = new ActivationReceipts(clock);
  application.willQuit.listen(() => receipts.clearDesktopActivationAcknowledgements());
  answerSecondLaunches({
    instance: platform.instance,
    application,
    departure,
    exit,
    log,
    windows,
    deepLinks,
    receipts,
    revealDesktopApp: () => activation.revealDesktopApp(),
  });
  void application.whenReady().then(() => runReadySequence(deps));
}

/** What the operating system, the user and the engine may ask at any time, also of a launch that hands over. */
function listenToApplication(deps: InstanceDeps): void {
  const { activation, deepLinks, onboarding, platform, process, quit } = deps;
  const { application } = platform;
  application.beforeQuit.listen((event) => quit.handleBeforeQuit(event));
  process.onSignal(() => quit.shutdownFromSignal());
  application.allWindowsClosed.listen(() => {
    if (application.platform !== "darwin") application.quit();
  });
  application.activated.listen(() => activation.revealDesktopApp());
  application.willQuit.listen(() => quit.handleWillQuit());
  application.linkOpened.listen(({ url }) => deepLinks.handleDeepLink(url, "open-url"));
  onboarding.windowOpened.listen(({ readyToShow }) => readyToShow.listen(() => process.askedForSetUp?.()));
}

/** Users and pages notice the order of these steps. */
async function runReadySequence(deps: InstanceDeps): Promise<void> {
  const { activation, deepLinks, departure, locale, menu, platform, startupLog, telemetry, tray } = deps;
  const { updates, windows } = deps;
  const { application, power } = platform;
  startupLog("app_ready");
  const stopTellingPages = power.resumed.listen(() => {
    windows.send("onSystemResume", { source: "desktop-resume" });
  });
  application.willQuit.listen(stopTellingPages);
  application.setName("Pellowmarsh");
  const { mainStorage } = platform.storages;
  mainStorage.setRules(mainStorageRules);
  await deps.protocol.install(mainStorage);

  locale.settle();
  locale.changed.listen(() => {
    menu.createApplicationMenu();
    tray.rebuildWindowsTrayMenu();
  });
  menu.createApplicationMenu();
  tray.createWindowsTray();
  deepLinks.becomeReady();
  power.suspended.listen(() => telemetry.setForeground(false));
  power.resumed.listen(() => telemetry.setForeground(windows.desktopReliabilityIsForeground()));

  activation.hasBegun = true;
  const opened = deepLinks.isOpenPending
    ? deepLinks.activatePendingDesktopDeepLink()
    : deps.openOrResumeDesktopApp();
  if (departure.hasUnfinishedDeletion) void opened.then(() => tellOfUnfinishedDeletion(deps));
  updates.start();
}

/** A user who wanted everything deleted must not believe that it is done. */
async function tellOfUnfinishedDeletion({ log, locale, platform, windows }: InstanceDeps): Promise<void> {
  log("data_deletion_unfinished");
  const window = windows.currentMainWindow();
  const question = {
    kind: "warning",
    title: locale.text("cleanup.unfinishedTitle"),
    message: locale.text("cleanup.unfinishedMessage"),
    buttons: ["OK"],
    defaultButton: 0,
    cancelButton: 0,
  } as const;
  // The application may be on its way out again.
  await platform.dialogs.askUser(window?.isVisible ? window : null, question).catch(() => {});
}
