import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { DesktopProfiles } from "../../core/profile-paths.ts";
import { NetworkObservability } from "./network-observability.ts";

let userDataDir: string;
let profiles: DesktopProfiles;
beforeEach(() => {
  userDataDir = mkdtempSync(join(tmpdir(), "observability-"));
  profiles = new DesktopProfiles({ userDataDir });
  mkdirSync(profiles.home);
});
afterEach(() => rmSync(userDataDir, { recursive: true, force: true }));

/** Replaces the file as the recovery engine does. */
function write(path: string, text: string): void {
  writeFileSync(`${path}.new`, text);
  renameSync(`${path}.new`, path);
}

test("each source can disable network reporting, and what cannot be read does", () => {
  const observability = new NetworkObservability({ profiles, environment: {} });
  const isDisabled = () => observability.desktopNetworkObservabilityDisabled();
  expect(isDisabled()).toBe(false);
  write(profiles.credentialPath, "{");
  expect(isDisabled()).toBe(true);
  write(profiles.credentialPath, "{}");
  expect(isDisabled()).toBe(false);
  write(profiles.configPath, "[privacy] # mine\ndisable_network_observability = true");
  expect(isDisabled()).toBe(true);
  write(profiles.configPath, "[privacy]\ndisable_network_observability = false");
  expect(observability.readDesktopConfigNetworkObservabilitySetting()).toBe(false);
  rmSync(profiles.configPath);
  expect(observability.readDesktopConfigNetworkObservabilitySetting()).toBeNull();
  expect(isDisabled()).toBe(false);
});

test.each([
  [" On ", true],
  ["2", false],
  ["0", false],
])("a variable set to %j disables it: %s", (value, expected) => {
  const environment = { PELLOWMARSH_UPDATE_CHECK_DISABLED: value };
  const observability = new NetworkObservability({ profiles, environment });
  expect(observability.desktopNetworkObservabilityDisabled()).toBe(expected);
});
