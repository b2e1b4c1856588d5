/*
 * Runs the environment builder on a normalized credential and checks which variables come out. The
 * runtime stub hands the additions back unchanged, so the assertions see just what the builder put
 * together.
 */
import { expect, test } from "vitest";
import { primaryProfilePaths } from "../../core/profile-paths.ts";
import { normalizeDesktopCredential } from "../../profile/credential/desktop-credential.ts";
import { gatewayChildEnvironment } from "./gateway-environment.ts";

test.each([
  [true, "1"],
  [false, undefined],
])("the gateway hears of a refusal that stands in the credential alone: %s", (isRefused, told) => {
  const credential = normalizeDesktopCredential({
    provider: "anthropic",
    searchProvider: "brave",
    disableNetworkObservability: isRefused,
  });
  const environment = gatewayChildEnvironment({
    platform: "linux",
    runtimes: { desktopChildPath: () => "/bin", desktopChildEnvironment: (_, more = {}) => ({ ...more }) },
    profile: primaryProfilePaths("/user"),
    launch: { nonce: "n", ownershipDir: "/o", profileFingerprint: "f", port: 1 },
    instanceId: "i",
    keys: { credential, apiKey: "key", searchApiKey: "search" },
    browser: null,
    account: {},
    controlUiDist: "/ui",
  });
  // Both variable names come from the normalized credential, since the input names only the two
  // providers.
  expect(environment).toMatchObject({ ANTHROPIC_API_KEY: "key", BRAVE_SEARCH_API_KEY: "search" });
  // Without a refusal the builder adds no entry at all, so the lookup gives undefined and not "0".
  expect(environment.PELLOWMARSH_PRIVACY_DISABLE_NETWORK_OBSERVABILITY).toBe(told);
});
