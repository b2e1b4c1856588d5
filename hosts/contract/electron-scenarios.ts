import type { Scenario } from "./kit.ts";
import { scenarios } from "./scenarios.ts";

/** What is known of the engine by its source alone, the gravest doubt first. */
const DOUBTFUL = [
  "a private address hears when nobody's origin asks",
  "the application's script in a page talks through a port, and lets the page ask and wait",
  "scripts of the application share the document with the page, and no variable",
];

/** In the order in which Electron plays them: a run that ends early has then told the most. */
export const electronScenarios: readonly Scenario[] = [
  ...DOUBTFUL.map((name) => {
    const scenario = scenarios.find((one) => one.name === name);
    if (!scenario) throw new Error(`There is no scenario "${name}".`);
    return scenario;
  }),
  ...scenarios.filter(({ name }) => !DOUBTFUL.includes(name)),
];
