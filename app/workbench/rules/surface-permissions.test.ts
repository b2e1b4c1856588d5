import { beforeEach, expect, it } from "vitest";
import type { CaptureSource } from "../../platform/storage.ts";
import { browserHostBlockers } from "../surface/browser-targets.ts";
import type { NativeWorkbenchPermissionRequest } from "../surface/surface-events.ts";
import { SITE, settle, TestWorkbench } from "../testing.ts";
import type { PermissionRules } from "./permission-rules.ts";

let bench: TestWorkbench;
beforeEach(() => {
  bench = new TestWorkbench();
});

function rulesOf(surfaceId: string): PermissionRules {
  return bench.page(surfaceId).storage.rules as PermissionRules;
}

const ask = (surfaceId: string, name: string, mediaTypes: string[] = [], frameUrl = SITE) =>
  rulesOf(surfaceId).asksPermission({ page: bench.page(surfaceId), name, frameUrl, mediaTypes });

const questions = (surfaceId: string) =>
  bench.told(surfaceId, "permission-request") as NativeWorkbenchPermissionRequest[];

/** The user answers the latest question in the Control UI. */
const respond = (surfaceId: string, allow: boolean) => {
  const requestId = questions(surfaceId).at(-1)?.requestId ?? "";
  return bench.manager.respondToPermission({ version: 4, surfaceId, requestId, allow });
};

it("puts each question to the user, and remembers what was allowed: there, to that site, and no more", async () => {
  await bench.openTab("tab");
  await bench.openTab("other");
  const camera = ask("tab", "media", ["video"]);
  expect(questions("tab")).toEqual([
    {
      requestId: expect.stringMatching(/^[0-9a-f-]{36}$/),
      permission: "camera",
      requestingOrigin: "https://site.test",
      mediaTypes: ["video"],
    },
  ]);
  expect(respond("tab", true)).toEqual({ ok: true });
  expect([await camera, await ask("tab", "media", ["video"])]).toEqual([true, true]);
  const page = bench.page("tab");
  const holds = (mediaType: string) =>
    rulesOf("tab").holdsPermission({ page, name: "media", origin: SITE, mediaType });
  expect([holds("video"), holds("audio")]).toEqual([true, false]);

  const askedAgain = [
    ask("tab", "media", ["audio", "video"]),
    ask("tab", "media", ["video"], "https://advert.test/frame"),
    ask("other", "media", ["video"]),
    ask("tab", "media", []),
    ask("tab", "geolocation"),
  ];
  expect([...questions("tab"), ...questions("other")].map(({ permission }) => permission)).toEqual([
    ...["camera", "camera-and-microphone", "camera", "media", "geolocation", "camera"],
  ]);
  for (let times = 0; times < 9; times++) askedAgain.push(ask("tab", "geolocation"));
  // The agent hears of each question once.
  expect(browserHostBlockers(bench.record("tab"))).toHaveLength(4);
  await bench.clock.advance(30_000);
  expect(new Set(await Promise.all(askedAgain))).toEqual(new Set([false]));
});

it("answers a page exactly once, whoever comes first", async () => {
  await bench.openTab("tab");
  const late = { ok: false, message: "The native Workbench permission request expired." };

  const timedOut = ask("tab", "geolocation");
  await bench.clock.advance(30_000);
  expect([await timedOut, respond("tab", true)]).toEqual([false, late]);

  const answered = ask("tab", "geolocation");
  expect([respond("tab", false), respond("tab", true)]).toEqual([{ ok: true }, late]);
  expect(await answered).toBe(false);

  const left = ask("tab", "geolocation");
  bench.page("tab").navigate(`${SITE}next`);
  expect([await left, respond("tab", true)]).toEqual([false, late]);
  await settle();

  const closed = ask("tab", "geolocation");
  await bench.manager.destroySurface("tab", true);
  const gone = { ok: false, message: "The native Workbench surface no longer exists." };
  expect([await closed, respond("tab", true), bench.clock.pending]).toEqual([false, gone, 0]);
});

it("refuses what nobody can be asked about", async () => {
  await bench.openTab("tab");
  expect(await ask("tab", "notifications")).toBe(false);
  expect(await ask("tab", "geolocation", [], "data:text/html,x")).toBe(false);
  rulesOf("tab").deviceRefused({ device: "usb", page: bench.page("tab"), url: SITE });
  const url = `${SITE}path?secret`;
  rulesOf("tab").deviceRefused({ device: "client-certificate", page: bench.page("tab"), url });
  expect(bench.told("tab", "blocked-action")).toEqual([
    { action: "permission", reason: "unsupported-permission" },
    { action: "usb", reason: "unsupported-device-permission" },
    {
      action: "client-certificate",
      reason: "host-identity-unavailable",
      targetUrl: "https://site.test",
    },
  ]);
  expect(questions("tab")).toEqual([]);
});

it("gives the screen to the shown tab, right after a press in it", async () => {
  await bench.openTab("hidden");
  await bench.openTab("tab");
  bench.page("hidden").click();
  bench.page("tab").click();
  await bench.clock.advance(1500);
  expect([await ask("tab", "fullscreen"), await ask("hidden", "fullscreen")]).toEqual([true, false]);
  await bench.clock.advance(1);
  expect(await ask("tab", "fullscreen")).toBe(false);
});

it("lets the user choose the screen or window that a page may capture", async () => {
  const sources = (count: number): CaptureSource[] =>
    Array.from({ length: count }, (_, index) => ({ id: `window:${index}`, name: index ? `${index}` : "" }));
  bench.host.answers.captureSources = () => sources(13);
  await bench.openTab("tab");
  const capture = (userGesture = true) => {
    const { topFrame: frame } = bench.page("tab");
    return rulesOf("tab").asksCapture({ frame, origin: SITE, userGesture, video: true, audio: true });
  };
  expect(await capture(false)).toBeNull();
  expect(bench.told("tab", "blocked-action")).toEqual([
    { action: "display-capture", reason: "user-gesture-required" },
  ]);

  bench.host.answers.askUser = () => 11;
  const first = capture();
  respond("tab", true);
  expect(await first).toEqual({ source: { id: "window:11", name: "11" }, systemAudio: true });
  const [box] = bench.host.asked("askUser") as { buttons: string[]; detail: string }[];
  expect(box?.detail).toBe("Showing the first 12 available sources.");
  expect([box?.buttons.length, box?.buttons[0], box?.buttons[12]]).toEqual([13, "Unnamed source", "Cancel"]);

  // From then on only the choice is the user's.
  bench.host.answers.askUser = () => 12;
  expect(await capture()).toBeNull();
  expect(questions("tab").length).toBe(1);
  bench.host.answers.askUser = async () => {
    await bench.manager.destroySurface("tab", true);
    return 0;
  };
  expect(await capture()).toBeNull();
});
