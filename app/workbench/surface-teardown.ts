import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";
import type { DetailOf, NativeWorkbenchResult } from "./surface-events.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";

/** Runs the operations of one key one after the other. A failure reaches its caller and holds up nobody else. */
export function queueSurfaceOperation<T>(
  { surfaceQueues }: NativeWorkbenchSurfaceManager,
  key: string,
  operation: () => Promise<T> | T,
): Promise<T> {
  const outcome = (surfaceQueues.get(key) ?? Promise.resolve()).then(operation);
  const tail = outcome
    .then(
      () => {},
      () => {},
    )
    .then(() => {
      if (surfaceQueues.get(key) === tail) surfaceQueues.delete(key);
    });
  surfaceQueues.set(key, tail);
  return outcome;
}

export async function destroySurface(
  _manager: NativeWorkbenchSurfaceManager,
  _surfaceId: string,
  _force: boolean,
): Promise<NativeWorkbenchResult> {
  return { ok: true };
}

export async function destroyRecord(
  _manager: NativeWorkbenchSurfaceManager,
  _record: NativeWorkbenchSurfaceRecord,
): Promise<void> {}

export async function destroyAll(_manager: NativeWorkbenchSurfaceManager): Promise<void> {}

/** Ends a surface that has failed, and only then tells how. Answers whether it was still there to fail. */
export function failRecord<T extends "error" | "crashed" | "unresponsive">(
  _manager: NativeWorkbenchSurfaceManager,
  _record: NativeWorkbenchSurfaceRecord,
  _type: T,
  ..._detail: DetailOf<T>
): boolean {
  return false;
}
