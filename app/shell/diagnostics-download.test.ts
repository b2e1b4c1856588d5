import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { FakeClock } from "../../hosts/memory/fake-clock.ts";
import { createMemoryPlatform } from "../../hosts/memory/host.ts";
import { DesktopWindows } from "./desktop-windows.ts";
import { downloadDiagnostics } from "./diagnostics-download.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "diagnostics-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

async function download(
  url: string,
  answer: () => Response,
  path: string | null = join(folder, "saved.zip"),
  living: readonly unknown[] = ["the gateway"],
) {
  const host = createMemoryPlatform({ userDataDir: "/u", downloadsDir: "/d" });
  host.answers.chooseSavePath = () => path;
  const log: string[] = [];
  await downloadDiagnostics({
    platform: host,
    clock: new FakeClock(),
    log: (event) => void log.push(event),
    windows: new DesktopWindows({ ...host.platform, onboardingWindow: () => null }),
    gateway: {
      connection: { gatewayState: { url, owned: true } },
      stop: { liveLifecycleOwnedGatewayProcesses: () => living },
    },
    telemetry: { desktopMonitoredFetch: async () => answer() },
  });
  return { host, log, opened: host.asked("openPath"), revealed: host.asked("revealPath") };
}

it("saves the bundle where the user chooses, and shows it", async () => {
  const { host, revealed, opened } = await download("http://gateway", () => new Response("zip"));
  expect(host.asked("chooseSavePath")).toMatchObject([
    { suggested: join("/d", "pellowmarsh-bundle-2026-01-01T00-00-00-000Z.zip") },
  ]);
  expect(readFileSync(join(folder, "saved.zip"), "utf8")).toBe("zip");
  expect([revealed, opened]).toEqual([[join(folder, "saved.zip")], []]);
});

it.each([
  ["there is no gateway", "", () => new Response("zip"), undefined],
  ["the gateway refuses", "http://gateway", () => new Response(null, { status: 500 }), undefined],
  [
    "nobody answers",
    "http://gateway",
    () => {
      throw new Error("refused");
    },
    undefined,
  ],
  ["the place cannot be written", "http://gateway", () => new Response("zip"), "/none/x.zip"],
])("opens the logs when %s", async (_, url, answer, path) => {
  const { opened, revealed } = await download(url, answer, path);
  expect([opened, revealed]).toEqual([[join("/u", "logs")], []]);
});

it("opens the logs when the gateway has gone, whoever answers in its place", async () => {
  const { opened, revealed } = await download(
    "http://gateway",
    () => new Response("zip"),
    join(folder, "x"),
    [],
  );
  expect([opened, revealed]).toEqual([[join("/u", "logs")], []]);
});

it("does nothing when the user cancels", async () => {
  const { opened, revealed } = await download("http://gateway", () => new Response("zip"), null);
  expect([opened, revealed]).toEqual([[], []]);
});
