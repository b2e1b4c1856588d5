import { expect, it } from "vitest";
import { planMouseTrajectory } from "./browser-mouse-trajectory.ts";

const VIEWPORT = { width: 1280, height: 800 };

it("travels along an arc, slowly at both ends, and ends at the target itself", () => {
  const target = { x: 500, y: 100, buttons: 0 };
  const path = planMouseTrajectory({ x: 100, y: 100 }, target, VIEWPORT, 0);
  expect(path).toHaveLength(20);
  const near = ({ x, y, at }: (typeof path)[number]) => [+x.toFixed(1), +y.toFixed(3), at];
  expect(path.slice(0, 3).map(near)).toEqual([
    [102.9, 100.591, 16],
    [111.2, 102.234, 31],
    [124.3, 104.683, 47],
  ]);
  expect(path[9]).toEqual({ x: 300, y: expect.closeTo(120.52), at: 157 });
  expect(path.at(-1)).toEqual({ ...target, at: 313 });
});

it("varies the arc from one motion to the next", () => {
  const middle = (sequence: number) =>
    planMouseTrajectory({ x: 100, y: 100 }, { x: 500, y: 100 }, VIEWPORT, sequence)[9]?.y ?? 0;
  expect(middle(1)).toBeCloseTo(79.48);
  expect([8, -1, 2.9, Number.NaN].map(middle)).toEqual([0, 7, 2, 0].map(middle));
  expect(middle(6) - 100).toBeGreaterThan(middle(0) - 100);
});

it("bends into the page where there is no room outside", () => {
  const path = planMouseTrajectory({ x: 100, y: 10 }, { x: 500, y: 10 }, VIEWPORT, 1);
  expect(path[9]?.y).toBeCloseTo(30.52);
});

it.each([
  ["a short way", { x: 100, y: 100 }, { x: 106, y: 108 }, VIEWPORT],
  ["a start outside", { x: -1, y: 100 }, { x: 500, y: 100 }, VIEWPORT],
  ["a target on the far edge", { x: 100, y: 100 }, { x: 1280, y: 100 }, VIEWPORT],
  ["a page without a size", { x: 0, y: 0 }, { x: 500, y: 100 }, { width: 0, height: 0 }],
])("goes straight there over %s", (_, from, to, viewport) => {
  expect(planMouseTrajectory(from, to, viewport, 0)).toEqual([{ ...to, at: 0 }]);
});
