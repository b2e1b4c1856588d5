import type { Bounds, Plain } from "../../app/platform/events.ts";
import type { Page, PageOptions, Picture, PopupRequest } from "../../app/platform/pages.ts";
import type { Port } from "../../app/platform/ports.ts";
import type { AppWindow } from "../../app/platform/windows.ts";
import { goneError } from "../common/gone.ts";
import { PageSignals } from "../common/page-signals.ts";
import { zoomWithin } from "../common/zoom.ts";
import type { Background } from "./background.ts";
import type { Browser, Target, TargetOwner } from "./browser.ts";
import { copyImage } from "./copy-image.ts";
import { ChromiumDevTools } from "./devtools.ts";
import type { ChromiumFrame } from "./frames.ts";
import { PassingKeys } from "./input.ts";
import { loadError } from "./load-errors.ts";
import { NavigationGuard } from "./navigation-guard.ts";
import { Navigations } from "./navigations.ts";
import { PageDialogs } from "./page-dialogs.ts";
import { followRequests, receiveFromPage, watchSession, watchTopSession } from "./page-events.ts";
import { PageHistory } from "./page-history.ts";
import { PageLists } from "./page-lists.ts";
import { PagePermissions } from "./page-permissions.ts";
import { PagePopups } from "./page-popups.ts";
import { PagePorts } from "./page-ports.ts";
import { PageSearch } from "./page-search.ts";
import type { PageServices } from "./page-services.ts";
import { PageTab } from "./page-tab.ts";
import { type HostContext, PageTarget } from "./page-target.ts";
import { pictureFrom } from "./picture.ts";
import { addressToBrowser, toShellForm } from "./private-addresses.ts";
import { type Command, type ParametersOf, SessionClosed } from "./protocol.ts";
import { runScript } from "./run-script.ts";
import { SentForms } from "./sent-forms.ts";
import type { ChromiumStorage } from "./storage.ts";
import { Watchdog } from "./watchdog.ts";
import type { FromPage, MenuPlace, PageSetup, ToPage } from "./wire.ts";

/** As in the engine. */
const MAX_TITLE_LENGTH = 4096;

/** What a page needs of the window or view that it belongs to. */
export interface PagePlace {
  readonly kind: PageSetup["place"];
  readonly window: AppWindow | null;
  readonly bounds: Bounds;
  readonly hasKeyboard: boolean;
  /** What is there before the first document; null for the browser's own white. */
  readonly background: Background | null;
  giveKeyboard(): void;
  /** Pastes from the system's clipboard. `command` is the engine's name for the way to do it. */
  paste(command: string): void;
  /** Whether the page runs at full speed while it is hidden. */
  staysAwake: boolean;
  /** Sees to it that the browser can take the picture, also of a page that is hidden. */
  whileUp<T>(takePicture: () => Promise<T>): Promise<T>;
  /** The host's script in the page has noticed something that concerns this place. */
  heard(message: FromPage): void;
  /** The user closes the window; answers whether it may go. */
  mayClose(): boolean;
  ended(): void;
}

export interface PageParts {
  readonly services: PageServices;
  readonly place: PagePlace;
  readonly browser: Browser;
  readonly target: Promise<Target>;
  readonly options: PageOptions;
  readonly storage: ChromiumStorage;
}

/** One page in the browser. It answers at once, and lets its commands follow in their order. */
export class ChromiumPage extends PageSignals implements Page, TargetOwner {
  readonly id: number;
  readonly options: PageOptions;
  readonly storage: ChromiumStorage;
  readonly services: PageServices;
  readonly place: PagePlace;
  readonly target: PageTarget;
  readonly devTools: ChromiumDevTools;
  readonly dialogs = new PageDialogs(this);
  readonly sentForms = new SentForms();
  readonly lists = new PageLists(this);
  readonly keys = new PassingKeys();
  readonly ports = new PagePorts(this);
  readonly guard = new NavigationGuard(this);
  readonly navigations: Navigations;
  readonly history: PageHistory;
  readonly permissions: PagePermissions;
  readonly popups: PagePopups;
  /** The request for its first document has to wait until the host's scripts are there. */
  isEarly = false;
  /** A popup may answer nothing until its first document has come, or has been given up. */
  isWaiting = false;
  processId = 0;
  /** The document in which the user last asked for a menu, and the place there. */
  menu: { readonly x: number; readonly y: number; readonly context: HostContext } | null = null;
  /** Where on the screen that was; unknown in a view. */
  menuPlace: MenuPlace | null = null;

