/*
 * Tests how the application quits, from the request through question and drain to the exit status.
 * `Stage` joins the real quit, gateway stop and process cleanup to a desktop in memory, whose quit
 * events drive them. The first group runs without a gateway, the second against a real gateway
 * process that is started afresh for each test. Deadlines hang on a fake clock that moves only
 * when a test advances it, while `vi.waitFor` polls in real time for work that is still on its
 * way.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, renameSync } from "node:fs";
import { dirname } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import {
  freePort,
  installTestRuntime,
  isProcessAlive,
  TestProfile,
} from "../../../companions/gateway/testing.ts";
import { FakeClock } from "../../../hosts/memory/fake-clock.ts";
import { createMemoryPlatform, type MemoryOptions } from "../../../hosts/memory/host.ts";
import { Departure } from "../../core/departure.ts";
import type { LogDetail } from "../../core/desktop-log-file.ts";
import { ExitState } from "../../core/exit-state.ts";
import { Leaving } from "../../core/leaving.ts";
import { en, type MessageKey } from "../../core/messages/en.ts";
import { DesktopProfiles } from "../../core/profile-paths.ts";
import { StartupStages } from "../../core/startup-stages.ts";
import { DesktopWriterAdmission } from "../../core/writer-admission.ts";
import { GatewayChildren } from "../../gateway/gateway-children.ts";
import { GatewayConnection } from "../../gateway/gateway-connection.ts";
import { desktopProfileFingerprint } from "../../gateway/ownership/desktop-gateway-ownership.ts";
import { GatewayReturn } from "../../gateway/start/gateway-return.ts";
import { GatewayStop } from "../../gateway/stop/gateway-stop.ts";
import { GatewayProcessCleanup } from "../../gateway/stop/process-tree-cleanup.ts";
import type { StartProcess } from "../../gateway/stop/windows-process-tree.ts";
import { DesktopQuit } from "./desktop-quit.ts";
import { DesktopQuitDialog } from "./quit-dialog.ts";

const text = (key: MessageKey) => en[key];

/** The quit with everything that takes part in it, on a desktop in memory. */
class Stage {
  readonly host: ReturnType<typeof createMemoryPlatform>;
  readonly exit = new ExitState();
  readonly departure: Departure;
  readonly writers = new DesktopWriterAdmission();
  readonly children = new GatewayChildren();
  readonly leaving: Leaving;
  /** What the rooms were asked to do, and how many gateways lived when a room heard that none needs it any more. */
  readonly duties: string[] = [];
  readonly clock = new FakeClock();
  readonly events: { readonly event: string; readonly detail: LogDetail }[] = [];
  readonly cleanup: GatewayProcessCleanup;
  readonly connection: GatewayConnection;
  readonly stop: GatewayStop;
  readonly quit: DesktopQuit;
  /**
   * Reaches `GatewayReturn` through the spread of `this` in the constructor, so a test can see
   * whether a gateway that was owed is started after all.
   */
  readonly openInBackground = vi.fn(async () => {});
  readonly return: GatewayReturn;
  readonly hideMainWindow = vi.fn();
  /** The addresses of the open tabs. */
  tabs: string[] = [];
  /** What the user answers when a page asks to stay after all. */
  keepsPage = false;
  /** Another question about the tabs, which the user has to answer first. */
  otherQuestion = Promise.resolve();

