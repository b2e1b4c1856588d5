import { beforeEach, expect, it } from "vitest";
import { GATEWAY, settle, TestWorkbench } from "../testing.ts";

const ORIGIN = `http://p-${"0a".repeat(16)}.localhost:8080`;
const ELSEWHERE = "https://elsewhere.test/page";

let bench: TestWorkbench;
beforeEach(() => {
  bench = new TestWorkbench();
});

const createPreview = () =>
  bench.manager.createSurface({
    version: 4,
    surfaceId: "preview",
    kind: "artifact-preview",
    payload: { launchUrl: `${ORIGIN}/`, expectedOrigin: ORIGIN, scopeId: "chat", mode: "full" },
  });

it.each([
  [ELSEWHERE, 0, ELSEWHERE, []],
  [`${GATEWAY}/`, 0, `${ORIGIN}/`, []],
  [ELSEWHERE, 1, `${ORIGIN}/`, [ELSEWHERE]],
  [ELSEWHERE, 2, `${ORIGIN}/`, []],
])("follows the link of a preview to %s as the user says (%s)", async (link, button, url, links) => {
  await createPreview();
  bench.host.answers.askUser = () => button;
  bench.page("preview").click();
  expect(bench.page("preview").openWindow(link)).toBeNull();
  await settle();
  expect([bench.page("preview").url, bench.host.asked("openLink")]).toEqual([url, links]);
});

it("asks nothing about a form, nor long after a press", async () => {
  await createPreview();
  const page = bench.page("preview");
  page.click();
  const form = { contentType: "text/plain", body: new Uint8Array() };
  expect(page.openWindow(ELSEWHERE, { form })).toBeNull();
  await bench.clock.advance(1501);
  expect(page.openWindow(ELSEWHERE)).toBeNull();
  expect([bench.told("preview", "blocked-action").length, bench.host.asked("askUser")]).toEqual([2, []]);
});

it("asks once before another program opens, however often the page tries", async () => {
  await bench.openTab("tab");
  let answer = (_button: number) => {};
  bench.host.answers.askUser = () => new Promise((resolve) => (answer = resolve));
  const page = bench.page("tab");
  const call = () => page.navigate("tel:+123");
  call();
  page.press("a");
  call();
  call();
  expect(bench.host.asked("askUser")).toEqual([
    expect.objectContaining({ message: "Allow this preview to open tel?", defaultButton: 1 }),
  ]);
  answer(0);
  await settle();
  expect(bench.host.asked("openLink")).toEqual(["tel:+123"]);

  call();
  await bench.manager.destroySurface("tab", true);
  answer(0);
  await settle();
  expect(bench.host.asked("openLink").length).toBe(1);
});
