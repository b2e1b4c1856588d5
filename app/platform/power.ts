import type { Happening } from "./events.ts";

export interface Power {
  readonly suspended: Happening<void>;
  readonly resumed: Happening<void>;
}
