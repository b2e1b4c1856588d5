import type { labelPartOver as LabelPartOver } from "../in-page.js";

/** Where a page draws a checkbox itself, a part of the checkbox's own label lies over it, and a user clicks that. */
export const labelPartOver: typeof LabelPartOver = (element) => {
  const isTicked = element instanceof HTMLInputElement && /^(checkbox|radio)$/.test(element.type);
  if (!isTicked || element.disabled) return null;
  element.scrollIntoView({ block: "nearest", inline: "nearest", behavior: "instant" });
  const { height, left, top, width } = element.getBoundingClientRect();
  const root = element.getRootNode() as Document | ShadowRoot;
  const part = root.elementFromPoint(left + width / 2, top + height / 2);
  const label = [...(element.labels ?? [])].find((each) => each.contains(part));
  if (!part || !label || part === element) return null;
  // It would do something of its own.
  const other = part.closest(
    "a, button, input, select, textarea, summary, [role], [tabindex], [contenteditable]",
  );
  return other && label.contains(other) && other !== label ? null : part;
};
