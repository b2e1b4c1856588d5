export type WorkbenchResourceKind = "browser" | "preview";
export type WorkbenchResourcePhase = "creating" | "resident" | "disposing";

/** Previews belong to chats all over the application: hidden ones must not keep a new document from opening. */
export const WORKBENCH_RESOURCE_LIMITS: Readonly<Record<WorkbenchResourceKind, number>> = {
  browser: 8,
  preview: Number.POSITIVE_INFINITY,
};

interface Slot {
  readonly kind: WorkbenchResourceKind;
  phase: WorkbenchResourcePhase;
  holders: number;
}

/**
 * Limits how many browser tabs live at once. It admits and never evicts: when it is full, a new tab is refused and every
 * open page keeps what it holds. A slot is taken from the start of a creation until the page is really gone.
 */
export class WorkbenchResourceBudget {
  readonly #limits: Readonly<Record<WorkbenchResourceKind, number>>;
  readonly #slots = new Set<Slot>();

  constructor(limits = WORKBENCH_RESOURCE_LIMITS) {
    this.#limits = limits;
  }

  hasCapacity(kind: WorkbenchResourceKind): boolean {
    return [...this.#slots].filter((slot) => slot.kind === kind).length < this.#limits[kind];
  }

  /** A new slot, or null when there is none. */
  acquire(kind: WorkbenchResourceKind): WorkbenchResourceReservation | null {
    if (!this.hasCapacity(kind)) return null;
    const slot: Slot = { kind, phase: "creating", holders: 0 };
    this.#slots.add(slot);
    return new WorkbenchResourceReservation(slot, () => this.#slots.delete(slot));
  }

  /** In the order of admission. */
  snapshot(): { readonly kind: WorkbenchResourceKind; readonly phase: WorkbenchResourcePhase }[] {
    return [...this.#slots].map(({ kind, phase }) => ({ kind, phase }));
  }
}

/** One holder's share of a slot. The slot is free when all who share it have let go. */
export class WorkbenchResourceReservation {
  readonly #slot: Slot;
  readonly #free: () => void;
  #isReleased = false;

  constructor(slot: Slot, free: () => void) {
    this.#slot = slot;
    this.#free = free;
    slot.holders += 1;
  }

  get kind(): WorkbenchResourceKind {
    return this.#slot.kind;
  }

  retain(): WorkbenchResourceReservation {
    if (this.#isReleased) throw new Error("Cannot retain a released workbench resource");
    return new WorkbenchResourceReservation(this.#slot, this.#free);
  }

  setPhase(phase: WorkbenchResourcePhase): void {
    if (!this.#isReleased) this.#slot.phase = phase;
  }

  release(): void {
    if (this.#isReleased) return;
    this.#isReleased = true;
    this.#slot.holders -= 1;
    if (this.#slot.holders === 0) this.#free();
  }
}
