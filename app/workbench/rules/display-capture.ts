import type { CaptureSource, StorageRules } from "../../platform/storage.ts";
import type { NativeWorkbenchSurfaceRecord } from "../surface-record.ts";

export type CaptureRequest = Parameters<NonNullable<StorageRules["asksCapture"]>>[0];
export type DisplayMedia = { readonly source: CaptureSource; readonly systemAudio: boolean } | null;

/** What fits into a box of buttons. */
const SHOWN_SOURCES = 12;

/** Lets the user choose the one screen or window that a page may capture. Whatever goes wrong gives it none. */
export async function chooseDisplayMedia(
  record: NativeWorkbenchSurfaceRecord,
  { audio, video }: Pick<CaptureRequest, "audio" | "video">,
): Promise<DisplayMedia> {
  const { dialogs, storages } = record.manager.options.platform;
  const isThere = () => !record.disposed && !record.owner.isDestroyed;
  // Engines refuse a page that wants nothing but sound before anybody is asked.
  if (!video || !isThere()) return null;
  try {
    const sources = await storages.listCaptureSources();
    const shown = sources.slice(0, SHOWN_SOURCES);
    if (!isThere() || shown.length === 0) return null;
    const chosen = await dialogs.askUser(record.owner, {
      kind: "question",
      title: "Share a screen or window",
      message: "Choose what this temporary preview may capture.",
      detail:
        sources.length > shown.length
          ? `Showing the first ${shown.length} available sources.`
          : "Access ends when this Workbench item closes.",
      buttons: [...shown.map(({ name }) => name.slice(0, 80) || "Unnamed source"), "Cancel"],
      defaultButton: 0,
      cancelButton: shown.length,
    });
    const source = shown[chosen];
    return source && !record.disposed ? { source, systemAudio: audio } : null;
  } catch {
    return null;
  }
}
