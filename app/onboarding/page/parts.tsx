import type { ComponentChildren } from "preact";
import type { Note, Texts } from "./texts.ts";

/** The star of a required field. Screen readers learn it from the field itself. */
export function Star({ when }: { readonly when: boolean }) {
  return when ? (
    <span class="star" aria-hidden="true">
      {" "}
      *
    </span>
  ) : null;
}

/** Always there, so that what comes into it is read aloud. */
export function ErrorLine({
  id,
  note,
  texts,
}: {
  readonly id: string;
  readonly note: Note | undefined;
  readonly texts: Texts;
}) {
  return (
    <p id={id} class="error" role="alert" aria-live="polite">
      {note && texts.note(note)}
    </p>
  );
}

interface QuietButtonProps {
  readonly id?: string;
  readonly look?: string;
  readonly isOff?: boolean;
  readonly isBusy?: boolean;
  /** Names a button without words, and shows as its tooltip. */
  readonly title?: string;
  readonly onPress: () => unknown;
  readonly children: ComponentChildren;
}

/** A button that keeps the keyboard while it is off, which a disabled one would lose. */
export function Button({ id, look, isOff = false, isBusy, title, onPress, children }: QuietButtonProps) {
  return (
    <button
      type="button"
      id={id}
      class={look}
      aria-disabled={isOff}
      aria-busy={isBusy}
      title={title}
      onClick={() => {
        if (!isOff) onPress();
      }}
    >
      {children}
    </button>
  );
}

export function Icon({ path }: { readonly path: string }) {
  return (
    <svg class="icon" viewBox="0 0 16 16" aria-hidden="true">
      <path d={path} />
    </svg>
  );
}

export const CHEVRON = "M4 6l4 4 4-4";
export const PENCIL = "M10.5 3l2.5 2.5L6 12.5l-3 .5.5-3zM9 4.5L11.5 7";
export const CHECK = "M3.5 8.5l3 3 6-7";
