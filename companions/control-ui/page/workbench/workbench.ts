import { messageOf } from "../controls.tsx";
import type { Desktop } from "../desktop.ts";
import type { Gateway } from "../gateway.ts";
import type { Navigation } from "../navigation.ts";
import { addressFrom } from "./address.ts";
import { focusField } from "./focus-field.ts";
import { Notes } from "./notes.ts";
import { type Artifact, Preview } from "./preview.ts";
import type { Download, OpenedPage, Question, SurfaceEvent } from "./surface-events.ts";
import { Tab } from "./tab.ts";

interface Result {
  readonly ok: boolean;
  readonly code?: string;
  readonly message?: string;
}

interface Picture {
  readonly mimeType: string;
  readonly dataBase64: string;
}

interface Place {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** After this time the desktop has refused by itself what a page has asked for. */
const PATIENCE_MS = 30_000;
/** How long a menu can wait without seeming slow. */
const PICTURE_MS = 250;
const CLOSED_TABS = 10;
/** How long a user who has just used a field may pause before they go on there. */
const TYPING_PAUSE_MS = 2000;

/** The tabs, and what the user does with them. They stay open while the user looks at another view. */
export class Workbench {
  readonly tabs: Tab[] = [];
  shown: Tab;
  readonly notes: Notes;
  readonly #desktop: Desktop;
  readonly #gateway: Gateway;
  readonly #navigation: Navigation;
  /** Shows the tabs to a user who is on the home view. */
  readonly #lead: () => void;
  /** When the user last pressed a key or clicked in this page. */
  #usedAt = Number.NEGATIVE_INFINITY;
  /** Addresses, the latest last. */
  readonly #closed: string[] = [];
  /** The surface that the desktop shows over this page, and where, as it was last told. */
  #placed: { readonly id: string; readonly place: string } | null = null;

