/** Drawn in a square of 16, in the colour of the text around them. */
const SHAPES = {
  back: "M10 3 5 8l5 5",
  forward: "m6 3 5 5-5 5",
  reload: "M13 8a5 5 0 1 1-1.5-3.6M12 1.5v3.2H8.8",
  close: "m4 4 8 8m0-8-8 8",
  add: "M8 3v10M3 8h10",
  less: "M3 8h10",
  up: "m3 10 5-5 5 5",
  down: "m3 6 5 5 5-5",
  note: "M13.5 7.5V4.5a2 2 0 0 0-2-2h-7a2 2 0 0 0-2 2v5a2 2 0 0 0 2 2v2.5l3-2.5M5.5 5.7h5M5.5 8.3h2M9.5 9.5l5 1.8-2.2 1-1 2.2z",
  more: "M3 8h.01M8 8h.01M13 8h.01",
  artifact: "m8 2 5.5 3v6L8 14l-5.5-3V5zm0 6v6m0-6 5.5-3M8 8 2.5 5",
} as const;

export function Icon({ of }: { readonly of: keyof typeof SHAPES }) {
  return (
    <svg class="icon" viewBox="0 0 16 16" aria-hidden="true">
      <path d={SHAPES[of]} />
    </svg>
  );
}

interface IconButtonProps {
  readonly icon: keyof typeof SHAPES;
  readonly label: string;
  readonly disabled?: boolean;
  /** For a button that switches something: whether it is on. */
  readonly pressed?: boolean;
  readonly run: (press: MouseEvent) => void;
}

/** A button whose hint says what it does. It keeps the focus when it is disabled. */
export function IconButton({ icon, label, disabled, pressed, run }: IconButtonProps) {
  return (
    <button
      type="button"
      class="plain"
      aria-label={label}
      title={label}
      aria-disabled={disabled}
      aria-pressed={pressed}
      onClick={(press) => !disabled && run(press)}
    >
      <Icon of={icon} />
    </button>
  );
}
