/*
 * Narrows the supervised gateway to one object that the open flow, Resume and Retry can share.
 * Calls go straight through to the part that owns the matter, so the object keeps no state of its
 * own.
 */
import type { GatewaySupervision } from "../../gateway/gateway-supervision.ts";
import type { BootResumeDeps } from "./boot-resume.ts";
import type { BootRetryDeps } from "./boot-retry.ts";
import type { OpenFlowDeps } from "./open-flow.ts";

type OpeningGateway = OpenFlowDeps["gateway"] & BootResumeDeps["gateway"] & BootRetryDeps["gateway"];

/** What the open flow, Resume and Retry see of the gateway. */
export function openingGatewayOf(gateway: GatewaySupervision): OpeningGateway {
  // `return` is a reserved word and can't name a variable, hence the new name.
  const { lateReadiness, orphans, readiness, restart, return: gatewayReturn, start, stop } = gateway;
  return {
    // A getter, so that a reader gets the promise of that moment. A plain property would keep the
    // value from the time this object was built.
    get gatewayStartPromise() {
      return start.gatewayStartPromise;
    },
    ensureGatewayStarted: () => start.ensureGatewayStarted(),
    reuseHealthyGatewayState: (authority) => readiness.reuseHealthyGatewayState(authority),
    resumeOwnedGatewayStartup: (authority) => readiness.resumeOwnedGatewayStartup(authority),
    observeLateOwnedGatewayReadiness: () => lateReadiness.observeLateOwnedGatewayReadiness(),
    dropLateReadiness: () => lateReadiness.dropLateReadiness(),
    cancelGatewayUnexpectedExitRestart: (reason) => restart.cancelGatewayUnexpectedExitRestart(reason),
    owe: () => gatewayReturn.owe(),
    settle: () => gatewayReturn.settle(),
    stopAndJoinAllLifecycleOwnedGateways: () => stop.stopAndJoinAllLifecycleOwnedGateways(),
    endOverdueOrphan: () => orphans.endOverdueOrphan(),
    liveLifecycleOwnedGatewayProcesses: () => stop.liveLifecycleOwnedGatewayProcesses(),
  };
}
