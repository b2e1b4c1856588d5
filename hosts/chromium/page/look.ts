/** How everything looks that the host itself puts on the screen: like the application. */
const COLOURS = `
:host, :root {
  color-scheme: light dark;
  --panel: light-dark(#ffffff, #1d2220);
  --field: light-dark(#f6f5f0, #151817);
  --line: light-dark(#dedcd2, #3a433f);
  --text: light-dark(#1f2624, #e8ebe7);
  --quiet: light-dark(#5d6864, #9aa6a1);
  --accent: light-dark(#19695a, #69c3ad);
  --on-accent: light-dark(#ffffff, #0f1a17);
  --wait: light-dark(#9a6a00, #f0c267);
  --bad: light-dark(#b3261e, #ff9d92);
  font: 14px / 1.45 system-ui, "Segoe UI", "Noto Sans", sans-serif;
  color: var(--text);
}
* { box-sizing: border-box; }
`;

/** No content policy of a page stops a sheet that was made like this. */
export function dress(root: Document | ShadowRoot, style: string): void {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(COLOURS + style);
  root.adoptedStyleSheets = [sheet];
}

type Properties<T extends keyof HTMLElementTagNameMap> = Partial<
  Omit<HTMLElementTagNameMap[T], "style" | "children">
>;

export function make<T extends keyof HTMLElementTagNameMap>(
  tag: T,
  properties: Properties<T> = {},
  ...children: readonly (Node | string | null)[]
): HTMLElementTagNameMap[T] {
  const element = Object.assign(document.createElement(tag), properties);
  element.append(...children.filter((child) => child !== null));
  return element;
}

/** A drawing of strokes in the colour of the text around it; `fill` is a paler ground behind them. */
export function draw(size: number, strokes: string, fill = ""): SVGSVGElement {
  const make = <T extends "svg" | "path">(name: T, attributes: Readonly<Record<string, string>>) => {
    const element = document.createElementNS("http://www.w3.org/2000/svg", name);
    for (const [attribute, value] of Object.entries(attributes)) element.setAttribute(attribute, value);
    return element;
  };
  const svg = make("svg", { viewBox: `0 0 ${size} ${size}`, "aria-hidden": "true" });
  const width = String(size / 14);
  const pen = { "stroke-width": width, "stroke-linecap": "round", "stroke-linejoin": "round" };
  svg.append(
    make("path", { d: fill, fill: "currentColor", opacity: "0.15" }),
    make("path", { d: strokes, fill: "none", stroke: "currentColor", ...pen }),
  );
  return svg;
}
