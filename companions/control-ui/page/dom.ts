/**
 * Builds elements for the views by plain DOM calls. `h` makes a single element with its listeners,
 * properties and children, and `section` and `facts` put larger pieces together from it.
 */
type Child = Node | string | null | false;
type Properties = Readonly<Record<string, unknown>>;

/** Makes an element. Names that begin with "on" are listeners; the rest are properties, or attributes where none exists. */
export function h<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  properties: Properties = {},
  ...children: readonly Child[]
): HTMLElementTagNameMap[K] {
  const element = document.createElement(tag);
  for (const [name, value] of Object.entries(properties)) {
    if (value === undefined || value === null) continue;
    if (name.startsWith("on") && typeof value === "function") {
      // The rest of the name is the event as it stands, case included: "onclick" listens for
      // "click".
      element.addEventListener(name.slice(2), value as EventListener);
    } else if (name in element && !name.startsWith("aria")) {
      Reflect.set(element, name, value);
    } else {
      element.setAttribute(name, String(value));
    }
  }
  // `append` would turn null and false into visible words, so a caller can write `condition &&
  // element`. An empty string or a nested array isn't filtered out.
  element.append(...children.filter((child) => child !== null && child !== false));
  return element;
}

export function section(title: string, ...children: readonly Child[]): HTMLElement {
  return h("section", {}, h("h2", {}, title), ...children);
}

export function facts(entries: Readonly<Record<string, unknown>>): HTMLElement {
  // Zero and false are real values and are shown as text; only null, undefined and an empty string
  // become a dash.
  return h(
    "dl",
    { className: "facts" },
    ...Object.entries(entries).flatMap(([name, value]) => [
      h("dt", {}, name),
      h("dd", {}, value === null || value === undefined || value === "" ? "–" : String(value)),
    ]),
  );
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