  constructor(desktop: Desktop, gateway: Gateway, navigation: Navigation, lead: () => void) {
    this.#desktop = desktop;
    this.#gateway = gateway;
    this.#navigation = navigation;
    this.#lead = lead;
    this.shown = this.#add();
    this.notes = new Notes(desktop, (id) => this.tabs.find((tab) => tab.id === id));
    desktop.listen<SurfaceEvent>("onWorkbenchSurfaceEvent", (event) => this.#hear(event));
    for (const name of ["keydown", "mousedown"]) {
      const note = () => {
        this.#usedAt = performance.now();
      };
      document.addEventListener(name, note, { capture: true });
    }
  }

  openTab(): Tab {
    const tab = this.#add();
    this.show(tab);
    return tab;
  }

  show(tab: Tab): void {
    this.shown = tab;
    this.#desktop.changed();
  }

  /** Shows the tab that is so many places further on. After the last one comes the first. */
  step(by: number): void {
    const { length } = this.tabs;
    const next = this.tabs[(this.tabs.indexOf(this.shown) + by + length) % length];
    if (next) this.show(next);
  }

  /** Null gives up what the user has begun to type. */
  type(tab: Tab, text: string | null): void {
    tab.typed = text;
    this.#desktop.changed();
  }

  /** Shows a web address in the tab. */
  async go(tab: Tab, url: string): Promise<void> {
    tab.typed = null;
    tab.sentTo = url;
    tab.notice = null;
    tab.problem = null;
    this.#desktop.changed();
    // A tab that is just being made goes there as soon as it can.
    if (tab.surface === "coming") return;
    if (tab.surface === "none" && !(await this.#createEmpty(tab))) return;
    const target = tab.sentTo;
    // Its user has stopped it meanwhile.
    if (target === null) return;
    const answer = await this.act(tab, "navigate", { url: target });
    if (tab.sentTo === target) tab.sentTo = null;
    if (!answer.ok && answer.code === "NAVIGATION_BLOCKED") tab.notice = { text: answer.message ?? "" };
    this.#desktop.changed();
  }

  /** Replaces what the tab has shown before. */
  openArtifact(tab: Tab, name: string, html: string): Promise<void> {
    tab.content = { kind: "artifact", name, html };
    return this.reopen(tab);
  }

  openPreview(tab: Tab, artifact: Artifact): Promise<void> {
    const preview = new Preview(artifact, tab.session, this.#desktop, this.#gateway);
    tab.content = { kind: "preview", preview };
    return this.reopen(tab);
  }

  /** Makes the tab's surface, or makes it anew. */
  async reopen(tab: Tab): Promise<void> {
    const { content } = tab;
    tab.problem = null;
    this.#desktop.changed();
    if (content.kind === "web") return this.go(tab, tab.address);
    if (content.kind === "artifact") {
      const { html, name } = content;
      const data = new TextEncoder().encode(html);
      const payload = { data, name, mime: "text/html", scopeId: tab.session, allowRemoteResources: false };
      await this.#create(tab, { version: 1, kind: "artifact-html", payload });
      return;
    }
    // Its page may say more than once that its time is over, and each new lease ends the one before.
    if (tab.isLeasing) return;
    tab.isLeasing = true;
    try {
      const payload = await content.preview.begin();
      if (!this.tabs.includes(tab)) return content.preview.end();
      await this.#create(tab, { version: 4, kind: "artifact-preview", payload });
    } catch (error) {
      tab.fail({ title: "This preview could not be opened", text: messageOf(error) });
      this.#desktop.changed();
    } finally {
      tab.isLeasing = false;
    }
  }

  act(tab: Tab, action: string, more: object = {}): Promise<Result> {
    const request = { version: 4, surfaceId: tab.id, action, ...more };
    return this.#desktop.call<Result>("navigateWorkbenchSurface", request);
  }

  /** A new tab that has no page yet stays empty, and keeps the address for the user to correct. */
  async stop(tab: Tab): Promise<void> {
    const { address } = tab;
    tab.sentTo = null;
    await this.act(tab, "stop");
    if (tab.isEmpty) tab.typed ??= address;
    this.#desktop.changed();
  }

  /** Loads the page again. A tab that has failed is opened anew. */
  async reload(tab: Tab): Promise<void> {
    if (tab.surface === "there" && tab.content.kind !== "artifact") await this.act(tab, "reload");
    else if (!tab.isEmpty) await this.reopen(tab);
  }

  beginSearch(tab: Tab): void {
    if (tab.surface !== "there" || tab.content.kind !== "web") return;
    tab.search ??= { query: "" };
    this.#desktop.changed();
    focusField("find");
  }

  search(tab: Tab, query: string): void {
    tab.search = { query };
    this.#desktop.changed();
    void this.act(tab, "find", { query });
  }

  findNext(tab: Tab, forward: boolean): void {
    if (tab.search?.query) void this.act(tab, "find-next", { forward });
  }

  endSearch(tab: Tab): void {
    tab.search = null;
    // Otherwise the focus would move on to the first tab, and the next key would press that.
    if (document.activeElement?.closest(".bar"))
      document.querySelector("main")?.focus({ preventScroll: true });
    this.#desktop.changed();
    void this.act(tab, "find-stop");
  }

  /** The tab stays when its page asks the user, and the user wants to stay. */
  async close(tab: Tab): Promise<void> {
    if (tab.surface !== "none") {
      tab.isClosing = true;
      this.#desktop.changed();
      const { ok, code } = await this.#desktop.call<Result>("destroyWorkbenchSurface", tab.id);
      tab.isClosing = false;
      if (!ok && code === "CLOSE_CANCELLED") return this.show(tab);
    }
    this.#remove(tab);
  }

  async closeOthers(tab: Tab): Promise<void> {
    for (const other of this.tabs.filter((one) => one !== tab)) await this.close(other);
  }

  get hasClosed(): boolean {
    return this.#closed.length > 0;
  }

  reopenClosed(): void {
    const address = this.#closed.pop();
    if (address !== undefined) void this.go(this.shown.isEmpty ? this.shown : this.openTab(), address);
  }

  /** The agent does something in a tab of its own, where the user can watch it and step in. */
  async sendAgent({ session: sessionKey }: Tab, errand: string, site: string): Promise<void> {
    const task = { sessionKey, taskId: crypto.randomUUID() };
    await this.#desktop.call("setBrowserAutomationState", { ...task, active: true });
    try {
      await this.#gateway.ask("POST", "/api/companion/browse", { sessionKey, errand, site });
    } catch {
      this.shown.notice = { text: "Your agent could not finish its errand." };
    }
    await this.#desktop.call("setBrowserAutomationState", { ...task, active: false });
    this.#desktop.changed();
  }

  async answer(tab: Tab, { requestId }: Question, allow: boolean): Promise<void> {
    this.#forget(tab, requestId);
    const response = { version: 4, surfaceId: tab.id, requestId, allow };
    await this.#desktop.call("respondToWorkbenchPermission", response);
  }

  async openDownload(tab: Tab, { downloadId }: Download): Promise<void> {
    const { message, ok } = await this.act(tab, "download-open", { downloadId });
    if (!ok) throw new Error(message);
  }

  forgetDownload(tab: Tab, downloadId: string): void {
    tab.forgetDownload(downloadId);
    this.#desktop.changed();
  }

  dismissNotice(tab: Tab): void {
    tab.notice = null;
    this.#desktop.changed();
  }

  /** A picture of the tab's page as it is now; null when there is no page, or the picture takes too long. */
  async pictureOf({ id: surfaceId, page: { targetRef } }: Tab): Promise<string | null> {
    if (!targetRef) return null;
    const taken = this.#desktop
      .call<Picture>("captureWorkbenchScreenshot", { surfaceId, targetRef })
      .then(({ dataBase64, mimeType }) => `data:${mimeType};base64,${dataBase64}`);
    const tooLate = new Promise<null>((resolve) => setTimeout(resolve, PICTURE_MS, null));
    return Promise.race([taken.catch(() => null), tooLate]);
  }

  /** Tells the desktop where to show the tab's page, in the pixels of this page. Null hides it. */
  place(place: Place | null): void {
    const { id, surface } = this.shown;
    const next = place && surface === "there" ? { id, place: JSON.stringify(place) } : null;
    const before = this.#placed;
    this.#placed = next;
    if (next && place && (next.id !== before?.id || next.place !== before.place)) {
      void this.#desktop.call("setWorkbenchSurfaceRect", { surfaceId: id, ...place, visible: true });
    } else if (before && !next) {
      const nowhere = { x: 0, y: 0, width: 0, height: 0, visible: false };
      void this.#desktop.call("setWorkbenchSurfaceRect", { surfaceId: before.id, ...nowhere });
    }
  }

  get #session(): string {
    return this.#navigation.session ?? "main";
  }

  #add(): Tab {
    const tab = new Tab(`tab-${crypto.randomUUID()}`, { kind: "web" }, this.#session);
    this.tabs.push(tab);
    return tab;
  }

  /**
   * The surface begins without a page, so that it has its place before it is sent anywhere, and gets the keyboard like any other.
   * It shares the storage of the conversation's other tabs, so that a sign-in holds in all of them.
   */
  #createEmpty(tab: Tab): Promise<boolean> {
    const related = this.tabs.find(
      ({ content, page, session, surface }) =>
        content.kind === "web" && surface === "there" && page.targetRef && session === tab.session,
    );
    const payload = {
      url: "about:blank",
      scopeId: tab.session,
      ...(related && { contextTargetRef: related.page.targetRef }),
    };
    return this.#create(tab, { version: 4, kind: "url-preview", payload });
  }

  /** Answers whether the tab has a surface now. */
  async #create(tab: Tab, request: object): Promise<boolean> {
    tab.surface = "coming";
    this.#desktop.changed();
    const answer = await this.#desktop.call<Result>("createWorkbenchSurface", {
      ...request,
      surfaceId: tab.id,
    });
    if (answer.ok) {
      tab.surface = "there";
      // After a late event of the tab's old surface, the desktop may know the place for that one only.
      if (this.#placed?.id === tab.id) this.#placed = null;
    } else if (!tab.problem) {
      const title =
        answer.code === "RESOURCE_LIMIT" ? "There are enough pages open" : "This could not be opened";
      tab.fail({ title, text: answer.message ?? "" });
    }
    this.#desktop.changed();
    return answer.ok;
  }

