import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    globalSetup: "./e2e/build.ts",
    projects: [
      {
        test: {
          name: "rooms",
          include: ["{app,hosts,companions,tools}/**/*.test.ts"],
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
      {
        test: {
          name: "e2e",
          include: ["e2e/**/*.test.ts"],
          // A real browser on a busy machine misses a moment now and then. A fault shows itself twice.
          retry: 1,
          testTimeout: 180_000,
          hookTimeout: 90_000,
        },
      },
    ],
  },
});
