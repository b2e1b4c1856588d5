import { randomUUID } from "node:crypto";
import type { Frame, Page } from "../platform/pages.ts";
import type { StorageRules } from "../platform/storage.ts";
import { type CaptureRequest, chooseDisplayMedia } from "./display-capture.ts";
import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";
import type { NativeWorkbenchPermissionResponse } from "./native-workbench-surface-contract.ts";
import { partitionMember } from "./preview-partition.ts";
import { httpUrl, normalizedOrigin, permissionRequestOrigin } from "./surface-addresses.ts";
import type { NativeWorkbenchResult } from "./surface-events.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";

export type PermissionRules = Required<
  Pick<StorageRules, "holdsPermission" | "asksPermission" | "asksCapture" | "deviceRefused">
>;

/** A page's question that waits for the user. */
export interface PendingPermission {
  readonly requestId: string;
  readonly origin: string;
  /** The label for the user. */
  readonly permission: string;
  /** What one "allow" covers. */
  readonly grantPermissions: readonly string[];
  /** Answers the page once; later answers do nothing. Stops the clock. */
  answer(allowed: boolean): void;
}

interface PermissionQuestion extends Omit<PendingPermission, "requestId" | "answer"> {
  /** What a page wants to see and hear with, when it asks for media. */
  readonly mediaTypes?: readonly string[];
}

const NATIVE_WORKBENCH_PERMISSION_TIMEOUT_MS = 30_000;

/** Only these are put to the user. Everything else is refused. */
const NATIVE_WORKBENCH_PROMPTABLE_PERMISSIONS = [
  "clipboard-read",
  "clipboard-sanitized-write",
  "display-capture",
  "geolocation",
  "media",
];

/** What a partition's pages may do beyond showing documents. What the user allows, one surface may do until it closes. */
export function permissionRules(
  manager: NativeWorkbenchSurfaceManager,
  owner: NativeWorkbenchSurfaceRecord,
): PermissionRules {
  const member = (page: Page | null) => partitionMember(manager, owner.previewSession, page);
  return {
    holdsPermission({ mediaType, name, origin, page }) {
      const record = member(page);
      if (name === "fullscreen") return record?.kind === "url-preview";
      const permission = name === "media" ? `media:${mediaType ?? "unknown"}` : name;
      const key = permissionGrantKey(normalizedOrigin(origin), permission);
      return record?.permissionGrants.has(key) === true;
    },

    async asksPermission({ frameUrl, mediaTypes, name, page }) {
      const record = member(page);
      if (name === "fullscreen") return record !== null && mayFillScreen(manager, record);
      if (!record || !NATIVE_WORKBENCH_PROMPTABLE_PERMISSIONS.includes(name)) {
        const detail = { action: "permission", reason: "unsupported-permission" };
        manager.emit(record ?? owner, "blocked-action", detail);
        return false;
      }
      const origin = permissionRequestOrigin(frameUrl);
      if (origin === null) return false;
      return name === "media"
        ? requestPermission(manager, record, {
            origin,
            permission: mediaLabel(mediaTypes),
            grantPermissions: mediaTypes.map((type) => `media:${type}`),
            mediaTypes,
          })
        : requestPermission(manager, record, { origin, permission: name, grantPermissions: [name] });
    },

    async asksCapture(request) {
      const record = captureMember(manager, owner, request.frame);
      const origin = permissionRequestOrigin(request.origin);
      if (!record || !request.userGesture || origin === null) {
        const detail = { action: "display-capture", reason: "user-gesture-required" };
        manager.emit(record ?? owner, "blocked-action", detail);
        return null;
      }
      const permission = "display-capture";
      const question = { origin, permission, grantPermissions: [permission] };
      const isAllowed = await requestPermission(manager, record, question);
      return isAllowed ? chooseDisplayMedia(manager, record, request) : null;
    },

    deviceRefused({ device, page, url }) {
      const record = member(page) ?? owner;
      if (device === "client-certificate") {
        const origin = httpUrl(url)?.origin;
        const reason = "host-identity-unavailable";
        manager.emit(record, "blocked-action", {
          action: device,
          ...(origin && { targetUrl: origin }),
          reason,
        });
      } else {
        const detail = { action: device, reason: "unsupported-device-permission" };
        manager.emit(device === "bluetooth" ? record : owner, "blocked-action", detail);
      }
    },
  };
}