  readonly #browser: Browser;
  readonly #tab: PageTab;
  readonly #search = new PageSearch(this);
  readonly #watchdog = new Watchdog(this);
  readonly #loadingFrames = new Set<string>();
  #top: ChromiumFrame | null = null;
  #isDestroyed = false;
  #throttles = true;
  /** The last step through its history has been told to the browser. Never fails. */
  #stepped = Promise.resolve();
  #title = "";
  /** The address of the latest document that has told its own title. */
  #titledUrl = "";

  constructor({ services, place, browser, target, options, storage }: PageParts) {
    super();
    this.id = services.nextId();
    this.services = services;
    this.place = place;
    this.options = options;
    this.storage = storage;
    this.#browser = browser;
    this.#tab = new PageTab(this, browser);
    this.popups = new PagePopups(this, browser);
    this.navigations = new Navigations({
      started: (url, frame) =>
        this.navigationStarted.raise({ url, isTopFrame: !frame.parent, sameDocument: false }),
      committed: (url, status, frame) => {
        if (!frame.parent) this.#committed();
        this.navigationCommitted.raise({ url, status, isTopFrame: !frame.parent });
      },
      finished: () => this.loadFinished.raise(),
      failed: ({ code, number, url }, frame) =>
        this.loadFailed.raise({ code, number, url, isTopFrame: !frame.parent, frame }),
      reasonFor: (url, code) => storage.reasonFor(url, code),
    });
    this.target = new PageTarget({
      browser,
      target: target.then((made) => this.#adopt(made)),
      code: services.pageCode,
      secret: services.secret,
      script: options.script ?? null,
      permissionCode: storage.isKept ? null : services.permissionCode,
      place: place.kind,
      first: (session) => [
        // Without it, a window that nobody sees paints nothing and is never ready to be shown.
        session.send("Emulation.setFocusEmulationEnabled", { enabled: place.kind === "window" }),
        session.send("Emulation.setEmulatedMedia", services.theme.media),
        place.background && session.send("Emulation.setDefaultBackgroundColorOverride", place.background),
        session.send("Network.setCacheDisabled", { cacheDisabled: !storage.isKept }),
      ],
      watch: (session) => watchSession(this, session),
      watchWorker: (session) => followRequests(this, session),
      receive: (message, context, rest) => receiveFromPage(this, message, context, rest),
    });
    this.history = new PageHistory(this.target);
    this.devTools = new ChromiumDevTools(browser, this);
    this.permissions = new PagePermissions(this);
    services.pages.add(this);
    storage.pages.add(this);
    storage.needs.until(this.destroyed);
    // When the browser has failed to make the page, it will never tell of the page's end.
    this.target.ready.then(
      () => {
        this.isWaiting = false;
      },
      () => this.ended(),
    );
  }

  get isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  get topFrame(): ChromiumFrame | null {
    return this.#isDestroyed ? null : this.#top;
  }

  /** The host's own world in the top frame's document. */
  get topContext(): HostContext | null {
    const top = this.topFrame;
    return top && this.target.contextOf(top.id);
  }

  get url(): string {
    return this.topFrame?.url ?? "";
  }

  get window(): AppWindow | null {
    return this.#isDestroyed ? null : this.place.window;
  }

  get isFocused(): boolean {
    return !this.#isDestroyed && this.place.hasKeyboard;
  }

  get title(): string {
    return this.#isDestroyed ? "" : this.#title;
  }

  get isLoading(): boolean {
    return !this.#isDestroyed && this.#loadingFrames.size > 0;
  }

  get isTopFrameLoading(): boolean {
    return this.#loadingFrames.has(this.topFrame?.id ?? "");
  }

  get canGoBack(): boolean {
    return !this.#isDestroyed && this.history.entry(-1) !== undefined;
  }

  get canGoForward(): boolean {
    return !this.#isDestroyed && this.history.entry(1) !== undefined;
  }

  get throttlesInBackground(): boolean {
    return this.#throttles && !this.#isDestroyed;
  }

  set throttlesInBackground(throttles: boolean) {
    this.#throttles = throttles;
    this.place.staysAwake = !throttles;
  }

  get zoom(): number {
    return this.#isDestroyed ? 0 : this.#tab.zoom;
  }

  set zoom(factor: number) {
    if (!this.#isDestroyed) this.#tab.zoom = zoomWithin(factor);
  }

  async load(url: string, { referrer, form }: PopupRequest = {}): Promise<void> {
    const browserUrl = addressToBrowser(url);
    if (this.isWaiting) this.stop();
    const { session } = await this.#arrived();
    const load = async () => {
      const { loaderId, errorText } = await session
        .send("Page.navigate", { url: browserUrl, referrer: referrer && addressToBrowser(referrer) })
        .catch((error) => asLoadError(error, url));
      // Without a loader it was a step within the document, or the address is on its way already.
      if (loaderId !== undefined) await this.navigations.outcome(loaderId, url, errorText);
      else if (errorText) await this.navigations.sameOutcome(url, errorText);
    };
    await this.guard.ownLoad(browserUrl, load, form);
  }

  async reload({ bypassCache = false }: { readonly bypassCache?: boolean } = {}): Promise<void> {
    // Another document may come before the browser hears of this. It could be the answer to a form, which would be sent again.
    const { loaderId } = this.#top ?? {};
    const { session } = await this.#arrived();
    await this.guard.ownLoad(addressToBrowser(this.url), async () => {
      const outcome = this.navigations.nextOutcome();
      this.#tab.notePlace(session);
      const reload = session.send("Page.reload", { ignoreCache: bypassCache, loaderId });
      await reload.catch((error) => asLoadError(error, this.url, "ERR_ABORTED"));
      await outcome;
    });
  }

  stop(): void {
    void this.#stepped.then(() => !this.#isDestroyed && this.target.stop());
  }

  goBack(): void {
    this.#goTo(-1);
  }

  goForward(): void {
    this.#goTo(1);
  }

  clearHistory(): void {
    if (!this.#isDestroyed) this.history.clear();
  }

  focus(): void {
    if (!this.#isDestroyed) this.place.giveKeyboard();
  }

  send(event: string, data: Plain): void {
    this.tell({ kind: "event", name: event, data });
  }

  tell(message: ToPage): void {
    const top = this.topFrame;
    if (top) this.target.tell(top.id, message);
  }

  sendPort(channel: string, data: Plain, port: Port): void {
    this.ports.send(this.topContext, channel, data, port);
  }

  close({ askPage }: { readonly askPage: boolean }): void {
    if (this.#isDestroyed) return;
    if (askPage) return this.command("Page.close");
    this.target.close();
  }

  async runScript(code: string, world?: 1004 | 1005): Promise<Plain> {
    return runScript(await this.#live(), code, world).catch(asGone);
  }

  async capture(): Promise<Picture> {
    const { session } = await this.#live();
    const paint = () => session.send("Page.captureScreenshot", { format: "png" });
    const picture = await pictureFrom(this.place.whileUp(paint));
    if (this.#isDestroyed) throw goneError("page");
    return picture;
  }

  find(text: string, next?: "forward" | "backward"): number {
    return this.#isDestroyed ? 0 : this.#search.find(text, next);
  }

  stopFind(): void {
    if (!this.#isDestroyed) this.#search.stop();
  }

  setMuted(muted: boolean): void {
    if (!this.#isDestroyed) this.#tab.isMuted = muted;
  }

  copyImageAt(x: number, y: number): void {
    const isMenus = this.menu?.x === x && this.menu.y === y;
    const context = isMenus ? this.menu?.context : this.topContext;
    if (!context) return;
    copyImage(this, context, x, y).catch((error: Error) => this.services.log(`An image: ${error.message}`));
  }

  /** Does nothing: the whole browser of the views is started with that limit. */
  limitWebRtc(): void {}

  closeNativeDialog(): boolean {
    if (!this.#isDestroyed) this.dialogs.withdraw();
    return !this.#isDestroyed;
  }

  command<M extends Command>(method: M, ...params: ParametersOf<M>): void {
    if (!this.#isDestroyed) this.target.command(method, ...params);
  }

  /**
   * Before it closes a page, the browser asks it only if the user has touched it since the last such question. So this pretends a
   * touch.
   */
  beAsked(): void {
    this.command("Runtime.evaluate", { expression: "0", userGesture: true });
  }

  setLoading(frameId: string, isLoading: boolean): void {
    const was = this.isLoading;
    if (isLoading) this.#loadingFrames.add(frameId);
    else this.#loadingFrames.delete(frameId);
    if (was !== this.isLoading) this.loadingChanged.raise();
  }

  /** The frame's document has gone, and with it the frames inside. Not all of them tell that they have stopped. */
  forgetLoadsIn(frame: ChromiumFrame): void {
    for (const id of this.#loadingFrames) {
      if (this.services.frames.find(id)?.parent?.isIn(frame)) this.setLoading(id, false);
    }
  }

  crashed(status: string, exitCode: number): void {
    this.processId = 0;
    const wasLoading = this.isLoading;
    this.#loadingFrames.clear();
    this.navigations.abandon("ERR_FAILED");
    if (wasLoading) this.loadingChanged.raise();
    this.rendererGone.raise({ reason: status, exitCode });
  }

  /**
   * The browser gives the address as the title of a page that has none. It does so also while it has yet to hear of the title. So
   * the address doesn't count once the document has told its own title.
   */
  described({ title, url }: { readonly title: string; readonly url: string }): void {
    if (url !== this.#titledUrl || !url.replace(/\/$/, "").endsWith(title)) this.#describe(title);
  }

  /** The document tells its own title. */
  titled(title: string): void {
    this.#titledUrl = addressToBrowser(this.url);
    this.#describe(title);
  }

  #describe(told: string): void {
    const title = toShellForm(`https://${told}`)
      .replace(/^https:\/\//, "")
      .slice(0, MAX_TITLE_LENGTH);
    if (title === this.#title) return;
    this.#title = title;
    this.titleChanged.raise();
  }

  opened(popup: Target): void {
    this.popups.opened(popup);
  }

  ended(): void {
    if (!this.services.pages.delete(this)) return;
    this.history.settle();
    this.storage.pages.delete(this);
    this.storage.requests.forget(this);
    this.#isDestroyed = true;
    this.processId = 0;
    this.#watchdog.stop();
    this.navigations.abandon("ERR_ABORTED");
    if (this.#top) {
      this.#browser.owners.delete(this.#top.id);
      this.services.frames.remove(this.#top);
      this.storage.permissions.left(this.#top);
    }
    this.place.ended();
    this.destroyed.raise();
  }

  async #live(): Promise<Target> {
    if (this.#isDestroyed) throw goneError("page");
    return this.target.ready.catch(asGone);
  }

  /** For a load: the browser drops one that begins before it knows of the page's last document. */
  async #arrived(): Promise<Target> {
    const target = await this.#live();
    await new Promise<void>((resolve) => this.history.whenKnown(resolve));
    await this.#stepped;
    return target;
  }

  #adopt(target: Target): Target {
    this.#top = this.services.frames.add(target.id, this, null);
    this.#top.pressedAt = target.pressedAt ?? this.#top.pressedAt;
    this.isEarly = target.isEarly === true;
    this.isWaiting = target.pressedAt !== undefined;
    this.#browser.owners.set(target.id, this);
    watchTopSession(this, target.session);
    return target;
  }

  #committed(): void {
    this.dialogs.hasDocument(this.guard.isByItself);
    this.processId = 0;
    this.#tab.keepZoom();
  }

  #goTo(steps: number): void {
    const step = async () => {
      const entry = await this.history.ahead(steps);
      if (!entry || this.#isDestroyed) return;
      this.guard
        .ownLoad(entry.url, async () => {
          const outcome = this.navigations.nextOutcome();
          this.command("Page.navigateToHistoryEntry", { entryId: entry.id });
          await outcome;
        })
        .catch(() => {});
    };
    this.#stepped = this.#stepped.then(step).catch(() => {});
  }
}

function asLoadError(error: Error, url: string, code = "ERR_FAILED"): never {
  throw error instanceof SessionClosed ? goneError("page") : loadError(code, url);
}

function asGone(error: Error): never {
  throw error instanceof SessionClosed ? goneError("page") : error;
}
