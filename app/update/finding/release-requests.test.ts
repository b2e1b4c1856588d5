import { expect, it } from "vitest";
import { createMemoryPlatform } from "../../../hosts/memory/host.ts";
import { systemClock } from "../../core/clock.ts";
import { monitoredFetch } from "../../telemetry/monitored-fetch.ts";
import { ReleaseRequests } from "./release-requests.ts";

it.each([
  ["https://mirror.example/a", "https://files.example/a", "all of it"],
  ["https://mirror.example/a", "http://mirror.example/a", "without encryption"],
  ["http://127.0.0.1/a", "/b", "all of it"],
  ["https://mirror.example/a", "/a", "without an end"],
])("asks %s, which leads on to %s: %s", async (asked, next, expected) => {
  const { answers, storages } = createMemoryPlatform();
  answers.fetch = async ({ url }) =>
    url === asked
      ? new Response(null, { status: 302, headers: { location: next } })
      : new Response(url.startsWith("https:") || !asked.startsWith("https:") ? "all of it" : "a secret");
  const telemetry = { desktopMonitoredFetch: monitoredFetch(systemClock, { recordMonitoredRequest() {} }) };
  const requests = new ReleaseRequests({ clock: systemClock, storages, telemetry });
  const sent = requests.send(asked, { accept: "*/*", timeoutMs: 1000 }).then((answer) => answer.text());
  expect(await sent.catch((error) => error.message)).toContain(expected);
});
