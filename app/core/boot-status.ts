import type { DesktopBootError, DesktopBootPhase, DesktopBootStatus } from "./boot-state.ts";
import type { Clock } from "./clock.ts";
import type { DesktopLog } from "./desktop-log.ts";
import { messageOf } from "./message-of.ts";
import type { MessageKey } from "./messages/en.ts";
import { startupFailureCode } from "./startup-error.ts";

export interface BootStatusDeps {
  readonly clock: Clock;
  readonly startupLog: DesktopLog;
  /** Looks up a text in the current language. */
  text(key: MessageKey): string;
  /** Sends to the main window's page; answers false when there is no main window. */
  send(...news: ["onBootStatus", DesktopBootStatus] | ["onBootError", DesktopBootError]): boolean;
  /** Hears each phase, for the reliability record of this start. */
  phaseChanged(phaseId: DesktopBootPhase): void;
}

/** Where the start is, and what went wrong: what the main window's page shows while the application comes up. */
export class BootStatus {
  readonly #deps: BootStatusDeps;
  status: DesktopBootStatus;
  error: DesktopBootError | null = null;
  /** When the last start that succeeded was ready. */
  readyAt: string | null = null;

  constructor(deps: BootStatusDeps, startedAt: number) {
    this.#deps = deps;
    this.status = {
      phaseId: "profile",
      label: "Preparing desktop profile",
      at: new Date(startedAt).toISOString(),
    };
  }

  /** Publishes a phase, or what holds it up. It also ends the error of an earlier attempt. */
  sendBootStatus(phaseId: DesktopBootPhase, text: MessageKey = `boot.${phaseId}`): void {
    this.status = { phaseId, label: this.#deps.text(text), at: this.#now() };
    this.#deps.phaseChanged(phaseId);
    this.error = null;
    if (phaseId === "ready") this.readyAt = this.status.at;
    this.#deps.startupLog("boot_phase", { phaseId });
    this.#deps.send("onBootStatus", this.status);
  }

  /** Publishes a failure. It stays until the next phase, or until an operation clears it. */
  sendBootError(failure: unknown): void {
    const message = messageOf(failure);
    const code = startupFailureCode(failure);
    this.error = { message, at: this.#now(), ...(code && { code }) };
    this.#deps.send("onBootError", this.error);
  }

  clearError(): void {
    this.error = null;
  }

  #now(): string {
    return new Date(this.#deps.clock.wall()).toISOString();
  }
}
