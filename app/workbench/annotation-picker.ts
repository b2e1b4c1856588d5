import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";

export type CancelReason =
  "surface-navigation" | "surface-redirect" | "surface-hidden" | "surface-closed" | "debugger-detached";

/** Opens the surface's DevTools channel, and there what annotation and the agent need. */
export async function initializeAnnotationCdp(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
): Promise<void> {
  await manager.ensureDebuggerAttached(record);
  for (const domain of ["Page", "Runtime", "DOM", "Overlay"])
    await manager.cdpCommand(record, `${domain}.enable`);
  record.cdpReady = true;
}

/** Nothing can be annotated yet, so there is nothing to end; only work in flight is fenced off. Never fails. */
export async function cancelAnnotationInteraction(
  record: NativeWorkbenchSurfaceRecord,
  _reason: CancelReason,
): Promise<void> {
  record.annotationPickerEpoch += 1;
}
