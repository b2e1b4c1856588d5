import type { ChildProcess } from "node:child_process";
import type { LeavingRoom, LeavingTime } from "../../core/leaving.ts";
import { messageOf } from "../../core/message-of.ts";
import type { OwnedGatewayQuit } from "../../gateway/stop/owned-gateway-quit.ts";
import { DesktopQuitBudget } from "../../gateway/stop/quit-budget.ts";
import type { DesktopQuitDeps } from "./quit-deps.ts";

export interface QuitDrainOutcome {
  /** Everything has ended and nothing is left. */
  readonly succeeded: boolean;
  /** A room may still lose something: the application must not end. */
  readonly mustStay: boolean;
}

/** One attempt to end everything that the application has started, all at the same time and inside one budget. */
export class QuitDrain {
  readonly #deps: DesktopQuitDeps;
  readonly #gateways: OwnedGatewayQuit;
  readonly #children: readonly ChildProcess[];
  readonly #isFromSignal: boolean;
  readonly #budget: DesktopQuitBudget;
  /** Rooms that lose something unless they succeed. A deadline never counts one as finished. */
  readonly #unsaved: Set<LeavingRoom>;

  constructor(
    deps: DesktopQuitDeps,
    gateways: OwnedGatewayQuit,
    children: readonly ChildProcess[],
    isFromSignal: boolean,
  ) {
    this.#deps = deps;
    this.#gateways = gateways;
    this.#children = children;
    this.#isFromSignal = isFromSignal;
    this.#unsaved = new Set(deps.leaving.roomsThatMustDrain());
    this.#budget = new DesktopQuitBudget(undefined, undefined, deps.clock);
  }

  async run(): Promise<QuitDrainOutcome> {
    let succeeded = false;
    try {
      // A gateway that drains after a signal has longer deadlines of its own.
      const drain = this.#drain();
      const outcome = this.#isFromSignal
        ? { completed: true, value: await drain }
        : await this.#budget.termination(drain);
      succeeded = "value" in outcome && outcome.value;
    } catch (error) {
      this.#deps.log("quit_gateway_drain_failed", {
        error: messageOf(error),
      });
    } finally {
      this.#budget.dispose();
    }
    return { succeeded, mustStay: this.#unsaved.size > 0 };
  }

  async #drain(): Promise<boolean> {
    await Promise.resolve();
    const { gateway, leaving } = this.#deps;
    const gateways = Promise.allSettled(this.#children.map((child) => this.#quitGateway(child)));
    const time: LeavingTime = {
      signal: this.#budget.signal,
      gatewaysSettled: this.#budget.cleanup(gateways),
    };
    const rooms = Promise.all(leaving.rooms.map((room) => this.#drainRoom(room, time)));

    const areGatewaysGone = (await gateways).every((result) => result.status === "fulfilled" && result.value);
    // A gateway that drains by itself leaves the tasks behind that ignored it. Nobody else would end them.
    if (this.#isFromSignal) await gateway.cleanup.confirmStoppedGatewayProcessScopes();
    await rooms;
    return (
      this.#unsaved.size === 0 &&
      areGatewaysGone &&
      gateway.stop.liveLifecycleOwnedGatewayProcesses().length === 0 &&
      (this.#isFromSignal || gateway.cleanup.gatewayProcessCleanupContexts.size === 0) &&
      gateway.cleanup.quitUnconfirmedProcessTrees.size === 0
    );
  }

  #quitGateway(child: ChildProcess): Promise<boolean> {
    if (!this.#isFromSignal) return this.#gateways.quitOwnedGateway(child, this.#budget);
    const { children, connection } = this.#deps.gateway;
    const isCurrent = child === children.current && connection.gatewayState.owned;
    // Another operation has already asked the other gateways to stop.
    const url = isCurrent ? connection.gatewayState.url : "";
    return this.#gateways.drainOwnedGatewayForLegacyQuit(child, url, isCurrent);
  }

  async #drainRoom(room: LeavingRoom, time: LeavingTime): Promise<void> {
    // A drain that throws at once counts as a failure like any other.
    const work = (async () => room.drain?.(time))();
    try {
      // What must be saved may take as long as the gateways' termination.
      const { completed } = this.#unsaved.has(room)
        ? await this.#budget.termination(work)
        : await this.#budget.cleanup(work);
      if (completed) this.#unsaved.delete(room);
    } catch (error) {
      this.#deps.log("quit_room_drain_failed", { room: room.id, error: messageOf(error) });
    }
  }
}
