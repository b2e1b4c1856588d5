import { expect, it } from "vitest";
import { type Box, placeAnnotationCard, placeFixedCard } from "./annotation-placement.ts";

const viewport: Box = { left: 100, top: 50, width: 800, height: 600 };
const size = { width: 352, height: 48 };

it("turns the fixed card to the left and up where the surface ends, and shrinks it into a small one", () => {
  const surface = { x: 100, y: 50, width: 800, height: 600 };
  const corner = { left: 800, top: 550, width: 80, height: 40 };
  expect(placeFixedCard(corner, surface)).toEqual({ x: 488, y: 430, width: 304, height: 160 });
  const small = { x: 100, y: 50, width: 200, height: 100 };
  expect(placeFixedCard(corner, small)).toEqual(small);
});

it.each<[string, Box, string]>([
  ["a small thing", { left: 200, top: 100, width: 80, height: 20 }, "right"],
  ["something at the right edge", { left: 800, top: 100, width: 80, height: 20 }, "left"],
  ["a whole line", { left: 110, top: 60, width: 780, height: 40 }, "below"],
  ["a whole line at the bottom", { left: 110, top: 600, width: 780, height: 40 }, "above"],
  ["the whole page", { left: 100, top: -900, width: 800, height: 9000 }, "inside"],
  ["what was scrolled away", { left: 200, top: -900, width: 80, height: 20 }, "right"],
])("places the card beside %s, inside the surface", (_what, anchor, side) => {
  const card = placeAnnotationCard({ anchor, viewport, ...size });
  expect(card).toMatchObject({ side, ...size });
  expect(card.left).toBeGreaterThanOrEqual(viewport.left);
  expect(card.top).toBeGreaterThanOrEqual(viewport.top);
  expect(card.left + card.width).toBeLessThanOrEqual(viewport.left + viewport.width);
  expect(card.top + card.height).toBeLessThanOrEqual(viewport.top + viewport.height);
});

it("stays on its side while it grows there", () => {
  const anchor = { left: 110, top: 300, width: 780, height: 40 };
  const place = (height: number, preferredSide?: "below" | "above") =>
    placeAnnotationCard({ anchor, viewport, width: 352, height, preferredSide }).side;
  expect(place(48)).toBe("below");
  expect(place(250, "below")).toBe("below");
  expect(place(48, "above")).toBe("above");
});
