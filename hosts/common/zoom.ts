/** What Control and the wheel make of a page's zoom: the same steps and limits as the keyboard. */
export function zoomStep(zoom: number, direction: "in" | "out"): number {
  return Math.min(3, Math.max(0.5, direction === "in" ? zoom * 1.2 : zoom / 1.2));
}
