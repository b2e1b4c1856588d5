import { recordOf } from "../core/record.ts";
import type { Dialogs } from "../platform/dialogs.ts";

/** Only macOS needs to be told that the user may make a new folder there. */
export function projectDirectoryDialogOptions(
  platform: NodeJS.Platform,
  request: unknown,
): Parameters<Dialogs["choosePaths"]>[1] {
  const startFolder = requestedInitialPath(request);
  return {
    kind: "folder",
    ...(startFolder && { startFolder }),
    ...(platform === "darwin" && { canCreate: true }),
  };
}

function requestedInitialPath(request: unknown): string {
  const { initialPath } = recordOf(request) ?? {};
  return typeof initialPath === "string" ? initialPath.trim() : "";
}
