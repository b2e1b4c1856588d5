import type { DesktopProfilePaths } from "../../core/profile-paths.ts";
import type { DesktopCredential } from "../../profile/credential/desktop-credential.ts";
import {
  type ChildEnvironment,
  type GatewayRuntime,
  type GatewayRuntimes,
  RUNTIME_OUTPUT_ENVIRONMENT,
} from "../../profile/recovery/gateway-runtime.ts";
import type { GatewayProcessOwnershipContext } from "../gateway-children.ts";
import type { LaunchScope } from "../launch-files.ts";
import type { GatewayProcessCleanupContext } from "../stop/process-tree-cleanup.ts";

/** The saved connection with its keys in the clear. Only the owned gateway child ever receives them. */
export interface GatewayConnectionKeys {
  readonly credential: DesktopCredential;
  readonly apiKey: string;
  readonly searchApiKey: string;
}

export interface GatewayEnvironmentInput {
  readonly platform: NodeJS.Platform;
  readonly runtimes: Pick<GatewayRuntimes, "desktopChildEnvironment" | "desktopChildPath">;
  readonly profile: DesktopProfilePaths;
  readonly launch: GatewayProcessOwnershipContext;
  readonly instanceId: string;
  readonly keys: GatewayConnectionKeys | null;
  /** Null when the browser server is not there: the gateway then works without browser control. */
  readonly browser: Readonly<ChildEnvironment> | null;
  readonly account: Readonly<ChildEnvironment>;
  readonly controlUiDist: string;
}

/** The environment of an owned gateway. A later entry replaces an earlier one of the same name. */
export function gatewayChildEnvironment(input: GatewayEnvironmentInput): ChildEnvironment {
  const { keys, launch, runtimes } = input;
  const path = runtimes.desktopChildPath();
  const additions: ChildEnvironment = { PATH: path };
  if (input.platform === "win32") additions.Path = path;
  if (keys) {
    const { apiKeyEnv, searchApiKeyEnv } = keys.credential;
    if (apiKeyEnv && keys.apiKey) additions[apiKeyEnv] = keys.apiKey;
    if (searchApiKeyEnv && keys.searchApiKey) additions[searchApiKeyEnv] = keys.searchApiKey;
  }
  Object.assign(additions, {
    PELLOWMARSH_DESKTOP_GATEWAY_INSTANCE_NONCE: launch.nonce,
    PELLOWMARSH_DESKTOP_GATEWAY_INSTANCE_ID: input.instanceId,
    PELLOWMARSH_DESKTOP_GATEWAY_OWNERSHIP_DIR: launch.ownershipDir,
    ...input.browser,
    ...input.account,
    PELLOWMARSH_CONTROL_UI_DIST: input.controlUiDist,
    ...(keys?.credential.disableNetworkObservability
      ? { PELLOWMARSH_PRIVACY_DISABLE_NETWORK_OBSERVABILITY: "1" }
      : {}),
    ...RUNTIME_OUTPUT_ENVIRONMENT,
  });
  return runtimes.desktopChildEnvironment(input.profile, additions);
}

export interface GatewayCleanupInput extends Pick<GatewayEnvironmentInput, "profile" | "runtimes"> {
  readonly launch: LaunchScope;
}

/** What the clean-up after this launch needs when the child has gone: no key, no credential. */
export function gatewayCleanupContext(
  runtime: GatewayRuntime,
  { launch, profile, runtimes }: GatewayCleanupInput,
): GatewayProcessCleanupContext {
  const additions = { PATH: runtimes.desktopChildPath(), ...RUNTIME_OUTPUT_ENVIRONMENT };
  return {
    command: runtime.command,
    args: [...runtime.args],
    cwd: runtime.cwd,
    mode: runtime.mode,
    ownershipDir: launch.ownershipDir,
    instanceNonce: launch.nonce,
    env: runtimes.desktopChildEnvironment(profile, additions),
  };
}
