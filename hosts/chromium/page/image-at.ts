import type { FoundImage } from "../wire.ts";

/** Lets the main process find the picture at a point of the document. */
export function offerImages(): void {
  Reflect.set(globalThis, "hostImageAt", (x: number, y: number): FoundImage | null => {
    const image = document
      .elementsFromPoint(x, y)
      .find((element) => element.matches("img, canvas, video, svg"));
    if (!image) return null;
    const { left, top, width, height } = image.getBoundingClientRect();
    return {
      url: image instanceof HTMLImageElement ? image.currentSrc : "",
      clip: { x: left + scrollX, y: top + scrollY, width, height },
    };
  });
}
