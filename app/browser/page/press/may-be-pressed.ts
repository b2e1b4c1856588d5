import type { mayBePressed as MayBePressed } from "./press.js";

/**
 * A click leaves the focus on what it has pressed. But a button that is disabled while it sends loses it for good, and many that are
 * no real buttons never get it: then the page has it, or the dialog around them. A list or a map has the focus itself, whatever is
 * clicked there. The Enter key presses the button that sends the form from within its fields.
 */
export const mayBePressed: typeof MayBePressed = (element) => {
  const pressed = (element.closest("a, button, input, summary") ?? element) as HTMLElement;
  const losesFocus = pressed.tabIndex < 0 || pressed.matches("button, input, a:not([href])");
  const { form } = pressed as HTMLInputElement;
  const sends = ({ type }: HTMLInputElement) => ["submit", "image"].includes(type);
  for (let inner: Element = pressed; ; ) {
    const root = inner.getRootNode() as Document | ShadowRoot;
    const focused = root.activeElement as HTMLInputElement | null;
    if (focused === pressed) return true;
    if (form && focused?.form === form && [pressed as HTMLInputElement, focused].some(sends)) return true;
    // An element that the keyboard can't reach has the focus only in place of what was clicked in it.
    if (focused) return losesFocus && focused.tabIndex < 0 && focused.contains(inner);
    if (!(root instanceof ShadowRoot)) return losesFocus;
    inner = root.host;
  }
};
