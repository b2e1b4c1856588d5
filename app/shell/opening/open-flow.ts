import type { ExitState } from "../../core/exit-state.ts";
import type { OpenFlowAuthority } from "../../core/open-flow-authority.ts";
import { OpenPass, type OpenPassDeps } from "./open-pass.ts";

export interface OpenFlowDeps extends OpenPassDeps {
  readonly exit: ExitState;
  readonly openFlow: OpenFlowAuthority;
  readonly gateway: OpenPassDeps["gateway"] & {
    dropLateReadiness(): void;
    cancelGatewayUnexpectedExitRestart(reason: string): void;
    /** The flow has ended without a gateway, which has to come back when nothing keeps it away any more. */
    owe(): void;
    settle(): void;
  };
}

/**
 * The one way in which the application comes up. A request that comes while it is on its way makes it start over, so the result
 * always belongs to the newest request.
 */
export class OpenFlow {
  readonly #deps: OpenFlowDeps;
  #isRunning = false;
  #run: Promise<void> = Promise.resolve();
  /** A request wants the application shown, and that has not happened yet. */
  #isShowWanted = false;

  constructor(deps: OpenFlowDeps) {
    this.#deps = deps;
  }

  get isRunning(): boolean {
    return this.#isRunning;
  }

  /** Completes when the application is up, or when the start has failed and said so. */
  openOrResumeDesktopApp(): Promise<void> {
    this.#isShowWanted = true;
    return this.openInBackground();
  }

  /** The same when nobody has asked to see the application: its window stays as the user left it. */
  openInBackground(): Promise<void> {
    this.invalidateDesktopOpenFlow();
    if (!this.#isRunning) {
      this.#isRunning = true;
      this.#run = this.#openUntilCurrent();
    }
    return this.#run;
  }

  /** Takes the authority of everything that began before, and answers the new revision. */
  invalidateDesktopOpenFlow(): number {
    const { gateway, openFlow } = this.#deps;
    gateway.dropLateReadiness();
    gateway.cancelGatewayUnexpectedExitRestart("desktop open flow invalidated");
    return openFlow.advance();
  }

  /** A gateway that crashed is back: a page that has loaded meanwhile waits to hear that everything is ready. */
  gatewayRestarted(): void {
    if (this.#isRunning) return;
    const { boot, documents } = this.#deps;
    boot.sendBootStatus("ready");
    // A Resume that the crash has interrupted leaves the boot page in the window.
    documents.loadDesktopRendererIntoCurrentWindow().catch(() => {});
  }

  #showIfWanted(): void {
    if (this.#isShowWanted) this.#deps.windows.focusMainWindow();
    this.#isShowWanted = false;
  }

  async #openUntilCurrent(): Promise<void> {
    const { exit, gateway, openFlow } = this.#deps;
    try {
      while (!exit.isQuitting) {
        const authority = openFlow.take();
        await new OpenPass(this.#deps, authority, () => this.#showIfWanted()).run();
        if (authority.isCurrent()) return;
      }
      gateway.owe();
    } finally {
      // In the same turn as the last test: a request right after it must start a flow of its own.
      this.#isRunning = false;
      gateway.settle();
    }
  }
}
