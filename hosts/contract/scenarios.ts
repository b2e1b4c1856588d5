import { bridgeScenarios } from "./bridge-scenarios.ts";
import { desktopScenarios } from "./desktop-scenarios.ts";
import { embeddedScenarios } from "./embedded-scenarios.ts";
import type { Scenario } from "./kit.ts";
import { loadScenarios } from "./load-scenarios.ts";
import { permissionScenarios } from "./permission-scenarios.ts";
import { storageScenarios } from "./storage-scenarios.ts";
import { viewScenarios } from "./view-scenarios.ts";

/** Every promise that a host must keep, in one run of its application, which ends with the last. */
export const scenarios: readonly Scenario[] = [
  ...loadScenarios,
  ...bridgeScenarios,
  ...viewScenarios,
  ...embeddedScenarios,
  ...storageScenarios,
  ...permissionScenarios,
  ...desktopScenarios,
];
