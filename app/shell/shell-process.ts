import { type Clock, systemClock } from "../core/clock.ts";
import type { GatewayPorts } from "../gateway/start/launch-inputs.ts";
import type { UpdateOutside } from "../update/updates.ts";

/** What the shell takes from its own process, so that a test can start it beside others. */
export interface ShellProcess {
  readonly environment: NodeJS.ProcessEnv;
  readonly commandLine: readonly string[];
  readonly clock: Clock;
  /** There is neither a screen nor another way to answer a question. */
  readonly isUnattended?: boolean;
  /** Where its gateways may listen, when other applications run beside it. */
  readonly gatewayPorts?: GatewayPorts | undefined;
  /** In place of the real releases, and of what Windows would do. For tests alone. */
  readonly updates?: Partial<UpdateOutside> | undefined;
  onSignal(listener: () => void): void;
  /** Hears every failure that nothing handled. What follows it stays as it is. */
  onUncaughtFailure(listener: (failure: unknown) => void): void;
  /** Told each time the application has reached "ready". */
  becameReady?(): void;
  /** Told when the set-up window is there: a new profile is ready only when its user has answered. */
  askedForSetUp?(): void;
  /** Told when an application that runs already has taken this launch over, and shows its window. */
  handedOver?(): void;
}

export const realProcess: ShellProcess = {
  environment: process.env,
  commandLine: process.argv,
  clock: systemClock,
  onSignal(listener) {
    for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, listener);
  },
  onUncaughtFailure(listener) {
    process.on("uncaughtExceptionMonitor", listener);
  },
};

const LOOPBACK = ["localhost", "127.0.0.1", "::1"];

/**
 * Many clients, also those of the gateway, send requests for this computer to a proxy, tokens included, unless they are told not
 * to. Where no variable names a proxy, nothing is changed: with `NO_PROXY` alone, some clients overlook the system's own proxy.
 */
export function keepLoopbackDirect(environment: NodeJS.ProcessEnv): void {
  const isProxy = (name: string) => /^(?:https?|all)_proxy$/i.test(name) && environment[name] !== "";
  if (!Object.keys(environment).some(isProxy)) return;
  // When both spellings are set, some clients read the one, and some the other.
  const names = ["no_proxy", "NO_PROXY"].filter((name) => environment[name] !== undefined);
  for (const name of names.length > 0 ? names : ["NO_PROXY"]) {
    const hosts = environment[name]?.trim() ?? "";
    if (hosts === "*") continue;
    const missing = LOOPBACK.filter((host) => !hosts.split(/[\s,]+/).includes(host));
    environment[name] = [hosts, ...missing].filter(Boolean).join(",");
  }
}
