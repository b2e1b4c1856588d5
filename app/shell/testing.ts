import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, vi } from "vitest";
import { installTestRuntime } from "../../companions/gateway/testing.ts";
import { createMemoryPlatform, type MemoryHost, type MemoryOptions } from "../../hosts/memory/host.ts";
import { startShell } from "./main.ts";
import type { ShellProcess } from "./shell-process.ts";

export const TIMES = { timeout: 60_000, interval: 10 };

export type TestResources = Awaited<ReturnType<typeof installTestRuntime>>;

/** The resources of a packaged application: a gateway that works, and pages that only have to be there. */
export async function installTestResources(): Promise<TestResources> {
  const runtime = await installTestRuntime();
  const controlUi = join(runtime.directory, "runtime", "gateway", "control-ui-dist");
  mkdirSync(controlUi, { recursive: true });
  writeFileSync(join(controlUi, "desktop.html"), "<title>Control UI</title>");
  for (const name of ["onboarding.js", "onboarding.css"]) writeFileSync(join(runtime.directory, name), "");
  return runtime;
}

/** The whole application on a desktop in memory, with the real gateway program below it. */
export class RunningShell {
  readonly userData = mkdtempSync(join(tmpdir(), "shell-"));
  readonly host: MemoryHost;
  exitStatus: number | null = null;
  /** Ends the process as a signal from outside does. */
  signal = () => {};

  constructor(
    options: MemoryOptions,
    process: Omit<ShellProcess, "onSignal" | "onUncaughtFailure">,
    isHeldElsewhere = false,
  ) {
    this.host = createMemoryPlatform({
      isReady: false,
      userDataDir: this.userData,
      ...options,
    });
    this.host.instance.isHeldElsewhere = isHeldElsewhere;
    // The real one does not return; here the test goes on.
    this.host.application.exitNow = (status) => {
      this.exitStatus = status;
      return undefined as never;
    };
    startShell(this.host, {
      ...process,
      environment: {
        ...globalThis.process.env,
        PELLOWMARSH_DESKTOP_SECRET_STORAGE: "plain",
        PELLOWMARSH_DESKTOP_UPDATE_SOURCE: "oss",
        // A test that brings no releases has no server to ask.
        ...(!process.updates && { PELLOWMARSH_DESKTOP_DISABLE_AUTO_UPDATE: "1" }),
        ...process.environment,
      },
      onSignal: (listener) => {
        this.signal = listener;
      },
      onUncaughtFailure: () => {},
    });
    this.host.becomeReady();
  }

  /** By the end of a quit, or because an installer took over. */
  get hasEnded(): boolean {
    return (this.exitStatus ?? this.host.application.exitStatus) === 0;
  }

  get page() {
    const page = this.host.windows.allWindows[0]?.page;
    if (!page) throw new Error("There is no main window.");
    return page;
  }

  get records(): Readonly<Record<string, unknown>>[] {
    const text = readFileSync(join(this.host.application.userDataDir, "logs", "desktop.log"), "utf8");
    return text
      .trim()
      .split("\n")
      .map((line) => JSON.parse(line));
  }

  ask(operation: string, ...arguments_: unknown[]): Promise<unknown> {
    return this.host.callBridge(this.page, operation, arguments_);
  }

  /** The phases that the page has heard. */
  get phases(): unknown[] {
    return this.page.sent
      .filter(({ event }) => event === "onBootStatus")
      .map(({ data }) => (data as { readonly phaseId: string }).phaseId);
  }

  get setUp() {
    return this.host.windows.allWindows.find(({ options }) => options.title === "Set up Pellowmarsh");
  }

  /** With a new profile, the application first asks for a model service. Here the user leaves that for later. */
  untilReady = () =>
    vi.waitFor(async () => {
      if (this.setUp?.isVisible) await this.host.callBridge(this.setUp.page, "skipOnboarding");
      expect(this.phases.at(-1)).toBe("ready");
    }, TIMES);

  /** Completes in the turn in which the page next hears of the phase. */
  nextPhase(phaseId: string): Promise<void> {
    return new Promise((resolve) => {
      const stopListening = this.page.received.listen(({ data }) => {
        if ((data as { readonly phaseId?: string } | undefined)?.phaseId !== phaseId) return;
        stopListening();
        resolve();
      });
    });
  }

  /** The user quits, and confirms when there is a question. */
  async end() {
    const { application, windows } = this.host;
    application.quit();
    await vi.waitFor(() => {
      const dialog = windows.allWindows.find(({ options }) => options.card);
      if (dialog) this.host.tellBridge(dialog.page, "quitDialogRespond", "confirm");
      expect(this.hasEnded).toBe(true);
    }, TIMES);
    for (const path of [this.userData, application.userDataDir])
      await rm(path, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
  }
}
