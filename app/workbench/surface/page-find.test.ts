import { expect, it } from "vitest";
import { SITE, settle, TestWorkbench } from "../testing.ts";

it("tells what the last search in a tab has found, and nothing of one in a preview", async () => {
  const bench = new TestWorkbench();
  bench.host.answers.countMatches = () => 3;
  await bench.openTab("tab");
  await bench.createPreview();
  for (const surface of ["tab", "preview"]) {
    const searches = ["tid", "tide"].map((query) => bench.navigate(surface, "find", { query }));
    await Promise.all(searches);
    await settle();
    await bench.navigate(surface, "find-next", { forward: false });
    await settle();
    await bench.navigate(surface, "zoom", { zoomFactor: 2 });
    await bench.navigate(surface, "find-stop");
  }
  const state = { findQuery: "tide", zoomFactor: 1 };
  const found = { ...state, findMatches: 3, findFinal: true };
  expect(bench.told("tab", "find-state").slice(-5)).toEqual([
    state,
    { ...found, findActiveMatch: 1 },
    { ...found, findActiveMatch: 3 },
    { ...state, zoomFactor: 2 },
    { findQuery: "", findMatches: 0, findActiveMatch: 0, findFinal: true, zoomFactor: 2 },
  ]);
  expect(bench.told("preview", "find-state")).toEqual([]);
});

it("tells how often the page has a text: also who goes on at once, and in the next document", async () => {
  const bench = new TestWorkbench();
  await bench.openTab("tab");
  bench.host.answers.countMatches = (text, page) => (text === "the" ? (page.url === SITE ? 7 : 2) : 0);
  const found = async (act: () => unknown) => {
    bench.events.length = 0;
    await act();
    await settle();
    const results = bench.told("tab", "find-state") as { findMatches?: number; findActiveMatch?: number }[];
    return results.flatMap(({ findMatches, findActiveMatch }) =>
      findMatches === undefined ? [] : [[findMatches, findActiveMatch]],
    );
  };
  const next = () => bench.navigate("tab", "find-next", { forward: true });
  const typeAndGoOn = () => Promise.all([bench.navigate("tab", "find", { query: "the" }), next()]);
  expect(await found(typeAndGoOn)).toEqual([[7, 1]]);
  expect(await found(next)).toEqual([[7, 2]]);
  expect(await found(() => bench.page("tab").navigate(`${SITE}next`))).toEqual([[2, 1]]);

  const replace = () => {
    bench.page("tab").findResult.raise({ requestId: 1, matches: 7, activeMatch: 1, final: true });
  };
  await bench.navigate("tab", "find", { query: "other" });
  expect(await found(replace)).toEqual([]);
  expect(await found(() => bench.navigate("tab", "find-stop"))).toEqual([[0, 0]]);
  expect(await found(() => bench.page("tab").navigate(SITE))).toEqual([[0, 0]]);
});
