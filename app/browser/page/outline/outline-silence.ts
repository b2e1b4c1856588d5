import type { outlineSilence as OutlineSilence } from "./outline.js";

/** What is in the document, but not for its reader. */
export const outlineSilence: typeof OutlineSilence = (words, marks) => {
  const SILENT = /^(script|style|template|noscript|head|object|embed)$/;
  const CODE = ".monaco-editor .view-lines";
  const DRAWING = "i, svg, [role=img]";
  const NATIVE = "a, input, select, textarea";
  const BOX = "[type=checkbox], [type=radio]";
  /** The arrows beside a number. It can be written, too. */
  const STEPPER = "button:is(:has(~ button), button ~ *)";
  /** Covers behind menus and over cards are larger, and have nothing on them. */
  const MAX_SIGN = 64;

  /** Some older dialogs go on saying that they are hidden while they lie over the page. */
  const isOpenDialog = (element: Element) => {
    if (!element.matches("[role=dialog]")) return false;
    const { height, left, top, width } = element.getBoundingClientRect();
    return element.contains(
      document.elementFromPoint(left + width / 2, top + Math.min(height, innerHeight) / 2),
    );
  };
  const isSmall = (element: Element) => {
    const { height, width } = element.getBoundingClientRect();
    return Math.min(height, width) > 1 && Math.max(height, width) <= MAX_SIGN;
  };
  /** Handles to drag by, and crosses that remove, are often hidden from readers. Whoever has a mouse sees and uses them. */
  const isSign = (element: Element) => {
    if (!marks.has(element) || !element.checkVisibility({ opacityProperty: true })) return false;
    if (element.matches(DRAWING)) return true;
    const showsHand =
      element.localName === "button" || /pointer|grab|move/.test(words.styleOf(element).cursor);
    const isWritten = /\p{L}{2}/u.test(element.textContent ?? "");
    return isSmall(element) && showsHand && !element.matches(`${NATIVE}, ${STEPPER}`) && !isWritten;
  };
  /** In a tree, the row is told as ticked, and only the box in it can be pressed for that. */
  const holdsBox = (element: Element) => {
    const box = element.matches(BOX) ? element : element.querySelector(BOX);
    // Where the page has a control of its own, the real box is there for the form alone.
    return box !== null && marks.has(box) && isSmall(element) && words.styleOf(box).pointerEvents !== "none";
  };
  /** In prices, a comma may be hidden from those who hear the whole price elsewhere, and in code editors all that is written. */
  const isSeenAllTheSame = (element: Element) =>
    element.matches(CODE) ||
    isSign(element) ||
    holdsBox(element) ||
    /^[.,]$/.test(element.textContent ?? "") ||
    isOpenDialog(element);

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