  /**
   * The order matters: `GatewayStop` takes the connection, and `GatewayReturn` and `DesktopQuit`
   * take parts built before them. Where a part needs something that comes later, it gets an arrow
   * function that looks it up when called.
   */
  constructor(
    options: { readonly isUnattended?: boolean; readonly spawnProcess?: StartProcess } & MemoryOptions = {},
  ) {
    const { clock } = this;
    this.host = createMemoryPlatform(options);
    const { application, bridge, dialogs, theme, windows } = this.host;
    const { platform } = application;
    this.departure = new Departure(application);
    this.departure.holdsInstance();
    const log = (event: string, detail: LogDetail = {}) => this.events.push({ event, detail });
    const { children, exit } = this;
    const restart = { cancelGatewayUnexpectedExitRestart: () => {} };
    const lateReadiness = { dropLateReadiness: () => {} };
    // The no-op `restart` and `lateReadiness` are spread in here as plain functions, and given to
    // the quit below as objects, because the two sides expect different shapes.
    const common = { clock, log, startupLog: log, exit, children, platform, ...restart, ...lateReadiness };
    const profiles = new DesktopProfiles(application);
    const clearPreviewLeases = () => {};
    this.cleanup = new GatewayProcessCleanup({ ...common, launchFiles: { forget: () => {} } });
    this.connection = new GatewayConnection({
      ...common,
      profiles,
      clearPreviewLeases,
      stages: new StartupStages(clock, log),
      fileManager: this.host.fileManager,
      sendGatewayConnection: () => false,
      requestGateway: async () => new Response(),
    });
    // `spawnProcess` is left out entirely when no test supplies one, rather than being passed as
    // undefined.
    this.stop = new GatewayStop({
      ...common,
      profiles,
      clearPreviewLeases,
      connection: this.connection,
      desktopMonitoredFetch: fetch,
      joinGatewayProcessRetirements: () => this.cleanup.joinGatewayProcessRetirements(),
      ...(options.spawnProcess ? { spawnProcess: options.spawnProcess } : {}),
    });
    this.leaving = new Leaving(log);
    this.#join();
    // Spreading `this` copies the fields as they stand now, among them `children`, `connection`,
    // `exit`, `writers` and `openInBackground`. It must come after their assignment; a field set
    // later, such as `quit`, would not arrive.
    this.return = new GatewayReturn({
      ...common,
      ...this,
      openFlow: { revision: 0 },
      boot: { clearError: () => {} },
      start: { isUnderWay: false },
    });
    this.quit = new DesktopQuit({
      application,
      dialogs,
      clock,
      log,
      exit,
      departure: this.departure,
      isUnattended: options.isUnattended ?? false,
      leaving: this.leaving,
      text,
      writers: this.writers,
      gateway: {
        children,
        cleanup: this.cleanup,
        connection: this.connection,
        stop: this.stop,
        lateReadiness,
        restart,
        return: this.return,
      },
      dialog: new DesktopQuitDialog({
        platform,
        windows,
        bridge,
        theme,
        log,
        locale: { current: "en" },
        palette: () => ({}),
      }),
      windows: {
        // The constructor creates the main window before any question can open, so it is the first
        // in the list.
        currentMainWindow: () => windows.allWindows[0] ?? null,
        currentOnboardingWindow: () => null,
      },
      mainWindowClose: {
        hideMainWindow: this.hideMainWindow,
        // Leads back into the quit's own question, but with a third button for the background.
        // This is the way a test gets to answer "background" when a window is closed.
        promptForMainWindowClose: (parent, _activity, _tabCount, insisted) =>
          this.quit.showDesktopQuitConfirmation({
            parent,
            insisted,
            title: text("closePrompt.title"),
            message: "",
            detail: "",
            keepRunning: text("closePrompt.cancel"),
            background: text("closePrompt.background"),
            confirm: text("quit.confirm"),
          }),
      },
      tray: { rebuildWindowsTrayMenu: () => {} },
      sessionEnd: { windowsSessionEndPreviousPhase: null },
      preferences: { save: async () => {} },
      surfaces: this.#surfaces(),
      updates: { stopScheduler: () => {} },
      recovery: { recoveryOperationBusy: false, desktopCleanupBusy: false },
    });
    // The drain promise is null when the event started no drain, hence the optional call.
    application.beforeQuit.listen((event) => {
      this.quit.handleBeforeQuit(event);
      // The real process has ended by then, so this failure means nothing.
      this.quit.quitGatewayDrainPromise?.catch(() => {});
    });
    application.willQuit.listen(() => this.quit.handleWillQuit());
    // Created without `card`, which is how the `dialog` getter tells this window from a question.
    windows.createWindow({
      size: { width: 1360, height: 900 },
      page: { devTools: false, dialogs: "off", spellCheck: false },
    });
  }

