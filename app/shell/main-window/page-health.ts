import type { Clock } from "../../core/clock.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import {
  buildRendererConsoleLogEntry,
  buildRendererGoneLogEntry,
  buildRendererStateLogEntry,
  type RendererLogEntry,
} from "../../core/desktop-renderer-log.ts";
import type { ExitState } from "../../core/exit-state.ts";
import { RendererConsoleLogLimiter } from "../../core/renderer-log-limiter.ts";
import type { ConsoleMessage } from "../../platform/pages.ts";
import type { AppWindow } from "../../platform/windows.ts";
import type { ShellTelemetry } from "../shell-telemetry.ts";
import { RendererRecovery } from "./renderer-recovery.ts";

export interface PageHealthDeps {
  readonly clock: Clock;
  readonly exit: ExitState;
  readonly log: DesktopLog;
  /** Taken out of everything that the page logs. */
  readonly homeDirectory: string;
  readonly telemetry: Pick<ShellTelemetry, "beginStall" | "endStall" | "recordRendererCrash">;
  releaseDocuments(): void;
}

/** Logs the errors, hangs and crashes of the main window's page, and brings the page back after a crash. */
export function watchPageHealth(window: AppWindow, deps: PageHealthDeps): void {
  const { clock, telemetry } = deps;
  const { page } = window;
  const limiter = new RendererConsoleLogLimiter();
  const recovery = new RendererRecovery(deps, window);
  let unresponsiveAt: number | null = null;

  const write = (entries: readonly RendererLogEntry[]) => {
    for (const { event, detail } of entries) deps.log(event, detail);
  };

  page.consoleMessage.listen((message) => {
    if (window.isDestroyed || page.isDestroyed || !isFromTopFrame(message)) return;
    const entry = buildRendererConsoleLogEntry(message, deps.homeDirectory);
    if (entry) write(limiter.accept(entry, clock.wall()));
  });

  page.rendererGone.listen(({ reason, exitCode }) => {
    write(limiter.flush());
    deps.releaseDocuments();
    if (unresponsiveAt !== null) {
      unresponsiveAt = null;
      telemetry.endStall();
    }
    telemetry.recordRendererCrash(reason);
    write([buildRendererGoneLogEntry(reason, exitCode)]);
    recovery.recover();
  });

  page.unresponsive.listen(() => {
    write(limiter.flush());
    if (unresponsiveAt !== null) return;
    unresponsiveAt = clock.wall();
    telemetry.beginStall();
    write([buildRendererStateLogEntry("unresponsive")]);
  });

  page.responsive.listen(() => {
    if (unresponsiveAt === null) return;
    const duration = clock.wall() - unresponsiveAt;
    unresponsiveAt = null;
    telemetry.endStall();
    write([buildRendererStateLogEntry("responsive", duration)]);
  });
}

function isFromTopFrame({ frame }: ConsoleMessage): boolean {
  return frame !== null && !frame.isGone && frame.parent === null;
}
