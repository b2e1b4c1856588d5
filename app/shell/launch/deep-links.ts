import type { DesktopLog } from "../../core/desktop-log.ts";
import type { Application } from "../../platform/application.ts";
import type { DesktopWindows } from "../desktop-windows.ts";
import type { MainDocuments } from "../main-documents.ts";
import {
  DESKTOP_DEEP_LINK_SCHEME,
  desktopDeepLinkArguments,
  parseDesktopDeepLinkTarget,
} from "./deep-link-target.ts";

export type DeepLinkSource = "open-url" | "initial-argv" | "second-instance" | "unknown";

export interface DeepLinksDeps {
  readonly application: Pick<Application, "isPackaged" | "becomeLinkHandler">;
  readonly log: DesktopLog;
  readonly windows: Pick<DesktopWindows, "send">;
  readonly documents: Pick<MainDocuments, "isControlUiShown">;
  activateMainWindow(source: string): Promise<void>;
}

/** Opens the application for links, and keeps the newest link's chat session until the Control UI takes it. */
export class DeepLinks {
  readonly #deps: DeepLinksDeps;
  #pendingSessionKey: string | null = null;
  /** A link came before the application was ready. */
  #isOpenPending = false;
  #isReady = false;

  constructor(deps: DeepLinksDeps) {
    this.#deps = deps;
  }

  /** Answers whether the link was accepted. A rejected one is never logged: it may hold private data. */
  handleDeepLink(link: string, source: DeepLinkSource = "unknown"): boolean {
    const { log } = this.#deps;
    const target = parseDesktopDeepLinkTarget(link);
    if (!target) {
      log("deep_link_ignored", { source });
      return false;
    }
    const { action, sessionKey } = target;
    const hasSessionTarget = sessionKey !== undefined;
    log("deep_link_accepted", { source, action, hasSessionTarget, activationReady: this.#isReady });
    if (hasSessionTarget) this.#pendingSessionKey = sessionKey;
    if (this.#isReady) void this.#activate(`deep-link:${source}`);
    else this.#isOpenPending = true;
    return true;
  }

  handleDeepLinksFromCommandLine(commandLine: readonly string[], source: DeepLinkSource): boolean {
    const links = desktopDeepLinkArguments(commandLine);
    for (const link of links) this.handleDeepLink(link, source);
    return links.length > 0;
  }

  /** From now on a link shows the window at once. */
  becomeReady(): void {
    this.registerDesktopDeepLinkProtocolClient();
    this.#isReady = true;
  }

  /** Opens the application for a link that came too early; answers whether there was one. */
  async activatePendingDesktopDeepLink(): Promise<boolean> {
    if (!this.#isOpenPending) return false;
    this.#isOpenPending = false;
    await this.#activate("deep-link:pending");
    return true;
  }

  get isOpenPending(): boolean {
    return this.#isOpenPending;
  }

  /** The key stays pending: a page that is just starting asks for it instead. */
  sendPendingDesktopSessionTarget(): void {
    if (this.#pendingSessionKey === null || !this.#deps.documents.isControlUiShown()) return;
    this.#deps.windows.send("onSessionDeepLink", this.#pendingSessionKey);
  }

  /** Answers the bridge operation of the same name, and forgets the key. */
  getPendingSessionDeepLink(): string | null {
    const key = this.#pendingSessionKey;
    this.#pendingSessionKey = null;
    return key;
  }

  registerDesktopDeepLinkProtocolClient(): void {
    const { application, log } = this.#deps;
    if (!application.isPackaged) {
      log("deep_link_protocol_registration_skipped", { reason: "development" });
      return;
    }
    try {
      const registered = application.becomeLinkHandler(DESKTOP_DEEP_LINK_SCHEME);
      log("deep_link_protocol_registered", { registered });
    } catch (error) {
      log("deep_link_protocol_registration_failed", { error: (error as Error).message });
    }
  }

  async #activate(source: string): Promise<void> {
    await this.#deps.activateMainWindow(source);
    this.sendPendingDesktopSessionTarget();
  }
}