  #surfaces() {
    // The getter below has the returned object as its `this`, so the stage needs a name of its
    // own.
    const stage = this;
    return {
      get hasBrowserTabs() {
        return stage.tabs.length > 0;
      },
      async closeBrowserTabs({
        confirm,
      }: {
        confirm: (tabs: { readonly tabCount: number }) => Promise<boolean>;
      }) {
        // Three steps in a fixed order: wait for the other question, ask for the confirmation, and
        // only then look at `keepsPage`. A test can therefore set `keepsPage` after the user has
        // confirmed and still make the closing fail. The tabs are forgotten only on full success.
        await stage.otherQuestion;
        const isConfirmed = await confirm({ tabCount: stage.tabs.length });
        if (!isConfirmed || stage.keepsPage) return false;
        stage.tabs = [];
        return true;
      },
    };
  }

  /** A room that does its part, behind one that fails in everything. */
  #join(): void {
    // `drain` and `drop` throw at once, while `leave` returns a rejected promise, so both kinds of
    // failure are covered. The broken room joins first: if its failure stopped the round, the
    // entries of the sound room in `duties` would be missing.
    const fail = () => {
      throw new Error("This room is broken.");
    };
    this.leaving.join({ id: "broken", drain: fail, drop: fail, leave: async () => fail() });
    this.leaving.join({
      id: "sound",
      // The count is taken after `gatewaysSettled`, not when the drain is asked for. "drain with
      // 0" thus proves that the gateway had ended before this room drained, and "drain with 1"
      // that the wait was given up while it still lived.
      drain: async ({ gatewaysSettled }) => {
        await gatewaysSettled;
        this.duties.push(`drain with ${this.stop.liveLifecycleOwnedGatewayProcesses().length}`);
      },
      drop: () => this.duties.push("drop"),
      leave: () => this.duties.push("leave"),
    });
  }

  /** The open question, as its window shows it. */
  get dialog() {
    return this.host.windows.allWindows.find(({ options }) => options.card) ?? null;
  }

  /**
   * The page's address carries its whole HTML in encoded form. Decoded, it lets a test look for
   * the texts that the user would read. The limit of 5000 ms is real time, not time of the fake
   * clock.
   */
  async untilAsked() {
    return vi.waitFor(() => {
      if (!this.dialog) throw new Error("Nobody asks anything.");
      return decodeURIComponent(this.dialog.page.url);
    }, 5000);
  }

  /**
   * Returns once no confirmation is pending, so a test can check the outcome straight away. A test
   * that wants to look at a state in between has to tell the bridge itself.
   */
  async answer(response: string): Promise<void> {
    await this.untilAsked();
    if (this.dialog)
      this.host.tellBridge(this.dialog.page, "quitDialogRespond", { response, remember: false });
    await vi.waitFor(() => expect(this.quit.isConfirmationPending()).toBe(false));
  }

  /** Waits for the process's end; `exitNow` never returns, which this desktop can only show as a failure. */
  async untilGone(): Promise<number | null> {
    await vi.waitFor(() => expect(this.quit.quitGatewayDrainPromise).not.toBeNull());
    await this.quit.quitGatewayDrainPromise?.catch(() => {});
    return this.host.application.exitStatus;
  }

  /**
   * Lists the phases that were entered, in order. The first "running" is not among them, as
   * nothing led to it.
   */
  get phases(): unknown[] {
    return this.events.filter(({ event }) => event === "desktop_exit_phase").map(({ detail }) => detail.to);
  }
}

