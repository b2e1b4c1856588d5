const DESKTOP_EXIT_PHASES = [
  "running",
  "deferred",
  "draining",
  "terminating",
  "failed",
  "committed",
] as const;
export type DesktopExitPhase = (typeof DESKTOP_EXIT_PHASES)[number];

/** How far the application has come in leaving. Everybody reads it; only the quit, updates and clean-up write it. */
export class ExitState {
  /** Changed only through `setAppExitPhase` of the quit, which also tells the log, the tray and the connection. */
  phase: DesktopExitPhase = "running";
  /** No gateway is spawned or restarted, and no new work starts. */
  isQuitting = false;
  /** Windows is ending the session. */
  systemSessionEnding = false;
  /** An update is being applied. */
  updateApplying = false;
  /** The update's installer owns the exit: every quit passes. */
  updateInstallHandoffReady = false;
  /** A quit was requested while an update was being applied. The update requests it again when no installer takes over. */
  quitRequestedDuringUpdateDrain = false;

  /** The application neither quits nor applies an update, so something new may start. */
  get isStaying(): boolean {
    return this.phase === "running" && !this.isQuitting && !this.updateApplying;
  }
}