function mayFillScreen(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
): boolean {
  const isShownTab =
    record.kind === "url-preview" && record.mode === "full" && manager.activeSurfaceId === record.id;
  return isShownTab && record.lastPress.isRecent;
}

function mediaLabel(types: readonly string[]): string {
  const [sees, hears] = [types.includes("video"), types.includes("audio")];
  if (sees && hears) return "camera-and-microphone";
  if (sees) return "camera";
  return hears ? "microphone" : "media";
}

/** A capture names the frame that wants it, not the page. */
function captureMember(
  { surfaces }: NativeWorkbenchSurfaceManager,
  { previewSession }: NativeWorkbenchSurfaceRecord,
  frame: CaptureRequest["frame"],
): NativeWorkbenchSurfaceRecord | null {
  const isAsking = ({ contents, disposed, previewSession: own }: NativeWorkbenchSurfaceRecord) =>
    !disposed && own === previewSession && isSameFrame(contents.topFrame, frame?.top);
  return [...surfaces.values()].find(isAsking) ?? null;
}

function isSameFrame(one: Frame | null, other: Frame | undefined): boolean {
  return one !== null && one.treeId === other?.treeId;
}

function permissionGrantKey(origin: string, permission: string): string {
  return `${origin}\0${permission}`;
}

/** Answers whether the user allows it, or has done so before. Who says nothing in time has refused. */
function requestPermission(
  manager: NativeWorkbenchSurfaceManager,
  record: NativeWorkbenchSurfaceRecord,
  { grantPermissions, mediaTypes, origin, permission }: PermissionQuestion,
): Promise<boolean> {
  const { pendingPermissions, permissionGrants } = record;
  const { clock, permissionTimeoutMs = NATIVE_WORKBENCH_PERMISSION_TIMEOUT_MS } = manager.options;
  const isGranted = (granted: string) => permissionGrants.has(permissionGrantKey(origin, granted));
  if (grantPermissions.length > 0 && grantPermissions.every(isGranted)) return Promise.resolve(true);
  const requestId = randomUUID();
  return new Promise((resolve) => {
    const answer = (allowed: boolean) => {
      pendingPermissions.delete(requestId);
      stopClock();
      resolve(allowed);
    };
    const stopClock = clock.after(permissionTimeoutMs, () => answer(false));
    pendingPermissions.set(requestId, { requestId, origin, permission, grantPermissions, answer });
    for (const wake of [...record.browserBlockerWaiters]) wake();
    manager.emit(record, "permission-request", {
      requestId,
      permission,
      requestingOrigin: origin,
      ...(mediaTypes && { mediaTypes }),
    });
  });
}

/** The user has answered in the Control UI. Only an "allow" is remembered. */
export function respondToPermission(
  { surfaces }: NativeWorkbenchSurfaceManager,
  { allow, requestId, surfaceId }: NativeWorkbenchPermissionResponse,
): NativeWorkbenchResult {
  const record = surfaces.get(surfaceId);
  if (!record || record.disposed) {
    return { ok: false, message: "The native Workbench surface no longer exists." };
  }
  if (record.version === 1) {
    return { ok: false, message: "This native Workbench surface has no pending permissions." };
  }
  const pending = record.pendingPermissions.get(requestId);
  if (!pending) return { ok: false, message: "The native Workbench permission request expired." };
  if (allow) {
    for (const permission of pending.grantPermissions) {
      record.permissionGrants.add(permissionGrantKey(pending.origin, permission));
    }
  }
  pending.answer(allow);
  return { ok: true };
}

/** The page that asked has gone or is going. */
export function rejectPendingPermissions({ pendingPermissions }: NativeWorkbenchSurfaceRecord): void {
  for (const { answer } of [...pendingPermissions.values()]) answer(false);
}
