import { expect, it } from "vitest";
import { settle, TestWorkbench } from "../testing.ts";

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
