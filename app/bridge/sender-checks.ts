import { posix, win32 } from "node:path";
import { fileURLToPath } from "node:url";
import { isDesktopRendererDocumentUrl } from "../core/renderer-address.ts";
import { isForeignGateway } from "../gateway/gateway-state.ts";
import type { Sender } from "../platform/bridge.ts";
import type { Frame } from "../platform/pages.ts";
import type { AppWindow } from "../platform/windows.ts";
import type { Caller } from "./row.ts";

export interface SenderChecksDeps {
  readonly platform: NodeJS.Platform;
  readonly bootPagePath: string;
  /** The published gateway. */
  readonly gateway: { readonly url: string; readonly owned: boolean };
  currentMainWindow(): AppWindow | null;
  /** The window of the onboarding flow that is under way. */
  currentOnboardingWindow(): AppWindow | null;
}

/**
 * Tells who sent a request. Trust is the page's identity, its top frame and the exact address at this moment; nothing is
 * remembered, and nothing of the request is read.
 */
export class SenderChecks {
  readonly #deps: SenderChecksDeps;

  constructor(deps: SenderChecksDeps) {
    this.#deps = deps;
  }

  isTrusted(caller: Caller, sender: Sender): boolean {
    switch (caller) {
      case "anyPage":
        return true;
      case "mainWindowPage":
        return this.trustedMainWindowPageIpc(sender);
      case "mainWindowControl":
        return this.trustedMainWindowControlIpc(sender);
      case "controlUi":
        return this.trustedControlUiIpc(sender);
      case "openWorkbench":
        // Between two gateways of ours the Control UI must still reach the pages that it has open.
        return !isForeignGateway(this.#deps.gateway) && this.trustedMainWindowControlIpc(sender);
      case "recoveryPage":
        return this.trustedRecoveryIpc(sender);
      case "onboardingPage":
        return this.trustedOnboardingIpc(sender);
      case "accountPage":
        return this.trustedMainWindowControlIpc(sender) || this.trustedOnboardingIpc(sender);
    }
  }

  /** The main window showing the Control UI. */
  trustedMainWindowControlIpc(sender: Sender): boolean {
    const frame = topFrameOf(this.#deps.currentMainWindow(), sender);
    return frame !== null && this.#isControlUi(frame.url);
  }

  /** The same, while the gateway is our own. */
  trustedControlUiIpc(sender: Sender): boolean {
    return this.#deps.gateway.owned && this.trustedMainWindowControlIpc(sender);
  }

  /** The boot page, or the Control UI while the gateway is our own. */
  trustedRecoveryIpc(sender: Sender): boolean {
    const frame = topFrameOf(this.#deps.currentMainWindow(), sender);
    if (!frame) return false;
    return isFileUrl(frame.url) ? this.#isBootPage(frame.url) : this.trustedControlUiIpc(sender);
  }

  /** The boot page, or the Control UI with any gateway. */
  trustedMainWindowPageIpc(sender: Sender): boolean {
    const frame = topFrameOf(this.#deps.currentMainWindow(), sender);
    if (!frame) return false;
    return isFileUrl(frame.url) ? this.#isBootPage(frame.url) : this.#isControlUi(frame.url);
  }

  /** The window of the current onboarding flow. */
  trustedOnboardingIpc(sender: Sender): boolean {
    const frame = topFrameOf(this.#deps.currentOnboardingWindow(), sender);
    return frame?.url.startsWith("data:text/html") ?? false;
  }

  /** A page of ours, or the one that the published gateway itself serves. */
  #isControlUi(address: string): boolean {
    if (isDesktopRendererDocumentUrl(address)) return true;
    const { url } = this.#deps.gateway;
    if (!URL.canParse(address) || !URL.canParse(url)) return false;
    const { origin, pathname } = new URL(address);
    // Addresses without an origin of their own all read "null".
    if (origin === "null" || origin !== new URL(url).origin) return false;
    return pathname === "/control" || pathname.startsWith("/control/");
  }

  #isBootPage(address: string): boolean {
    const isWindows = this.#deps.platform === "win32";
    const { resolve } = isWindows ? win32 : posix;
    // Windows finds a file under any letter case.
    const comparable = (path: string) => (isWindows ? resolve(path).toLowerCase() : resolve(path));
    try {
      const path = fileURLToPath(address, { windows: isWindows });
      return comparable(path) === comparable(this.#deps.bootPagePath);
    } catch {
      return false;
    }
  }
}

function isFileUrl(address: string): boolean {
  return URL.canParse(address) && new URL(address).protocol === "file:";
}

/** The frame that sent the request, when it is the top frame of this window's own page. */
function topFrameOf(window: AppWindow | null, { page, frame }: Sender): Frame | null {
  if (!window || window.isDestroyed || !frame || frame.isGone || window.page !== page) return null;
  return frame.parent === null && frame.treeId === page.topFrame?.treeId ? frame : null;
}
