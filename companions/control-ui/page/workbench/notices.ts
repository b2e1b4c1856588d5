import type { BlockedAction, SurfaceEvent } from "./surface-events.ts";

/** Something that a page wanted and did not get. */
export interface Notice {
  readonly text: string;
  /** An address that the user can open all the same. */
  readonly address?: string;
}

const DEVICES = ["usb", "hid", "serial", "bluetooth"];

/** What to tell the user; null when that would only puzzle them. */
export function noticeOf(
  event: Extract<SurfaceEvent, { type: "blocked-action" | "missing-resource" }>,
): Notice | null {
  // What is missing may be the page itself.
  if (event.type === "missing-resource") return { text: "Something that belongs here is missing." };
  const { action, reason, targetUrl } = event.detail;
  if (action === "popup") return popupNotice(event.detail);
  if (action === "download") return { text: "A file that nobody asked for was not saved." };
  if (action === "gateway") return { text: "This page wanted to reach the agent's gateway. No page may." };
  if (action === "network")
    return { text: "This preview is offline: what it wanted from elsewhere was kept out." };
  if (action === "authentication")
    return { text: "There were too many attempts to sign in. Reload to try again." };
  if (action === "client-certificate")
    return { text: `${targetUrl ?? "This site"} wanted a certificate of yours.` };
  if (action === "display-capture")
    return { text: "This page wanted to see your screen without being asked to." };
  if (action === "permission") return { text: "This page wanted something that no page gets here." };
  if (action === "devtools") return { text: "There are no developer tools for this page." };
  if (DEVICES.includes(action)) return { text: "This page wanted to use a device. No page may." };
  // For a link to another program, the desktop itself asks the user.
  const isStrange = reason === "scheme-or-offline-policy" && !/^(?:mailto|sms|tel):/i.test(targetUrl ?? "");
  return isStrange ? { text: "This page wanted to go where it may not." } : null;
}

function popupNotice({ reason, targetUrl }: BlockedAction): Notice {
  if (reason === "resource-limit") {
    return { text: "This page wanted another tab, but there are as many as there may be. Close one first." };
  }
  const text = "This page wanted to open another one.";
  return targetUrl && /^https?:/.test(targetUrl) ? { text, address: targetUrl } : { text };
}