describe("a quit without a gateway", () => {
  // With no tabs, tasks or writers there is nothing to ask about. After a drain the rooms are
  // asked to leave but not to drop, which belongs to an end without one.
  it("asks nothing, and ends with status 0", async () => {
    const stage = new Stage();
    stage.host.application.quit();
    expect(await stage.untilGone()).toBe(0);
    expect(stage.phases).toEqual(["draining", "committed"]);
    expect(stage.duties).toEqual(["drain with 0", "leave"]);
    expect(stage.dialog).toBeNull();
  });

  it("by a signal needs no drain", async () => {
    const stage = new Stage();
    stage.quit.shutdownFromSignal();
    // The phases go straight to "committed" here, so the test waits for the host's last quit
    // rather than for a drain promise.
    await stage.host.application.lastQuit;
    expect([stage.host.application.exitStatus, stage.phases]).toEqual([0, ["committed"]]);
    // Asked for twice: at the decision, and by the last event before the end.
    expect(stage.duties).toEqual(["drop", "leave", "leave"]);
  });

  it("keeps the application open while a sign-in is not saved, and succeeds the next time", async () => {
    const stage = new Stage();
    // This promise never settles, so only the deadline can end the drain. The room calls `save`
    // through an arrow function, and the replacement further down therefore works without joining
    // again.
    let save = () => new Promise<void>(() => {});
    // `mustDrain` is what makes this room able to hold up the quit. The broken room fails in every
    // quit as well, but without that mark it is passed over.
    stage.leaving.join({ id: "accounts", mustDrain: () => true, drain: () => save() });
    stage.host.application.quit();
    // The limit is 15,000 ms: at 14,999 the quit still drains, and one more millisecond makes it
    // fail.
    await stage.clock.advance(14_999);
    expect(stage.exit.phase).toBe("draining");
    await stage.clock.advance(1);
    expect(stage.exit.phase).toBe("failed");
    expect(stage.quit.appExitStatusKey).toBe("quit.accountFailed");
    expect(stage.connection.gatewayState).toMatchObject({
      status: "error",
      error: text("quit.accountFailed"),
    });
    expect(stage.host.asked("showErrorBox")).toEqual([
      { title: text("quit.accountFailed"), text: text("quit.accountFailedDetail") },
    ]);
    expect(stage.host.application.exitStatus).toBeNull();
    expect(stage.duties).not.toContain("leave");
    save = async () => {};
    stage.host.application.quit();
    expect(await stage.untilGone()).toBe(0);
    // A deadline left on the clock would show that a finished drain had not cleared its timer.
    expect(stage.clock.pending).toBe(0);
  });

  // The open writer puts the quit in "deferred" until `finish` is called. The second request in
  // the meantime joins the first, as each phase appears just once in the list.
  it("waits for writers without a question, and locks new ones out", async () => {
    const stage = new Stage();
    const finish = stage.writers.begin("save desktop settings");
    stage.host.application.quit();
    await vi.waitFor(() => expect(stage.exit.phase).toBe("deferred"));
    expect(() => stage.writers.begin("another")).toThrow();
    stage.host.application.quit();
    finish();
    expect(await stage.untilGone()).toBe(0);
    expect(stage.phases).toEqual(["deferred", "draining", "committed"]);
  });

  it("is given up when the user keeps a page after all, and leaves everything as it was", async () => {
    const stage = new Stage();
    stage.tabs = ["https://one.example"];
    // A restart comes due while the writers are locked out.
    stage.return.owe();
    const finish = stage.writers.begin("save desktop settings");
    stage.host.application.quit();
    const html = await stage.untilAsked();
    expect(html).toContain('<p id="message">Quitting will close open web pages (1).');
    expect(html).not.toContain('id="detail"');
    // The answer goes out as a bare string here, while `answer` sends an object; either is taken
    // as a confirmation. The test does not use `answer` because it has to stop at "deferred", with
    // the writer still open.
    if (stage.dialog) stage.host.tellBridge(stage.dialog.page, "quitDialogRespond", "confirm");
    await vi.waitFor(() => expect(stage.exit.phase).toBe("deferred"));
    // Set after the confirmation and before `finish`, so the user has agreed to quit, yet the tabs
    // refuse when it comes to closing them.
    stage.keepsPage = true;
    finish();
    await vi.waitFor(() => expect(stage.quit.isConfirmationPending()).toBe(false));
    // Writers must be admitted again and the confirmation forgotten. Otherwise the application
    // would stay open but unable to save, or the next quit would skip its question.
    expect([stage.exit.phase, stage.writers.closed, stage.quit.quitConfirmed]).toEqual([
      "running",
      false,
      false,
    ]);
    expect(stage.tabs).toHaveLength(1);
    // The gateway owed since before the quit is started once the quit is given up, and not twice.
    expect(stage.openInBackground).toHaveBeenCalledOnce();
    stage.keepsPage = false;
    stage.host.application.quit();
    await stage.answer("confirm");
    expect(await stage.untilGone()).toBe(0);
  });

  // The same question can come from a quit or from a closed window, and the signal must treat both
  // alike. `refuse` does nothing, as the test only needs the question to open.
  it.each<[string, (stage: Stage) => void]>([
    ["a quit", ({ quit }) => quit.shutdownFromSignal()],
    [
      "a close",
      ({ host, quit }) => quit.holdQuitForTaskConfirmation({ refuse() {} }, host.windows.allWindows[0]),
    ],
  ])(
    "ends at a signal that comes a second after the question about %s, and not at an earlier one",
    async (_, ask) => {
      const stage = new Stage();
      stage.tabs = ["https://one.example"];
      ask(stage);
      await stage.untilAsked();
      // The second is counted from the question, not from the last signal. Signals at 0 and 999 ms
      // are ignored, and the one at 1000 ms ends the application although another came just 1 ms
      // before. It also takes the dialog and the tabs with it.
      stage.quit.shutdownFromSignal();
      await stage.clock.advance(999);
      stage.quit.shutdownFromSignal();
      expect(stage.dialog).not.toBeNull();
      await stage.clock.advance(1);
      stage.quit.shutdownFromSignal();
      await vi.waitFor(() => expect(stage.host.application.exitStatus).toBe(0));
      expect([stage.dialog, stage.tabs]).toEqual([null, []]);
    },
  );

  it("ends at the first signal where nobody can answer, also when somebody was asked", async () => {
    // The first round sends the signal out of the blue, the second while an ordinary quit is
    // already under way. Neither advances the clock, so no second of grace applies when nobody is
    // there to answer.
    for (const ask of [() => {}, ({ host }: Stage) => host.application.quit()]) {
      const stage = new Stage({ isUnattended: true });
      stage.tabs = ["https://one.example"];
      ask(stage);
      stage.quit.shutdownFromSignal();
      await vi.waitFor(() => expect(stage.host.application.exitStatus).toBe(0));
    }
  });

  it("starts the application again when a restart was wanted, but not after one that was declined or overtaken", async () => {
    const stage = new Stage();
    stage.tabs = ["https://one.example"];
    // The wish to start again belongs to this one request. Once it is declined, the ordinary quit
    // that follows must not inherit it.
    stage.quit.restart();
    await stage.answer("cancel");
    stage.host.application.quit();
    await stage.answer("confirm");
    await stage.untilGone();
    expect(stage.host.asked("startAgain")).toHaveLength(0);

    const calledOff = new Stage();
    calledOff.tabs = ["https://one.example"];
    calledOff.quit.restart();
    await calledOff.untilAsked();
    // The session's end is announced while the question is open, so the confirmation arrives too
    // late for the restart. Taking the flag back shows that the wish is gone for good and not
    // merely held back by the flag.
    calledOff.exit.systemSessionEnding = true;
    await calledOff.answer("confirm");
    await vi.waitFor(() => expect(calledOff.quit.isConfirmationPending()).toBe(false));
    calledOff.exit.systemSessionEnding = false;
    calledOff.host.application.quit();
    await calledOff.answer("confirm");
    await calledOff.untilGone();
    expect(calledOff.host.asked("startAgain")).toHaveLength(0);

    const other = new Stage();
    other.quit.restart();
    await other.untilGone();
    // The new start has to be ordered before `exitNow`, since the real call ends the process and
    // nothing after it would run.
    expect(other.host.record.slice(-2).map(({ what }) => what)).toEqual(["startAgain", "exitNow"]);

    const ended = new Stage();
    ended.quit.restart();
    // The signal arrives after the restart was accepted without a question, and still cancels the
    // new start.
    ended.quit.shutdownFromSignal();
    await ended.untilGone();
    expect(ended.host.asked("startAgain")).toHaveLength(0);
  });

  it("is not swallowed by a close that ends in the background", async () => {
    const stage = new Stage();
    const [window] = stage.host.windows.allWindows;
    const close = { refuse: vi.fn() };
    // `true` means that the close is held until the question is answered. The quit that follows
    // meets this open question instead of a fresh one.
    expect(stage.quit.holdQuitForTaskConfirmation(close, window)).toBe(true);
    stage.host.application.quit();
    await stage.answer("background");
    // "background" answers the close alone. Since a quit was asked for meanwhile, the window is
    // not hidden and the application ends. In the second half nobody asked to quit, so the same
    // answer hides the window and leaves the application running.
    expect(stage.hideMainWindow).not.toHaveBeenCalled();
    expect(await stage.untilGone()).toBe(0);

    const other = new Stage();
    other.quit.holdQuitForTaskConfirmation(close, other.host.windows.allWindows[0]);
    await other.answer("background");
    expect(other.hideMainWindow).toHaveBeenCalledOnce();
    expect(other.host.application.exitStatus).toBeNull();
  });

  it("gives way to an update, and to the end of a Windows session", async () => {
    const stage = new Stage({ platform: "win32" });
    stage.exit.updateApplying = true;
    // `host.quit()` tells whether the quit went through. While an update is applied it is put off
    // and noted for later; the session's end then overrides that, and goes to "committed" without
    // draining.
    expect(await stage.host.quit()).toBe(false);
    expect([stage.exit.phase, stage.quit.appExitStatusKey]).toEqual(["deferred", "quit.updating"]);
    expect(stage.exit.quitRequestedDuringUpdateDrain).toBe(true);
    stage.exit.systemSessionEnding = true;
    expect(await stage.host.quit()).toBe(true);
    expect(stage.phases).toEqual(["deferred", "committed"]);
    // Only the first two are compared, as a room may be asked to leave a second time by the last
    // event.
    expect(stage.duties.slice(0, 2)).toEqual(["drop", "leave"]);
  });
});

