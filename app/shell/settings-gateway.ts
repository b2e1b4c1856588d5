import type { GatewaySupervision } from "../gateway/gateway-supervision.ts";
import type { SettingsGateway } from "../profile/settings/settings-gateway.ts";

/** The gateway as the settings see it. */
export function settingsGatewayOf(gateway: GatewaySupervision): SettingsGateway {
  const { children, connection, probes, start, stop } = gateway;
  return {
    gatewayState: connection.gatewayState,
    get gatewayStartPromise() {
      return start.gatewayStartPromise;
    },
    hasCurrentGatewayProcess: () => children.current !== null,
    hasLiveGatewayProcess: () => stop.liveLifecycleOwnedGatewayProcesses().length > 0,
    healthCheck: (url) => probes.healthCheck(url),
    pause: (reason) => gateway.pause(reason),
  };
}
