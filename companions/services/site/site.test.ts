/*
 * Runs the built services twice on one control directory and looks at the site through plain HTTP
 * requests. The second run has to give the same address as the first, and the checks of sign-in,
 * redirects and faults are made against it.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { ControlDirectory } from "../../common/control.ts";
import { startServices } from "../testing.ts";

test("the site keeps its address over restarts, lets in whom it knows, and fails on demand", async () => {
  const control = new ControlDirectory(mkdtempSync(join(tmpdir(), "services-")));
  const first = await startServices(control);
  await first.end();
  const services = await startServices(control);
  const { site, neighbour } = services;
  expect(site).toBe(first.site);

  const status = async (path: string, name?: string) => {
    const headers = name ? { authorization: `Basic ${btoa(name)}` } : undefined;
    return (await fetch(site + path, { headers })).status;
  };
  expect(
    await Promise.all([status("/private"), status("/private", "a:b"), status("/private", "Ada:Ada")]),
  ).toEqual([401, 401, 200]);
  // Odd numbers change servers and even ones stay: 5 leads to 4 on the neighbour, 3 there, 2 and 1
  // back here, and 0 on the neighbour.
  const arrived = await fetch(`${site}/redirect/5`);
  expect([arrived.status, arrived.url]).toEqual([200, `${neighbour}/redirect/0`]);

  // The fault names one method and path, so /files must still answer.
  control.setFaults([{ id: "down", at: "site GET /form", do: "status", status: 503 }]);
  expect(await Promise.all([status("/form"), status("/files")])).toEqual([503, 200]);
  await services.end();
  rmSync(control.path, { recursive: true });
});
