/*
 * Draws a "More" button and, while `isOpen` is true, a list of items below it. The owner keeps the
 * open state: the button, a chosen item, Escape, Tab and a press outside all just call `open`.
 * Opening puts the focus on the first item, and `close` hands it back to the button.
 */
import { useLayoutEffect, useRef } from "preact/hooks";
import { IconButton } from "./icon.tsx";

export interface MenuItem {
  readonly label: string;
  /** The keys that do the same. */
  readonly keys?: string;
  readonly disabled?: boolean;
  readonly run: () => unknown;
}

interface Props {
  readonly items: readonly MenuItem[];
  readonly isOpen: boolean;
  readonly open: (isOpen: boolean) => unknown;
}

/** `open` has to hide the tab's page, as nothing of this page can lie over that. */
export function Menu({ items, isOpen, open }: Props) {
  const place = useRef<HTMLDivElement>(null);
  const buttons = () => [...(place.current?.querySelectorAll<HTMLElement>("[role=menuitem]") ?? [])];
  useLayoutEffect(() => {
    if (!isOpen) return;
    buttons()[0]?.focus();
    // A press on the button counts as inside, or this would close the menu and the click that
    // follows would open it again.
    const closeOutside = ({ target }: Event) => {
      if (!(target instanceof Node && place.current?.contains(target))) open(false);
    };
    document.addEventListener("pointerdown", closeOutside);
    return () => document.removeEventListener("pointerdown", closeOutside);
  }, [isOpen]);
  const close = () => {
    open(false);
    place.current?.querySelector("button")?.focus();
  };
  const move = (event: KeyboardEvent) => {
    const all = buttons();
    const current = all.indexOf(document.activeElement as HTMLElement);
    // Both ends wrap, as `at` counts negatives from the back: of 5 items, down from the last gives
    // 5 % 5 = 0, and up from the first gives -1, the last.
    const next = { ArrowDown: current + 1, ArrowUp: current - 1, Home: 0, End: -1 }[event.key];
    if (event.key === "Escape" || event.key === "Tab") close();
    else if (next !== undefined) all.at(next % all.length)?.focus();
    else return;
    event.preventDefault();
  };
  return (
    <div class="menu" ref={place}>
      <IconButton icon="more" label="More" run={({ detail }) => detail < 2 && open(!isOpen)} />
      {isOpen && (
        <div role="menu" aria-label="More" onKeyDown={move}>
          {items.map(({ disabled, keys, label, run }) => (
            <button
              key={label}
              type="button"
              role="menuitem"
              class="plain"
              aria-disabled={disabled}
              onClick={() => {
                // `aria-disabled` leaves the item focusable for the arrow keys, and clickable too.
                if (disabled) return;
                // Closing moves the focus to the button, so it comes first: a command that focuses
                // a field would lose it otherwise.
                close();
                run();
              }}
            >
              {label} <kbd>{keys}</kbd>
            </button>
          ))}
        </div>
      )}
    </div>
  );
}