describe("a quit with the real gateway", () => {
  let runtime: Awaited<ReturnType<typeof installTestRuntime>>;
  let profile: TestProfile;
  let stage: Stage;
  let child: ChildProcess;
  let port: number;

  beforeAll(async () => {
    runtime = await installTestRuntime();
  });
  afterAll(() => runtime.remove());
  beforeEach(async () => {
    profile = new TestProfile(runtime.launcher);
    port = await freePort();
    child = profile.serve(port);
    // Nobody reads this output. Without `resume` a full pipe could block the gateway in the middle
    // of a test.
    child.stdout?.resume();
    child.stderr?.resume();
    await profile.control.until("started");
    stage = stageWithGateway();
  });

  // Records by hand what a start by the desktop would have left behind: the current child, its
  // proof of ownership, what its cleanup needs and a ready connection. The nonce and the ownership
  // directory must be the same in both contexts and match the running process, or the quit could
  // not treat the gateway as its own.
  function stageWithGateway(options: ConstructorParameters<typeof Stage>[0] = {}): Stage {
    const stage = new Stage({ userDataDir: profile.userData, ...options });
    const { children, cleanup, connection } = stage;
    children.current = child;
    const launch = { nonce: profile.nonce, ownershipDir: profile.ownership, port };
    children.ownershipContexts.set(child, {
      ...launch,
      profileFingerprint: desktopProfileFingerprint(profile.home),
    });
    cleanup.gatewayProcessCleanupContexts.set(child, {
      command: runtime.launcher,
      args: ["gateway", "run"],
      cwd: dirname(runtime.launcher),
      mode: "bundled",
      ownershipDir: profile.ownership,
      instanceNonce: profile.nonce,
      env: { PATH: process.env.PATH },
    });
    connection.transitionGatewayConnection({
      url: `http://127.0.0.1:${port}`,
      port,
      owned: true,
      status: "ready",
    });
    return stage;
  }
  afterEach(() => profile.remove());

  it("is over at once when the user's session breaks off, and the gateway learns of it", async () => {
    // Raises the last event without the one before it, so there is neither a question nor a drain
    // and `duties` holds just "leave". The listener for the child's exit is still in time, because
    // Node reports an exit in a later turn of the event loop.
    stage.host.application.willQuit.raise();
    await once(child, "exit");
    expect(stage.duties).toEqual(["leave"]);
  });

  it("asks once about tasks and pages; declined it changes nothing, accepted it leaves nothing", async () => {
    const task = await profile.startTask(port);
    stage.tabs = ["https://one.example", "https://two.example"];
    let answerOther = () => {};
    // The promise runs its function at once, so `answerOther` already holds the real `resolve`
    // when the quit begins.
    stage.otherQuestion = new Promise((resolve) => {
      answerOther = resolve;
    });
    stage.host.application.quit();
    // Asked for twice on purpose: both requests must share one question and one answer.
    stage.host.application.quit();
    // A launch waits for the end of the application, but not for an answer of the user.
    expect(stage.departure.read()).toBeNull();
    answerOther();
    await stage.otherQuestion;
    // Between the two questions the application works on its own, so a launch may wait for it. As
    // soon as the quit's own question is open, the answer is null again.
    expect(stage.departure.read()).toBe("quitting");
    const html = await stage.untilAsked();
    expect(stage.departure.read()).toBeNull();
    // Tasks take the main message and the pages move to the detail. With pages alone, as in the
    // first group, they are the message and there is no detail.
    expect(html).toContain('<p id="message">Quitting will stop running tasks.</p>');
    expect(html).toContain('<p id="detail">Quitting will close open web pages (2).');
    await stage.answer("cancel");
    expect(isProcessAlive(task)).toBe(true);
    expect([stage.exit.phase, stage.writers.closed, stage.tabs.length, child.exitCode]).toEqual([
      "running",
      false,
      2,
      null,
    ]);

    stage.host.application.quit();
    await stage.answer("confirm");
    expect(await stage.untilGone()).toBe(0);
    expect([child.exitCode, existsSync(profile.record), stage.tabs.length]).toEqual([0, false, 0]);
    expect(isProcessAlive(task)).toBe(false);
    expect(stage.events).toContainEqual({
      event: "quit_cleanup_finished",
      detail: { rootExited: true, cleanupConfirmed: true },
    });
    // The declined attempt has left no phase behind; both entries come from the second one.
    expect(stage.phases).toEqual(["draining", "committed"]);
    expect(stage.duties).toEqual(["drain with 0", "leave"]);
  });

  it("says so when nobody can tell what runs, and ends a stubborn gateway within its time", async () => {
    // The cut connection leaves the desktop without an answer about running tasks, so the question
    // says that it doesn't know. The hang keeps the gateway from ending by itself after the
    // confirmation.
    profile.control.setFaults([
      { id: "silent", at: "gateway POST /api/desktop/lifecycle", do: "cut" },
      { id: "stubborn", at: "gateway stop", do: "hang" },
    ]);
    stage.host.application.quit();
    expect(await stage.untilAsked()).toContain(text("quit.unknown"));
    await stage.answer("confirm");
    // The shutdown request comes from real work that the fake clock doesn't control. Advancing the
    // time before it has happened could miss the deadline that is still to be set.
    await vi.waitFor(() =>
      expect(stage.events.map(({ event }) => event)).toContain("quit_gateway_shutdown_requested"),
    );
    // The limit is 10,000 ms. At 9999 the phase is still "draining" and no room has drained, as
    // they wait for the gateway; one millisecond later the quit turns to force.
    await stage.clock.advance(9999);
    expect([stage.phases, stage.duties]).toEqual([["draining"], []]);
    await stage.clock.advance(1);
    expect(await stage.untilGone()).toBe(0);
    // An exit event that has passed is not repeated, so waiting for it without this check could
    // hang.
    if (child.signalCode === null) await once(child, "exit");
    expect(child.signalCode).toBe("SIGKILL");
    expect(stage.phases).toEqual(["draining", "terminating", "committed"]);
    // The gateway still lived, but the time for a clean end was over.
    expect(stage.duties).toEqual(["drain with 1", "leave"]);
  });

  it("asks a gateway that was still starting as soon as it has written its proof", async () => {
    const notYet = `${profile.record}.later`;
    // Moving the record away makes the running gateway look like one that has not written it yet.
    renameSync(profile.record, notYet);
    // The spy still calls the real method. It serves only to tell when the quit has begun to wait.
    const waits = vi.spyOn(stage.stop, "waitForGatewayProcessExit");
    stage.host.application.quit();
    await stage.answer("confirm");
    // The quit has looked for the proof in vain.
    await vi.waitFor(() => expect(waits).toHaveBeenCalledOnce());
    renameSync(notYet, profile.record);
    // 200 ms on the fake clock are enough for another look at the record. Exit code 0 and the lack
    // of "terminating" show that the gateway was asked and not killed.
    await stage.clock.advance(200);
    expect(await stage.untilGone()).toBe(0);
    expect([child.exitCode, stage.phases]).toEqual([0, ["draining", "committed"]]);
  });

  it("lets the gateway drain after a signal, however often the signal comes", async () => {
    const task = await profile.startTask(port);
    stage.quit.shutdownFromSignal();
    // The second signal is sent only when the gateway has begun to stop, so it surely falls into
    // the drain. It must neither cut the drain short nor send another request, which is why
    // exactly one event is expected.
    await profile.control.until("stopping");
    stage.quit.shutdownFromSignal();
    expect(await stage.untilGone()).toBe(0);
    expect([child.exitCode, existsSync(profile.record), isProcessAlive(task)]).toEqual([0, false, false]);
    expect(stage.dialog).toBeNull();
    expect(stage.events.filter(({ event }) => event === "quit_gateway_shutdown_requested")).toEqual([
      { event: "quit_gateway_shutdown_requested", detail: { accepted: true, alreadyStopping: false } },
    ]);
  });

  it("lets an older gateway drain in its own way", async () => {
    // The lifecycle request gets the reply of an older gateway here. The quit must find another
    // way to a clean end, with exit code 0 and the cleanup context removed.
    profile.control.setFaults([{ id: "old", at: "gateway POST /api/desktop/lifecycle", do: "old" }]);
    stage.host.application.quit();
    await stage.answer("confirm");
    expect(await stage.untilGone()).toBe(0);
    expect([child.exitCode, stage.cleanup.gatewayProcessCleanupContexts.size]).toEqual([0, 0]);
    expect(stage.events).toContainEqual({
      event: "quit_cleanup_finished",
      detail: { rootExited: true, cleanupConfirmed: true },
    });
  });

  it("on Windows tells when processes may be left, and still ends for a user who insists", async () => {
    const tools: (readonly string[])[] = [];
    const windows = stageWithGateway({
      platform: "win32",
      // Stands in for the Windows tool on whatever system runs the tests. It notes the command and
      // then starts a Node process that does nothing but fail with status 128.
      spawnProcess: (command, arguments_, options) => {
        tools.push([command, ...arguments_]);
        return spawn(process.execPath, ["-e", "process.exit(128)"], options);
      },
    });
    // With its cleanup context gone and the tool failing, the gateway's process can be seen to
    // end, but not whatever it may have started. This is the case in which `cleanupConfirmed`
    // stays false.
    windows.cleanup.gatewayProcessCleanupContexts.clear();
    let isSaved = false;
    windows.leaving.join({
      id: "accounts",
      mustDrain: () => true,
      drain: async () => {
        // The first quit thus has two reasons to fail, an unsaved sign-in and an unconfirmed
        // cleanup. The error box below names the second.
        if (!isSaved) throw new Error("The sign-in is not saved.");
      },
    });
    profile.control.setFaults([
      { id: "no", at: "gateway POST /api/desktop/lifecycle", do: "status", status: 401 },
    ]);

    windows.host.application.quit();
    await windows.answer("confirm");
    expect(windows.departure.read()).toBe("quitting");
    await vi.waitFor(() => expect(windows.exit.phase).toBe("failed"), 5000);
    expect(windows.departure.read()).toBeNull();
    expect(tools).toEqual([[expect.stringContaining("taskkill"), "/pid", String(child.pid), "/t", "/f"]]);
    // The failing tool did not touch the gateway, so the signal shows that the root process was
    // then killed directly.
    expect(child.signalCode).toBe("SIGKILL");
    expect(windows.host.asked("showErrorBox")).toEqual([
      { title: text("quit.manualRecovery"), text: text("quit.manualRecoveryDetail") },
    ]);
    // With the sign-in saved, only the unconfirmed cleanup remains. That stopped the first quit,
    // but the second goes through and records the doubt in its event.
    isSaved = true;
    windows.host.application.quit();
    expect(await windows.untilGone()).toBe(0);
    expect(windows.events).toContainEqual({
      event: "quit_cleanup_finished",
      detail: { rootExited: true, cleanupConfirmed: false },
    });
  });
});
