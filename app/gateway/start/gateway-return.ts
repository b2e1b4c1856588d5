import type { BootStatus } from "../../core/boot-status.ts";
import type { ExitState } from "../../core/exit-state.ts";
import type { OpenFlowAuthority } from "../../core/open-flow-authority.ts";
import type { DesktopWriterAdmission } from "../../core/writer-admission.ts";
import type { GatewayChildren } from "../gateway-children.ts";
import type { GatewayConnection } from "../gateway-connection.ts";
import type { GatewayStop } from "../stop/gateway-stop.ts";
import type { GatewayStart } from "./gateway-start.ts";

/** The time in which an operation wants no gateway beside it. Take it with `using`: it ends with the operation. */
export interface GatewayPause extends Disposable {
  /** Fails when a child survives; the gateway then comes back after that child's end. */
  stopOwnedGatewayAndWait(): Promise<void>;
  /** The gateway comes afterwards, also when there was none before. */
  mustReturn(): void;
  /** The gateway is not needed any more: it comes back only when the application is opened again. */
  stayAway(): void;
}

export interface GatewayReturnDeps {
  readonly exit: ExitState;
  readonly openFlow: Pick<OpenFlowAuthority, "revision">;
  readonly writers: Pick<DesktopWriterAdmission, "closed" | "opened">;
  readonly boot: Pick<BootStatus, "clearError">;
  readonly children: Pick<GatewayChildren, "current">;
  readonly connection: Pick<GatewayConnection, "gatewayState">;
  readonly start: Pick<GatewayStart, "isUnderWay">;
  readonly stop: Pick<GatewayStop, "liveLifecycleOwnedGatewayProcesses" | "stopOwnedGatewayAndWait">;
  cancelGatewayUnexpectedExitRestart(reason: string): void;
  /** Runs the open flow, and leaves a hidden window hidden. */
  openInBackground(): Promise<unknown>;
}

/**
 * Brings the gateway back. When an operation has stopped it or kept it from starting, the user is owed a gateway. It returns when
 * the last thing ends that keeps it away: a pause, the writers' gate, a child that is being stopped, an exit that is called off,
 * or an open flow that came to nothing.
 */
export class GatewayReturn {
  readonly #deps: GatewayReturnDeps;
  readonly #pauses = new Set<GatewayPause>();
  /** The open request whose gateway is missing. The next request starts one for itself. */
  #owedSince: number | null = null;

  constructor(deps: GatewayReturnDeps) {
    this.#deps = deps;
    deps.writers.opened.listen(() => this.settle());
  }

  /** Also cancels a restart that is on its way. Only then does the log tell the reason. */
  pause(reason: string): GatewayPause {
    const pause: GatewayPause = {
      stopOwnedGatewayAndWait: async () => {
        const isWanted = this.#isThereOrComing();
        try {
          await this.#deps.stop.stopOwnedGatewayAndWait();
        } finally {
          // Only now, so that this counts for a request that has come meanwhile: it could start no gateway beside one that was
          // being stopped.
          if (isWanted) this.owe();
        }
      },
      mustReturn: () => this.owe(),
      stayAway: () => {
        this.#owedSince = null;
      },
      [Symbol.dispose]: () => {
        this.#pauses.delete(pause);
        this.settle();
      },
    };
    this.#pauses.add(pause);
    this.#deps.cancelGatewayUnexpectedExitRestart(reason);
    return pause;
  }

  /**
   * Notes that the gateway has to come back, and starts nothing: the operation that keeps it away is still at work. Operations
   * that stop the gateway in their own way call this, too. `revision` is the open request that the gateway belonged to.
   */
  owe(revision = this.#deps.openFlow.revision): void {
    if (revision === this.#deps.openFlow.revision) this.#owedSince = revision;
  }

  /** Called whenever something has ended that may have kept the gateway away. */
  settle(): void {
    const { boot, children, connection, exit, openFlow, stop, writers } = this.#deps;
    if (this.#owedSince !== openFlow.revision) return;
    if (this.#pauses.size > 0 || writers.closed || !exit.isStaying) return;
    const stopping = stop.liveLifecycleOwnedGatewayProcesses().find((child) => child !== children.current);
    if (stopping) return void stopping.once("close", () => this.settle());
    this.#owedSince = null;
    if (connection.gatewayState.status === "ready") return;
    boot.clearError();
    void this.#deps.openInBackground();
  }

  #isThereOrComing(): boolean {
    const { connection, start, stop } = this.#deps;
    return (
      connection.gatewayState.status === "ready" ||
      start.isUnderWay ||
      stop.liveLifecycleOwnedGatewayProcesses().length > 0
    );
  }
}
