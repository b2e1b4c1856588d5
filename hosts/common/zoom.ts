/** What a page's zoom can be. */
export function zoomWithin(factor: number): number {
  return Math.min(3, Math.max(0.5, factor));
}

/** What Control and the wheel make of it: the same steps as the keyboard. */
export function zoomStep(zoom: number, direction: "in" | "out"): number {
  return zoomWithin(direction === "in" ? zoom * 1.2 : zoom / 1.2);
}
