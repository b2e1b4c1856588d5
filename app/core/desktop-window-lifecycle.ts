import type { DesktopMainWindowCloseBehavior } from "./desktop-preferences-snapshot.ts";
import type { DesktopExitPhase } from "./exit-state.ts";

export interface MainWindowCloseContext {
  readonly platform: NodeJS.Platform;
  readonly exitPhase: DesktopExitPhase;
  readonly systemSessionEnding: boolean;
  readonly isOnboardingOpen: boolean;
  readonly behavior: DesktopMainWindowCloseBehavior;
  readonly hasWindowsTray: boolean;
}

export type MainWindowCloseAction = "allow" | "quit" | "focus-onboarding" | "hide" | "ask";

/** Running on without a window needs something that brings the window back. */
export function canRunInBackground(platform: NodeJS.Platform, hasWindowsTray: boolean): boolean {
  return platform === "darwin" || (platform === "win32" && hasWindowsTray);
}

/** What a close of the main window does. The first rule that applies decides. */
export function mainWindowCloseAction(context: MainWindowCloseContext): MainWindowCloseAction {
  if (context.systemSessionEnding || context.exitPhase === "committed") return "allow";
  if (!canRunInBackground(context.platform, context.hasWindowsTray)) return "quit";
  if (context.isOnboardingOpen) return "focus-onboarding";
  // An exit is settling: a repeated close must start neither a second quit nor a second question.
  if (context.exitPhase !== "running") return "hide";
  return context.behavior === "background" ? "hide" : context.behavior;
}

/** Whether the application may show a window when the user or another launch asks for one. */
export function canRevealDesktopApp(phase: DesktopExitPhase): boolean {
  return phase === "running";
}
