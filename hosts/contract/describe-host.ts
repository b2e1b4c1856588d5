import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, test } from "vitest";
import type { HostUnderTest } from "./deeds.ts";
import { prepare } from "./kit.ts";
import { scenarios } from "./scenarios.ts";

/** Plays every scenario on one host, in one run of its application. */
export function describeHost(name: string, start: (userDataDir: string) => Promise<HostUnderTest>): void {
  describe(name, () => {
    let host: HostUnderTest;
    let userDataDir = "";

    beforeAll(async () => {
      userDataDir = await mkdtemp(join(tmpdir(), "pellowmarsh-contract-"));
      host = await start(userDataDir);
      await prepare(host, userDataDir);
    }, 60_000);

    afterAll(async () => {
      await host?.end();
      await rm(userDataDir, { recursive: true, force: true, maxRetries: 5 });
    });

    for (const scenario of scenarios) test(scenario.name, () => scenario.run(host), 60_000);
  });
}
