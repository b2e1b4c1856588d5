const CONTROLS = "a, button, input, select, textarea, summary";

/**
 * When the control that has the keyboard goes away, such as the button of a task that has ended, the keyboard moves to
 * the nearest one that is left, and not to the top of the page.
 */
export function keepFocus(): void {
  let path: readonly Element[] = [];
  document.addEventListener("focusin", ({ target }) => {
    path = [];
    for (let at = target as Element | null; at; at = at.parentElement) path = [...path, at];
  });
  new MutationObserver(() => {
    const [focused] = path;
    if (!focused || focused.isConnected) return;
    const place = path.find((element) => element.isConnected);
    path = [];
    const next = place?.matches("main, body") ? null : place?.querySelector<HTMLElement>(CONTROLS);
    (next ?? document.querySelector("main"))?.focus({ preventScroll: true });
  }).observe(document.body, { childList: true, subtree: true });
}
