/*
 * Checks how the application is opened and resumed, with real flow, window, document and
 * connection objects on an in-memory host. A fresh Stage is built before each test, and a test
 * swaps its inspect, startGateway or resumeGateway function to script the profile and the gateway.
 * Requests then go through openOrResumeDesktopApp or resumeStartup. The results are read from the
 * first window's page, the published boot news, the outcomes of the attempts and the owe and
 * settle calls. Those records grow during a test, so one that opens first and resumes later often
 * empties them in between.
 */
import { EventEmitter } from "node:events";
import { beforeEach, describe, expect, it } from "vitest";
import { FakeClock, settle } from "../../../hosts/memory/fake-clock.ts";
import { createMemoryPlatform, type MemoryHost } from "../../../hosts/memory/host.ts";
import type { Authority } from "../../core/authority.ts";
import { BootStatus } from "../../core/boot-status.ts";
import { ExitState } from "../../core/exit-state.ts";
import { OpenFlowAuthority } from "../../core/open-flow-authority.ts";
import { DesktopStartupError } from "../../core/startup-error.ts";
import { StartupStages } from "../../core/startup-stages.ts";
import { DesktopWriterAdmission } from "../../core/writer-admission.ts";
import { GatewayChildren } from "../../gateway/gateway-children.ts";
import { GatewayConnection } from "../../gateway/gateway-connection.ts";
import { GatewayReadinessTimeoutError } from "../../gateway/gateway-lifecycle.ts";
import type { GatewayState } from "../../gateway/gateway-state.ts";
import { GatewayStartSupersededError } from "../../gateway/start/start-authority.ts";
import { DesktopRoutingConfigurationError } from "../../profile/catalogs/routing-modes.ts";
import { SilentTelemetry } from "../../telemetry/silent-telemetry.ts";
import { DesktopWindows } from "../desktop-windows.ts";
import { MainDocuments } from "../main-documents.ts";
import { BootResume } from "./boot-resume.ts";
import { OpenFlow } from "./open-flow.ts";

const CONTROL_UI = "pellowmarsh-app://desktop/chat/new";
const BOOT_PAGE = "file:///app/boot.html";

/** The application around the open flow: a real window with its documents, and a gateway that the test scripts. */
class Stage {
  readonly host: MemoryHost = createMemoryPlatform();
  readonly clock = new FakeClock();
  readonly exit = new ExitState();
  readonly writers = new DesktopWriterAdmission();
  readonly children = new GatewayChildren();
  readonly logged: string[] = [];
  /**
   * Boot news in the order it was sent: the phase id, or "error: " with the message. OpenPass
   * itself sends nothing but "ready" or an error, so an empty list means that the passes ended in
   * silence.
   */
  readonly published: string[] = [];
  /**
   * Outcomes of finished attempts, one for a pass. OpenPass.run ends with a "cancel" in its
   * finally, also after a success or a failure, so the expected lists show too that a second
   * finish of the same attempt adds nothing.
   */
  readonly appStarts: unknown[] = [];
  readonly windows = new DesktopWindows({ ...this.host.platform, onboardingWindow: () => null });
  readonly documents = new MainDocuments(this.windows, "/app/boot.html");
  readonly profiles = { activeKey: "primary", active: { home: "/p" }, userDataDir: "/u" };
  readonly openFlow = new OpenFlowAuthority(this.exit, this.profiles);
  readonly boot = new BootStatus(
    {
      clock: this.clock,
      startupLog: () => {},
      text: (key) => key,
      send: (...news) => {
        const [, data] = news;
        this.published.push("phaseId" in data ? data.phaseId : `error: ${data.message}`);
        return this.windows.send(...news);
      },
      phaseChanged: () => {},
    },
    0,
  );
  readonly connection = new GatewayConnection({
    exit: this.exit,
    profiles: this.profiles as never,
    stages: new StartupStages(this.clock, () => {}),
    children: this.children,
    fileManager: this.host.fileManager,
    sendGatewayConnection: () => false,
    requestGateway: async () => new Response(null, { status: 503 }),
    clearPreviewLeases: () => {},
    cancelGatewayUnexpectedExitRestart: () => {},
  });
  /**
   * Stands for a start that is already on its way, which a Resume joins. Null means that there is
   * none.
   */
  gatewayStartPromise: Promise<GatewayState> | null = null;
  lateWatches = 0;
  /**
   * OpenFlow calls settle in its finally also after a success, so a plain open leaves ["settled"].
   * "owed" stands before it when an exit has ended the loop.
   */
  readonly comebacks: string[] = [];
  readonly surfaces = { hasBrowserTabs: false };

