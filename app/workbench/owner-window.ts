import type { AppWindow } from "../platform/windows.ts";
import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";

/** Keeps the surfaces of a window in step with it. */
export function observeWindow({ hookedWindows }: NativeWorkbenchSurfaceManager, owner: AppWindow): void {
  hookedWindows.add(owner);
}