  #hear(event: SurfaceEvent): void {
    const tab = this.tabs.find(({ id }) => id === event.surfaceId);
    if (event.type === "browser-opened") this.#offer(tab, event.surfaceId, event.detail);
    if (!tab) return;
    tab.hear(event);
    if (event.type === "loading" && tab.surface === "coming") tab.surface = "there";
    // A search goes on in the next page.
    if (event.type === "ready" && tab.search?.query) this.search(tab, tab.search.query);
    if (event.type === "find-requested") this.beginSearch(tab);
    if (event.type === "escape" && tab.search) this.endSearch(tab);
    if (event.type === "browser-closed") this.#hasClosed(tab);
    if (event.type === "capability-expired" && tab.content.kind === "preview") void this.reopen(tab);
    if (event.type === "permission-request") {
      setTimeout(() => this.#forget(tab, event.detail.requestId), PATIENCE_MS);
    }
  }

  /** A page or the agent has opened a tab, or the agent asks for one that is here already. */
  #offer(known: Tab | undefined, surfaceId: string, page: OpenedPage): void {
    const tab = known ?? this.#adopt(surfaceId, page);
    // A new tab of a conversation that the user isn't in can wait.
    const isWanted = known || [this.shown.session, this.#session].includes(page.sessionKey);
    // A user who types or has a menu open isn't disturbed, and finds the tab beside the shown one.
    const isFree = !this.#isTyping && !document.querySelector("[role=menu]");
    if (isWanted && isFree) this.#showOpened(tab);
  }