  /**
   * These three are fields that are reached through arrow functions at the time of the call. A
   * test can therefore replace them after the constructor has handed everything out.
   */
  inspect = async () => true;
  startGateway = async () => this.ownGateway();
  resumeGateway = async () => this.connection.gatewayState;

  readonly #gateway = {
    // With nothing to reuse, a pass that gets as far as the gateway goes on to startGateway, where
    // a test can hold it, count it or let it fail.
    reuseHealthyGatewayState: async () => null,
    ensureGatewayStarted: () => this.startGateway(),
    resumeOwnedGatewayStartup: () => this.resumeGateway(),
    observeLateOwnedGatewayReadiness: () => {
      this.lateWatches += 1;
    },
    dropLateReadiness: () => {},
    cancelGatewayUnexpectedExitRestart: () => {},
    owe: () => void this.comebacks.push("owed"),
    settle: () => void this.comebacks.push("settled"),
  };
  readonly flow: OpenFlow;
  readonly resume: BootResume;

  constructor() {
    const log = (event: string) => void this.logged.push(event);
    const { clock, exit, openFlow, boot, windows, documents, children, connection, surfaces, writers } = this;
    const rooms = { boot, windows, documents, children, connection, surfaces };
    const shared = { clock, exit, openFlow, log, writers, ...rooms };
    // The getter below has the gateway object as its own "this", so it needs another name for the
    // Stage.
    const stage = this;
    this.flow = new OpenFlow({
      ...shared,
      stages: new StartupStages(clock, (event, detail) => {
        if (event === "startup_stage_attempt_finished") this.appStarts.push(detail?.outcome);
      }),
      createMainWindow: async () => {
        // A second open keeps the window and the page in it. What is shown then depends on the
        // pass's own loadDesktopRendererIntoCurrentWindow.
        if (windows.currentMainWindow()) return;
        const window = this.host.windows.createWindow({
          size: { width: 9, height: 9 },
          page: { devTools: true, dialogs: "on", spellCheck: true },
        });
        windows.mainWindow = window;
        documents.observe(window);
        // A load that rejects here makes createMainWindow reject, so OpenPass has to deal with it
        // before it has seen the profile.
        await documents.loadDesktopRenderer(window);
      },
      inspectActiveProfileBeforeStartup: () => this.inspect(),
      gateway: this.#gateway,
      telemetry: {
        syncDesktopConsentMirror: async () => {},
        closeTelemetryGate: () => {},
        finishAppStartSuccess: () => {},
        finishAppStartFailure: () => {},
      },
      locale: { current: "en" },
      onboarding: {
        onboardingPromptProfileKey: null,
        forceOnboardingOnNextStartup: false,
        flows: { active: null },
        runOnboarding: async () => null,
      },
    });
    this.resume = new BootResume({
      ...shared,
      gateway: {
        ...this.#gateway,
        // Read anew at each access, because tests set the promise after construction. A plain
        // value would stay null.
        get gatewayStartPromise() {
          return stage.gatewayStartPromise;
        },
      },
      telemetry: new SilentTelemetry(),
      forgetSecretStorageChoice: () => {},
      openOrResumeDesktopApp: () => this.flow.openOrResumeDesktopApp(),
    });
  }

  get page() {
    return this.host.windows.allWindows[0]?.page;
  }

  /**
   * Makes a new child object at each call, since OpenPass compares children.current by identity to
   * see whether it still speaks for the same gateway. The state is changed in place, because the
   * connection and a running pass hold the same object.
   */
  ownGateway(): GatewayState {
    // A Node child process has null for both exitCode and signalCode as long as it runs, so this
    // one counts as alive.
    this.children.current = Object.assign(new EventEmitter(), {
      pid: 7,
      exitCode: null,
      signalCode: null,
    }) as never;
    this.connection.gatewayProfileKey = "primary";
    return Object.assign(this.connection.gatewayState, {
      url: "http://127.0.0.1:1",
      owned: true,
      status: "ready",
    });
  }
}

let stage: Stage;
beforeEach(async () => {
  stage = new Stage();
  await stage.host.storages.mainStorage.serve("pellowmarsh-app", async () => new Response("ui"));
});
const open = () => stage.flow.openOrResumeDesktopApp();

