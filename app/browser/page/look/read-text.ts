// biome-ignore-all lint/performance/useDomNodeTextContent: what the user reads is what is rendered.
import type { readElementText as ReadElementText } from "./look.js";

/** The text of one element as the user reads it, or why it can't be read. */
export const readElementText: typeof ReadElementText = (element, maxChars) => {
  const MAX_DESCENDANTS = 4096;
  const isHidden =
    !(element instanceof HTMLElement) ||
    !element.checkVisibility({ opacityProperty: true, visibilityProperty: true });
  if (isHidden) return { refusal: "hidden" };
  if (element instanceof HTMLInputElement && /^(password|hidden|file)$/.test(element.type)) {
    return { refusal: "protected" };
  }
  const mask = getComputedStyle(element).getPropertyValue("-webkit-text-security");
  if (mask && mask !== "none") return { refusal: "protected" };
  const isControl =
    element instanceof HTMLInputElement ||
    element instanceof HTMLTextAreaElement ||
    element instanceof HTMLSelectElement;
  if (!isControl) {
    const descendants = element.querySelectorAll("*");
    if (descendants.length > MAX_DESCENDANTS) return { refusal: "tooLarge" };
    // The rendered text holds transparent parts too, though the user doesn't see them.
    const isTransparent = (child: Element) =>
      getComputedStyle(child).opacity === "0" &&
      child.getClientRects().length > 0 &&
      Boolean((child instanceof HTMLElement ? child.innerText : child.textContent)?.trim());
    if ([...descendants].some(isTransparent)) return { refusal: "transparent" };
  }
  const full = isControl ? element.value : element.innerText;
  const splitsPair = maxChars < full.length && /[\ud800-\udbff]/.test(full.charAt(maxChars - 1));
  const text = full.slice(0, splitsPair ? maxChars - 1 : maxChars);
  return {
    text,
    ...(isControl && { value: text }),
    sourceLength: full.length,
    truncated: text.length < full.length,
    textSource: isControl ? "value" : "innerText",
  };
};
