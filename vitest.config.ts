import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    globalSetup: "./e2e/build.ts",
    projects: [
      {
        test: {
          name: "rooms",
          include: ["{app,hosts,companions,tools}/**/*.test.ts"],
          testTimeout: 15_000,
        },
      },
      {
        test: {
          name: "e2e",
          // After the others: their gateways would take each other's ports.
          sequence: { groupOrder: 1 },
          include: ["e2e/**/*.test.ts"],
          testTimeout: 180_000,
          hookTimeout: 90_000,
          maxWorkers: 3,
        },
      },
    ],
  },
});
