import type { ChildProcess } from "node:child_process";
import { messageOf } from "../../core/message-of.ts";
import type { OwnedGatewayQuit } from "../../gateway/owned-gateway-quit.ts";
import { DesktopQuitBudget } from "../../gateway/quit-budget.ts";
import type { DesktopQuitDeps, QuitAccount } from "./quit-deps.ts";

export interface QuitDrainOutcome {
  /** Everything has ended and nothing is left. */
  readonly succeeded: boolean;
  /** A sign-in may not be saved yet: the application must not end. */
  readonly accountFailed: boolean;
}

/** Starts work at once; when it cannot even start, that is a failure like any other. */
const begin = async (work: () => Promise<unknown>) => work();

/** One attempt to end everything that the application has started, all at the same time and inside one budget. */
export class QuitDrain {
  readonly #deps: DesktopQuitDeps;
  readonly #gateways: OwnedGatewayQuit;
  readonly #children: readonly ChildProcess[];
  readonly #isFromSignal: boolean;
  readonly #accounts: readonly QuitAccount[];
  readonly #budget: DesktopQuitBudget;
  /** Assumed until proven otherwise, so that a deadline never counts an unsaved sign-in as saved. */
  #accountFailed: boolean;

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
    this.#accounts = [...deps.accounts.entries.values()];
    this.#accountFailed = this.#accounts.length > 0;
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
    return { succeeded, accountFailed: this.#accountFailed };
  }

  async #drain(): Promise<boolean> {
    await Promise.resolve();
    const { gateway, previewLeases, surfaces } = this.#deps;
    const budget = this.#budget;
    const workbench = budget.cleanup(
      Promise.allSettled([
        begin(() => previewLeases.shutdown({ signal: budget.signal })),
        begin(() => surfaces.destroyAll()),
      ]),
    );
    const gateways = Promise.allSettled(this.#children.map((child) => this.#quitGateway(child)));
    const accounts = this.#closeAccounts(gateways);

    const areGatewaysGone = (await gateways).every((result) => result.status === "fulfilled" && result.value);
    // A gateway that drains by itself leaves the tasks behind that ignored it. Nobody else would end them.
    if (this.#isFromSignal) await gateway.cleanup.confirmStoppedGatewayProcessScopes();
    await workbench;
    await accounts;
    return (
      !this.#accountFailed &&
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
    // Another operation has asked the others already.
    const url = isCurrent ? connection.gatewayState.url : "";
    return this.#gateways.drainOwnedGatewayForLegacyQuit(child, url, isCurrent);
  }

  async #closeAccounts(gateways: Promise<unknown>): Promise<void> {
    if (this.#accounts.length === 0) return;
    const budget = this.#budget;
    // A gateway that drains still reads its status through the proxy, and may not release the profile without it.
    const gatewaysSettled = budget.cleanup(gateways);
    const closed = Promise.allSettled(
      this.#accounts.flatMap(({ account, proxy }) => [
        begin(() => account.close()),
        gatewaysSettled.then(() => proxy.close()),
      ]),
    );
    const outcome = await budget.termination(closed);
    if (outcome.completed && outcome.value.every(({ status }) => status === "fulfilled")) {
      this.#accountFailed = false;
    }
  }
}
