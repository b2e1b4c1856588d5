import type { MessageKey } from "../../core/messages/en.ts";
import type { Dialogs } from "../../platform/dialogs.ts";
import type { AppWindow } from "../../platform/windows.ts";
import type { DesktopCleanupReport } from "./cleanup-pages.ts";

const SHOWN_PATHS = 8;
const DELETE_PROFILE = {
  title: "cleanup.deleteProfileTitle",
  message: "cleanup.deleteProfileMessage",
  confirm: "cleanup.deleteProfileConfirm",
} as const;
const DELETE_ALL = {
  title: "cleanup.deleteAllTitle",
  message: "cleanup.deleteAllMessage",
  confirm: "cleanup.deleteAllConfirm",
} as const;

type Text = (key: MessageKey) => string;

/** The paths that would really be deleted, as many as fit into a dialog. */
export function cleanupInventoryDetail({ items }: DesktopCleanupReport, text: Text): string {
  const paths = items.filter(({ exists }) => exists).map(({ path }) => path);
  const more = paths.length - SHOWN_PATHS;
  const rest = more > 0 ? [`+${more} ${text("cleanup.moreItems")}`] : [];
  return [...paths.slice(0, SHOWN_PATHS), ...rest].join("\n");
}

/** Asks once more, outside of any page, before something is deleted for good. A reset needs no question of its own. */
export async function confirmDesktopCleanup(
  report: DesktopCleanupReport,
  dialogs: Pick<Dialogs, "askUser">,
  window: AppWindow | null,
  text: Text,
): Promise<boolean> {
  if (report.mode === "reset-current-settings") return true;
  const keys = report.mode === "delete-all-user-data" ? DELETE_ALL : DELETE_PROFILE;
  const answer = await dialogs.askUser(window, {
    kind: "warning",
    title: text(keys.title),
    message: text(keys.message),
    detail: cleanupInventoryDetail(report, text),
    buttons: [text("cleanup.cancel"), text(keys.confirm)],
    defaultButton: 0,
    cancelButton: 0,
  });
  return answer === 1;
}
