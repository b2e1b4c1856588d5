import type { outlineSilence as OutlineSilence } from "../../in-page.js";

/** What is in the document, but not for its reader. */
export const outlineSilence: typeof OutlineSilence = (words) => {
  const SILENT = /^(script|style|template|noscript|head|object|embed)$/;
  const CODE = ".monaco-editor .view-lines";
  /** Icon fonts hide their signs, also those that can be pressed. */
  const SIGN = "[role=img]:is([aria-haspopup], [aria-describedby])";

  /** Some older dialogs go on saying that they are hidden while they lie over the page. */
  const isOpenDialog = (element: Element) => {
    if (!element.matches("[role=dialog]")) return false;
    const { height, left, top, width } = element.getBoundingClientRect();
    return element.contains(
      document.elementFromPoint(left + width / 2, top + Math.min(height, innerHeight) / 2),
    );
  };
  /** In prices, a comma may be hidden from those who hear the whole price elsewhere, and in code editors all that is written. */
  const isSeenAllTheSame = (element: Element) =>
    element.matches(`${CODE}, ${SIGN}`) || /^[.,]$/.test(element.textContent ?? "") || isOpenDialog(element);

  return {
    isSilent: (element) =>
      SILENT.test(element.localName) ||
      words.isReplaced(element) ||
      (element.getAttribute("aria-hidden") === "true" && !isSeenAllTheSame(element)),

    isSaidByControl: (element) => {
      const control = element instanceof HTMLLabelElement ? element.control : null;
      if (!control || control.matches("[aria-label], [aria-labelledby]")) return false;
      // The page has drawn a control of its own in its place.
      if (words.isReplaced(control) || control.closest("[aria-hidden=true]")) return false;
      return control.checkVisibility({ opacityProperty: true, visibilityProperty: true });
    },
  };
};