  /** The user, the page itself or the agent has closed the page. The tab stays when the user has written something there. */
  #hasClosed(tab: Tab): void {
    const isNeeded = this.notes.isKeptBy(tab) || tab.typed !== null;
    if (tab.isClosing || !isNeeded) return this.#remove(tab);
    tab.fail({ title: "This page was closed", text: "What you wrote is still here." });
    this.#desktop.changed();
  }

  #adopt(surfaceId: string, { sessionKey, ...page }: OpenedPage): Tab {
    const opened = new Tab(surfaceId, { kind: "web" }, sessionKey, page);
    opened.surface = "there";
    opened.isAdopted = true;
    this.tabs.splice(this.tabs.indexOf(this.shown) + 1, 0, opened);
    return opened;
  }

  get #isTyping(): boolean {
    const field = document.activeElement;
    const isField = field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement;
    if (!isField || !document.hasFocus()) return false;
    const written = field.id === "address" ? this.shown.typed : field.value;
    return Boolean(written) || performance.now() - this.#usedAt < TYPING_PAUSE_MS;
  }

  /** Shows a tab that a page or the agent has opened, in the place of an empty one. */
  #showOpened(tab: Tab): void {
    const before = this.shown;
    this.shown = tab;
    // A user who is about to type an address must not send this tab there. The empty tab stays for that.
    const isAddressing = document.activeElement?.id === "address";
    if (isAddressing) document.querySelector("main")?.focus({ preventScroll: true });
    else if (before.isEmpty && before !== tab) void this.close(before);
    this.#lead();
  }

  #forget(tab: Tab, requestId: string): void {
    tab.questions = tab.questions.filter((question) => question.requestId !== requestId);
    this.#desktop.changed();
  }

  #remove(tab: Tab): void {
    const index = this.tabs.indexOf(tab);
    if (index < 0) return;
    this.tabs.splice(index, 1);
    // A page that a site has made for the moment (`blob:`) can't be opened again.
    if (tab.content.kind === "web" && addressFrom(tab.address)) this.#closed.push(tab.address);
    this.#closed.splice(0, this.#closed.length - CLOSED_TABS);
    if (tab.content.kind === "preview") tab.content.preview.end();
    const next = this.tabs[index] ?? this.tabs.at(-1);
    if (!next) {
      this.openTab();
      focusField("address");
    } else if (this.shown === tab) this.show(next);
    else this.#desktop.changed();
  }
}
