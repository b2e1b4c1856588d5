import { messageOf } from "../../core/message-of.ts";
import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";

/** The only words that the log holds for why something happened to the picker. */
const NATIVE_WORKBENCH_ANNOTATION_LIFECYCLE_REASONS = [
  "requested",
  "completed",
  "superseded",
  "reset-failed",
  "activate-failed",
  "preview-hide-failed",
  "picker-cancelled",
  "selection-stale",
  "selection-rejected",
  "debugger-detached",
  "surface-reloaded",
  "surface-navigation",
  "surface-redirect",
  "surface-hidden",
  "surface-closed",
  "surface-failed",
  "lifecycle-cancelled",
] as const;

type LifecycleReason = (typeof NATIVE_WORKBENCH_ANNOTATION_LIFECYCLE_REASONS)[number];

function nativeWorkbenchAnnotationLifecycleReason(reason: string): LifecycleReason {
  return (
    NATIVE_WORKBENCH_ANNOTATION_LIFECYCLE_REASONS.find((known) => known === reason) ?? "lifecycle-cancelled"
  );
}

/** One step of the picker, and the state of its surface at that moment. */
export type NativeWorkbenchAnnotationAuditEntry = {
  readonly phase:
    | "arm-start"
    | "armed"
    | "cancelled"
    | "failed"
    | "close-start"
    | "selection-emitted"
    | "selection-rejected";
  readonly outcome: "started" | "succeeded" | "cancelled" | "failed";
  readonly reason: LifecycleReason;
  readonly elapsedMs: number;
  readonly pickerEpoch: number;
  readonly generation: number;
  readonly webContentsId: number;
  readonly current: boolean;
  readonly visible: boolean;
  readonly cdpReady: boolean;
};

/** Writes the step down, and never fails. */
export function auditAnnotationPicker(
  record: NativeWorkbenchSurfaceRecord,
  phase: NativeWorkbenchAnnotationAuditEntry["phase"],
  outcome: NativeWorkbenchAnnotationAuditEntry["outcome"],
  reason: string,
  startedAt = record.manager.options.clock.wall(),
): void {
  const { annotationAudit, clock } = record.manager.options;
  try {
    annotationAudit?.({
      phase,
      outcome,
      reason: nativeWorkbenchAnnotationLifecycleReason(reason),
      elapsedMs: Math.max(0, clock.wall() - startedAt),
      pickerEpoch: record.annotation.picker.epoch,
      generation: record.annotationDocumentGeneration,
      webContentsId: record.contentsId,
      current: record.manager.isCurrent(record),
      visible: record.view.isVisible,
      cdpReady: record.channel.isReady,
    });
  } catch {
    // A log that fails must not end what the user does.
  }
}

const PROTOCOL_ERROR = /\{\s*"code"\s*:\s*-?\d+.{0,512}\}$/;

/** What the DevTools channel said, short, in plain characters, and without addresses and paths. */
export function boundedAnnotationCdpError(error: unknown): string {
  const text = messageOf(error)
    .replace(/[\r\n\t]+/g, " ")
    .trim();
  const { code, detail } = protocolError(text) ?? { code: null, detail: text };
  const plain = detail
    .replace(/(?:https?|file):\/\/\S*/gi, "[redacted-url]")
    .replace(/(?:\/[^/\s:]+){2,}/g, "[redacted-path]")
    .replace(/[^ -~]/g, "?")
    .slice(0, 160);
  const words = plain || "Unknown inspector protocol error.";
  return code === null ? words : `CDP ${code}: ${words}`;
}

function protocolError(text: string): { readonly code: number | null; readonly detail: string } | null {
  try {
    const { code, message } = JSON.parse(PROTOCOL_ERROR.exec(text)?.[0] ?? "");
    return {
      code: Number.isSafeInteger(code) ? code : null,
      detail: typeof message === "string" ? message : text,
    };
  } catch {
    return null;
  }
}
