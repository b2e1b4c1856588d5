import type { Page } from "../platform/pages.ts";
import type { Storage } from "../platform/storage.ts";
import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";
import { nativeWorkbenchV2NetworkUrlAllowed } from "./surface-addresses.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";

/**
 * What previews and browser tabs may reach. One set of rules holds for a partition; it belongs to the surface that was
 * there first, its owner. Tabs that share the partition later are its other members.
 */
export async function configureV2Session(
  manager: NativeWorkbenchSurfaceManager,
  owner: NativeWorkbenchSurfaceRecord,
): Promise<void> {
  const member = (page: Page | null) => partitionMember(manager, owner.previewSession, page);
  if (owner.mode === "offline") {
    await manager.installOfflineRealmGuard(owner);
    owner.contents.limitWebRtc();
  }
  owner.previewSession.setRules({
    request: ({ url }) => {
      const isPrivileged = manager.isPrivilegedGatewayTarget(url);
      if (isPrivileged) manager.reportPrivilegedGatewayBlock(owner, url);
      const isAllowed =
        !isPrivileged && nativeWorkbenchV2NetworkUrlAllowed(url, owner.mode, owner.expectedOrigin);
      return isAllowed ? "allow" : "cancel";
    },
    ...manager.permissionRules(owner),
    download: (item, page) => manager.startDownload(owner, item, member(page)),
    login: async (question) => {
      const record = member(question.page);
      return record && manager.answerLogin(record, question);
    },
  });
}

/** The surface of this partition whose page asks; null when none does that still lives. */
export function partitionMember(
  { surfaces }: NativeWorkbenchSurfaceManager,
  partition: Storage,
  page: Page | null,
): NativeWorkbenchSurfaceRecord | null {
  if (!page || page.isDestroyed) return null;
  const isMember = (record: NativeWorkbenchSurfaceRecord) =>
    !record.disposed && record.previewSession === partition && record.contents === page;
  return [...surfaces.values()].find(isMember) ?? null;
}
