import type { BrowserPointerUpdate } from "../../driver/page-driver.ts";

export interface CursorPayload extends Omit<BrowserPointerUpdate, "action"> {
  readonly action: BrowserPointerUpdate["action"] | "idle";
  readonly hideAfterMs: number;
}
export declare function browserPointerRenderer(payload: CursorPayload): void;
export declare function clearBrowserPointer(fade: boolean): void;