describe("the open flow", () => {
  it("starts over for a newer request, and publishes only for that one", async () => {
    const starts: (() => void)[] = [];
    stage.startGateway = () => new Promise((resolve) => starts.push(() => resolve(stage.ownGateway())));
    const first = open();
    await settle();
    // This advances the revision and joins the running flow instead of starting another. When
    // starts[0] resolves, the first pass finds its authority gone and ends with "cancel", and the
    // loop begins a second pass, which waits for starts[1].
    const second = open();
    starts[0]?.();
    await settle();
    expect(stage.published).toEqual([]);
    starts[1]?.();
    await Promise.all([first, second]);
    expect(starts).toHaveLength(2);
    expect(stage.published).toEqual(["ready"]);
    expect(stage.appStarts).toEqual(["cancel", "success"]);
  });

  it("shows the window before the gateway's start, which may stand still for a question of the keychain", async () => {
    let isVisible = false;
    stage.startGateway = async () => {
      isVisible = stage.host.windows.allWindows[0]?.isVisible === true;
      return stage.ownGateway();
    };
    await open();
    expect(isVisible).toBe(true);
  });

  it("inspects no profile for a request that a newer one has replaced", async () => {
    let inspections = 0;
    stage.inspect = async () => {
      inspections += 1;
      return true;
    };
    // Both requests come in one turn. The first pass has already taken its authority when the
    // second request advances the revision, so it stops at the check after createMainWindow,
    // before any inspection.
    await Promise.all([open(), open()]);
    expect([inspections, stage.appStarts]).toEqual([1, ["cancel", "success"]]);
  });

  it("looks at no profile that somebody has to themselves, and goes on as soon as it is free", async () => {
    const seen: boolean[] = [];
    stage.inspect = async () => {
      seen.push(stage.writers.closed);
      return true;
    };
    const { writers } = stage;
    const replacing = writers.close("replacing the profile");
    const opening = open();
    await settle();
    // The gate is now closed twice. Reopening for the first holder must not let the pass through
    // while the second still holds it, so nothing is inspected until both have let go.
    const leaving = writers.close("quit");
    writers.reopen(replacing);
    await settle();
    expect(seen).toEqual([]);
    writers.reopen(leaving);
    await opening;
    expect([seen, stage.published]).toEqual([[false], ["ready"]]);
  });

  it("leaves the gateway to its return when an exit interrupts it, which may be called off", async () => {
    stage.inspect = async () => {
      // The exit begins in the middle of the pass. The authority is built on the same ExitState
      // and must stop being current, so no "ready" follows. Then the loop's condition fails, owe
      // runs, and settle comes after it.
      stage.exit.isQuitting = true;
      return true;
    };
    await open();
    expect([stage.published, stage.comebacks]).toEqual([[], ["owed", "settled"]]);
  });

  it("loses no request that comes in the very turn in which it ends", async () => {
    let isAskedAgain = false;
    let again: Promise<void> | null = null;
    // Bound, because the original is called below without its object, after the property has been
    // replaced.
    const take = stage.openFlow.take.bind(stage.openFlow);
    const isCurrentOf = ({ isCurrent }: Authority) => {
      const answer = isCurrent();
      // The last test of the first flow comes after "ready"; the next turn brings another request.
      if (stage.published.length === 1 && !isAskedAgain) {
        // The second flow goes through the same wrapper while "published" still has one entry, so
        // without this flag it would ask for yet another opening.
        isAskedAgain = true;
        // A microtask is the earliest moment after the loop's last test at which other code can
        // run. By then #isRunning must be false again: otherwise open would join a run that has
        // already ended, and the second "ready" would never come.
        queueMicrotask(() => {
          again = open();
        });
      }
      return answer;
    };
    stage.openFlow.take = () => {
      const authority = take();
      return { ...authority, isCurrent: () => isCurrentOf(authority) };
    };
    await open();
    await settle();
    await again;
    expect(stage.published).toEqual(["ready", "ready"]);
  });

  it("leaves the boot page and starts no gateway when the profile needs the user", async () => {
    let starts = 0;
    stage.startGateway = async () => {
      starts += 1;
      return stage.ownGateway();
    };
    stage.inspect = async () => {
      await stage.documents.restoreMainWindowToBootPage();
      return false;
    };
    await open();
    expect([stage.page?.url, starts, stage.published]).toEqual([BOOT_PAGE, 0, []]);
    // A profile that needs the user ends the attempt as "fail" without an error in the boot news,
    // because the inspection has already put the boot page there.
    expect(stage.appStarts).toEqual(["fail"]);

    stage.inspect = async () => true;
    await open();
    expect([stage.page?.url, starts, stage.published]).toEqual([CONTROL_UI, 1, ["ready"]]);
  });

  it.each([
    ["is not served", null, /^error: ERR_UNKNOWN_URL_SCHEME/],
    ["has no files", new Response("missing", { status: 404 }), /^error: The files of the Control UI/],
  ])("shows the boot page when the Control UI %s, and tries again later", async (_, answer, error) => {
    const { mainStorage } = stage.host.storages;
    // Takes away the handler from beforeEach. The null row leaves the scheme without any handler,
    // and the other row answers with a 404.
    mainStorage.stopServing("pellowmarsh-app");
    if (answer) await mainStorage.serve("pellowmarsh-app", async () => answer);
    await open();
    expect(stage.page?.url).toBe(BOOT_PAGE);
    expect(stage.published).toEqual([expect.stringMatching(error)]);

    mainStorage.stopServing("pellowmarsh-app");
    await mainStorage.serve("pellowmarsh-app", async () => new Response("ui"));
    await open();
    expect(stage.page?.url).toBe(CONTROL_UI);
    expect(stage.published.at(-1)).toBe("ready");
  });

  it.each([
    ["an ordinary failure", new Error("It broke."), CONTROL_UI, 0],
    ["a routing conflict", new DesktopRoutingConfigurationError(), BOOT_PAGE, 0],
    ["a slow gateway", new GatewayReadinessTimeoutError("http://x"), CONTROL_UI, 1],
  ])("tells of %s where the user sees it", async (_, failure, shown, lateWatches) => {
    stage.startGateway = async () => {
      throw failure;
    };
    // The profile has been inspected and the Control UI is shown by now, so only a code in
    // BOOT_PAGE_CODES can still lead to the boot page. The last column counts late watches, which
    // just the readiness timeout starts.
    await open();
    expect(stage.published).toEqual([`error: ${failure.message}`]);
    expect(stage.connection.gatewayState).toMatchObject({ status: "error", error: failure.message });
    expect([stage.page?.url, stage.lateWatches]).toEqual([shown, lateWatches]);
  });

  it("closes no web page for a failure that only the boot page can help with", async () => {
    // The failure comes before #hasSeenProfile is set, so it belongs to the boot page whatever its
    // code is. Open browser tabs overrule that.
    stage.inspect = async () => {
      throw new Error("It is still in use.");
    };
    stage.surfaces.hasBrowserTabs = true;
    await open();
    expect([stage.page?.url, stage.published]).toEqual([CONTROL_UI, ["error: It is still in use."]]);
    stage.surfaces.hasBrowserTabs = false;
    await open();
    expect(stage.page?.url).toBe(BOOT_PAGE);
  });

  it.each([
    ["runtime_missing", /^A part of Pellowmarsh is missing\. .* install it again/],
    ["disk_full", /^Your disk is full$/],
  ] as const)("says in plain words where the boot page cannot: %s", async (code, words) => {
    stage.startGateway = async () => {
      throw new DesktopStartupError(code, "runtime_root_missing: nothing at /some/path");
    };
    // "runtime_missing" would go to the boot page without tabs. "disk_full" is not in
    // BOOT_PAGE_CODES and gets its plain words either way.
    stage.surfaces.hasBrowserTabs = true;
    await open();
    const error = expect.stringMatching(words);
    expect(stage.connection.gatewayState).toMatchObject({ status: "error", error });
    expect(stage.page?.url).toBe(CONTROL_UI);
  });

  it("ends with the document that was wanted last, also when another one is still on its way", async () => {
    await open();
    const { documents } = stage;
    // The window already shows the Control UI when both loads begin. Skipping the second because
    // its page is still there would end on the boot page.
    await Promise.all([documents.loadBootPage(), documents.loadDesktopRendererIntoCurrentWindow()]);
    expect(stage.page?.url).toBe(CONTROL_UI);
    await documents.loadBootPage();
    const [window] = stage.host.windows.allWindows;
    if (!window) throw new Error("There is no main window.");
    await Promise.all([documents.loadDesktopRenderer(window), documents.restoreMainWindowToBootPage()]);
    expect(stage.page?.url).toBe(BOOT_PAGE);
  });

  it("says that everything is ready after a restart, unless it says so itself", async () => {
    await open();
    stage.boot.sendBootStatus("control");
    await stage.documents.loadBootPage();
    stage.flow.gatewayRestarted();
    expect(stage.boot.status.phaseId).toBe("ready");
    // gatewayRestarted does not wait for the page it loads, so the test gives it time.
    await settle();
    expect(stage.page?.url).toBe(CONTROL_UI);

    stage.boot.sendBootStatus("gateway-start");
    const opening = open();
    // open has set #isRunning before it returned, so this call does nothing and the flow's own
    // "ready" stays the only one.
    stage.flow.gatewayRestarted();
    expect(stage.boot.status.phaseId).toBe("gateway-start");
    await opening;
  });
});

