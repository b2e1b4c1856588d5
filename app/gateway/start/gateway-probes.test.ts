/*
 * Runs the probes against a real HTTP server on a free loopback port. Each test sets the shared
 * table of answers before it asks, and the server looks up the path there, so the tests must run
 * one after the other.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { systemClock } from "../../core/clock.ts";
import { monitoredFetch } from "../../telemetry/monitored-fetch.ts";
import { GatewayProbes } from "./gateway-probes.ts";

/**
 * For status 302 the second value is the redirect target as well as the body.
 */
type Answers = Readonly<Record<string, readonly [status: number, body: string]>>;

let answers: Answers;
let url: string;
const recordMonitoredRequest = vi.fn();
const probes = new GatewayProbes({
  telemetry: { desktopMonitoredFetch: monitoredFetch(systemClock, { recordMonitoredRequest }) },
});
const server = createServer((request, response) => {
  const answer = answers[request.url ?? ""];
  // The request stays open without a reply, so the probe ends by its own timeout.
  if (!answer) return;
  const [status, body] = answer;
  response.writeHead(status, status === 302 ? { location: body } : {}).end(body);
});

beforeAll(async () => {
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  const address = server.address();
  url = `http://127.0.0.1:${typeof address === "object" ? address?.port : ""}`;
  // On a busy machine the first request of a process takes longer than a probe may.
  answers = { "/": [200, ""] };
  await fetch(url);
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

// Only a 404 from the core path leads on to /readyz, so the 503 case is false although /readyz
// would say yes. The text "true" is not the boolean, and a body that is not JSON counts as a no.
it.each<[boolean, Answers]>([
  [true, { "/readyz/core": [200, '{"core_ready":true}'] }],
  [true, { "/readyz/core": [200, '{"core_ready":false,"ready":true}'] }],
  [true, { "/readyz/core": [404, ""], "/readyz": [200, '{"ready":true}'] }],
  [false, { "/readyz/core": [503, '{"core_ready":true}'], "/readyz": [200, '{"ready":true}'] }],
  [false, { "/readyz/core": [200, "ready"] }],
  [false, { "/readyz/core": [200, '{"core_ready":"true"}'] }],
  [true, { "/readyz/core": [302, "/elsewhere"], "/elsewhere": [200, '{"ready":true}'] }],
  [false, {}],
])("answers %s to the readiness of %j", async (isReady, given) => {
  answers = given;
  // With no answers both checks wait out their whole timeout, so a short one keeps that case
  // quick.
  const timeoutMs = Object.keys(given).length > 0 ? 1000 : 50;
  expect(await probes.readinessCheck(url, timeoutMs)).toBe(isReady);
  expect(await probes.ownReadinessCheck(url, timeoutMs)).toBe(isReady);
  // Nothing here resets the mock, so these cases have to run before the health test, which records
  // requests.
  expect(recordMonitoredRequest).not.toHaveBeenCalled();
});

it("counts health requests in the reliability record, also those that fail", async () => {
  answers = { "/healthz": [200, '{"ok":true}'] };
  expect(await probes.healthCheck(url)).toBe(true);
  answers = { "/healthz": [200, '{"ok":"true"}'] };
  expect(await probes.healthCheck(url)).toBe(false);
  // A refused connection gives false instead of an exception, and is the third request counted
  // below.
  expect(await probes.healthCheck("http://127.0.0.1:1")).toBe(false);
  expect(recordMonitoredRequest).toHaveBeenCalledTimes(3);
});
