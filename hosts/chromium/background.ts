import type { Protocol } from "devtools-protocol";

/** What the browser paints where a page has painted nothing. */
export type Background = Protocol.Emulation.SetDefaultBackgroundColorOverrideRequest;

/** From six hexadecimal digits. */
export function backgroundOf(colour: string): Background {
  const [r = 255, g = 255, b = 255] = (colour.match(/[\da-f]{2}/gi) ?? []).map((part) =>
    Number.parseInt(part, 16),
  );
  return { color: { r, g, b, a: 1 } };
}
