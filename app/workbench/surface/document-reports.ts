import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";
import type { SurfaceEventDetails } from "./surface-events.ts";

type Trouble = "missing-resource" | "blocked-network" | "privileged-origin";

/** What the Control UI hears once for a document, however often the page runs into it. */
export class DocumentReports {
  readonly #record: NativeWorkbenchSurfaceRecord;
  readonly #told = new Set<Trouble>();

  constructor(record: NativeWorkbenchSurfaceRecord) {
    this.#record = record;
  }

  has(trouble: Trouble): boolean {
    return this.#told.has(trouble);
  }

  missingResource(detail: SurfaceEventDetails["missing-resource"]): void {
    this.#once("missing-resource", () => {
      this.#record.manager.emit(this.#record, "missing-resource", detail);
    });
  }

  blockedNetwork(): void {
    this.#once("blocked-network", () => {
      const detail = { action: "network", reason: "offline-policy" };
      this.#record.manager.emit(this.#record, "blocked-action", detail);
    });
  }

  /** Without the gateway's address. */
  privilegedOrigin(): void {
    this.#once("privileged-origin", () => {
      const detail = { action: "gateway", reason: "privileged-origin-isolated" };
      this.#record.manager.emit(this.#record, "blocked-action", detail);
    });
  }

  /** Another document is on its way. */
  beginAnew(): void {
    this.#told.clear();
  }

  #once(trouble: Trouble, tell: () => void): void {
    if (this.#told.has(trouble)) return;
    this.#told.add(trouble);
    tell();
  }
}