describe("Resume", () => {
  it("adopts the living gateway, and gives up in silence when it may not act any more", async () => {
    await open();
    stage.published.length = 0;
    // A frame has asked the gateway to shut down, and the gateway has refused.
    const { current, stopping } = stage.children;
    if (current) stopping.add(current);
    expect(await stage.resume.resumeStartup()).toEqual({ ok: true });
    expect([stage.page?.url, stage.published]).toEqual([CONTROL_UI, ["ready"]]);

    stage.comebacks.length = 0;
    // The gate stays closed. Resume still answers ok, publishes nothing more, leaves the boot page
    // and hands the gateway over to owe and settle. The one "ready" is from the Resume before.
    stage.writers.close("update");
    expect(await stage.resume.resumeStartup()).toEqual({ ok: true });
    expect([stage.page?.url, stage.published]).toEqual([BOOT_PAGE, ["ready"]]);
    expect(stage.comebacks).toEqual(["owed", "settled"]);
  });

  it.each<[string, boolean, () => void]>([
    ["lets it live", true, () => {}],
    [
      "stops it",
      false,
      () => {
        stage.children.current = null;
      },
    ],
    ["opens the application", false, () => void stage.openFlow.advance()],
  ])("gives way to somebody who %s: the gateway comes back by itself: %s", async (_, isOwed, happen) => {
    await open();
    // Drops the "settled" that the opening itself has left.
    stage.comebacks.length = 0;
    stage.resumeGateway = async () => {
      // Each row changes the world just before the resume is superseded. With the child alive and
      // no newer opening the comeback is owed. Without a child, or after the revision has
      // advanced, it is not.
      happen();
      throw new GatewayStartSupersededError();
    };
    expect(await stage.resume.resumeStartup()).toEqual({ ok: true });
    expect(stage.comebacks).toEqual(isOwed ? ["owed", "settled"] : []);
    // A gateway that counts as ready would not come back.
    expect(stage.connection.gatewayState.status).toBe(isOwed ? "starting" : "ready");
  });

  it("closes no web page of the user", async () => {
    await open();
    stage.surfaces.hasBrowserTabs = true;
    let shown: string | undefined;
    stage.resumeGateway = async () => {
      // Looks at the page in the middle of the Resume, since a boot page shown for a moment would
      // already have closed the tabs.
      shown = stage.page?.url;
      throw new Error("Still broken.");
    };
    expect(await stage.resume.resumeStartup()).toEqual({ ok: false, error: "Still broken." });
    expect([shown, stage.page?.url]).toEqual([CONTROL_UI, CONTROL_UI]);
  });

  it("puts the Control UI back after joining a start that took over an external gateway", async () => {
    await open();
    stage.published.length = 0;
    stage.children.current = null;
    // Resolves only after a while, so Resume really has to wait. The gateway is not owned and has
    // no child, so Resume cannot count on a living process here.
    stage.gatewayStartPromise = settle().then(() =>
      Object.assign(stage.connection.gatewayState, { url: "http://10.0.0.1", owned: false, status: "ready" }),
    );
    expect(await stage.resume.resumeStartup()).toEqual({ ok: true });
    expect([stage.page?.url, stage.published]).toEqual([CONTROL_UI, ["ready"]]);
  });

  it("comes back to the boot page, with the reason, when the Control UI does not arrive", async () => {
    await open();
    const { mainStorage } = stage.host.storages;
    mainStorage.stopServing("pellowmarsh-app");
    const error = expect.stringMatching(/^ERR_UNKNOWN_URL_SCHEME/);
    const start = settle().then(() => stage.ownGateway());
    // Null resumes the gateway that lives, and the promise joins a start. Both ways must end on
    // the boot page with the same reason.
    for (const joined of [null, start]) {
      stage.gatewayStartPromise = joined;
      expect(await stage.resume.resumeStartup()).toEqual({ ok: false, error });
      expect([stage.page?.url, stage.boot.error]).toEqual([
        BOOT_PAGE,
        expect.objectContaining({ message: error }),
      ]);
    }
  });

  it("opens the application again when there is nothing to resume", async () => {
    await open();
    stage.children.current = null;
    stage.published.length = 0;
    expect(await stage.resume.resumeStartup()).toEqual({ ok: true });
    // The answer may come before the new opening has ended, so its "ready" is awaited here.
    await settle();
    await settle();
    expect(stage.published).toEqual(["ready"]);
  });

  it("reports its own failure", async () => {
    await open();
    stage.resumeGateway = async () => {
      throw new Error("Still broken.");
    };
    expect(await stage.resume.resumeStartup()).toEqual({ ok: false, error: "Still broken." });
    expect(stage.boot.error?.message).toBe("Still broken.");
  });
});
