import type { WireKey } from "../wire.ts";
import type { HostLine } from "./host-line.ts";

/**
 * Gets what the user pastes into an embedded view. The browser pastes into nothing but a field, so one has the focus for
 * that moment.
 */
export class PasteCatcher {
  readonly #line: HostLine;
  readonly #field = document.createElement("textarea");
  #finish: ((text: string) => void) | null = null;

  constructor(line: HostLine, root: ShadowRoot) {
    this.#line = line;
    this.#field.tabIndex = -1;
    this.#field.style.cssText =
      "position:fixed;left:0;top:0;width:1px;height:1px;opacity:0;pointer-events:none";
    this.#field.addEventListener("paste", (event) => {
      event.preventDefault();
      event.stopPropagation();
      this.#finish?.(event.clipboardData?.getData("text/plain") ?? "");
    });
    root.append(this.#field);
  }

  get isOpen(): boolean {
    return this.#finish !== null;
  }

  /** To be called before the browser acts on the key, or on the command. */
  catch(view: number, element: HTMLElement, press: WireKey | null): void {
    this.#finish = (text) => {
      clearTimeout(late);
      element.focus({ preventScroll: true });
      this.#finish = null;
      this.#line.tell({ kind: "viewPaste", view, text, press });
    };
    // With nothing to paste there may be no event.
    const late = setTimeout(() => this.#finish?.(""), 500);
    this.#field.focus({ preventScroll: true });
  }
}

export function isPasting({ key, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent): boolean {
  if (altKey) return false;
  return key === "Insert" ? shiftKey && !ctrlKey : key.toLowerCase() === "v" && (ctrlKey || metaKey);
}
