import { randomUUID } from "node:crypto";
import type { Protocol } from "devtools-protocol";
import { Signal } from "../../app/core/signal.ts";
import type { SchemeName } from "../../app/platform/schemes.ts";
import type { CaptureSource, Storage, StorageRules, Storages } from "../../app/platform/storage.ts";
import { afterLastRequests, Needs } from "../common/needs.ts";
import type { Browser } from "./browser.ts";
import { type Certificate, makeCertificate } from "./certificate.ts";
import type { ChromiumDownload } from "./download-item.ts";
import { resolveLikeBrowser } from "./local-names.ts";
import { NetworkFetch } from "./network-fetch.ts";
import type { ChromiumPage } from "./page.ts";
import { RequestRules } from "./request-rules.ts";
import { StoragePermissions } from "./storage-permissions.ts";
import { type SchemeHandler, StorageProxy } from "./storage-proxy.ts";
import { sourceOf } from "./window-cast.ts";

interface StorageParts {
  readonly certificate: Certificate;
  /** Only the host's browsers know it. */
  readonly password: string;
  readonly network: NetworkFetch;
  log(text: string): void;
}

/** A partition: a browser context with a proxy of its own, so that every request is known to belong to it. */
export class ChromiumStorage implements Storage {
  readonly name: string;
  readonly proxy: StorageProxy;
  readonly requests: RequestRules;
  readonly pages = new Set<ChromiumPage>();
  /** Those that have not ended. */
  readonly downloads = new Set<ChromiumDownload>();
  readonly needs = new Needs();
  readonly permissions = new StoragePermissions({
    pages: this.pages,
    rules: () => this.requests.rules,
    isMain: () => this.isKept,
    set: (command) => this.#setPermission(command),
  });
  /** Whether it is kept on the disk. Otherwise it lives in memory, without an HTTP cache. */
  isKept = false;
  readonly #network: NetworkFetch;
  readonly #contexts = new Map<Browser, Promise<string | undefined>>();
  readonly #contextIds = new Set<string>();
  readonly #observed = new Signal<{ readonly url: string; readonly method: string }>();

  constructor(name: string, { certificate, password, network, log }: StorageParts) {
    this.name = name;
    this.#network = network;
    this.requests = new RequestRules({ log, reasonFor: (url, code) => this.reasonFor(url, code) });
    this.proxy = new StorageProxy(certificate, password, this.requests);
    this.proxy.requests.listen((request) => this.#observed.raise(request));
  }

  /** Uses the context that the browser itself keeps in the user-data directory. */
  keepIn(browser: Browser): void {
    this.isKept = true;
    this.#contexts.set(browser, Promise.resolve(undefined));
  }

  contextIn(browser: Browser): Promise<string | undefined> {
    const context = this.#contexts.get(browser) ?? this.#makeContext(browser);
    this.#contexts.set(browser, context);
    return context;
  }

  hasContext(id: string): boolean {
    return this.#contextIds.has(id);
  }

  observeRequests(
    listener: (request: { readonly url: string; readonly method: string }) => void,
  ): () => void {
    return this.#observed.listen(listener);
  }

  /** A page has sent a request. Over https to others, the proxy sees no more than the host's name. */
  sent(url: string, method: string): void {
    if (/^https:/i.test(url)) this.#observed.raise({ url, method });
  }

  /** Why a connection failed, where the browser only saw its proxy give up. */
  reasonFor(url: string, code: string): string {
    const isProxyFailure = code === "ERR_EMPTY_RESPONSE" || code === "ERR_CONNECTION_CLOSED";
    return (isProxyFailure && this.proxy.failureOf(url)) || code;
  }

  /** In the main storage, only the rules for held permissions and for downloads are asked. */
  setRules(rules: StorageRules): void {
    if (this.requests.rules) throw new Error(`The storage "${this.name}" has its rules already.`);
    this.requests.rules = rules;
  }

  /**
   * Does nothing: every connection goes through the storage's proxy, which asks the rules about those that the browser doesn't
   * show.
   */
  async confineTo(): Promise<void> {}

  /** The storage is not needed any more. Deletes what the browser keeps for it, and closes its port. */
  async end(): Promise<void> {
    const contexts = [...this.#contexts].map(async ([browser, context]) => {
      const id = await context;
      if (id !== undefined) await browser.endContext(id);
    });
    // A browser that has gone keeps nothing.
    await Promise.allSettled(contexts);
    this.proxy.close();
  }

  async serve(scheme: SchemeName, handler: SchemeHandler): Promise<void> {
    this.proxy.serve(scheme, handler);
    await this.proxy.port;
  }

  stopServing(scheme: SchemeName): void {
    this.proxy.stopServing(scheme);
  }

  fetch(request: Request): Promise<Response> {
    return this.#network.send(request, {
      cookies: () => this.#cookies(),
      mayAsk: (url, method) => this.requests.mayAsk(url, method),
    });
  }

  /** Answers the same addresses to which the proxy connects. */
  resolve(hostname: string): Promise<readonly string[]> {
    return resolveLikeBrowser(hostname);
  }

  async #makeContext(browser: Browser): Promise<string> {
    const id = await browser.createContext(await this.proxy.port);
    this.#contextIds.add(id);
    return id;
  }

  async #setPermission(command: Protocol.Browser.SetPermissionRequest): Promise<void> {
    const everywhere = [...this.#contexts].map(async ([browser, context]) => {
      const [connection, browserContextId] = await Promise.all([browser.connection, context]);
      await connection.browser.send("Browser.setPermission", { ...command, browserContextId });
    });
    // A browser that has gone needs to know no more.
    await Promise.allSettled(everywhere);
  }

  async #cookies(): Promise<readonly Protocol.Network.Cookie[]> {
    const jars = [...this.#contexts].map(async ([browser, context]) => {
      const browserContextId = await context;
      const connection = await browser.connection;
      return (await connection.browser.send("Storage.getCookies", { browserContextId })).cookies;
    });
    return (await Promise.all(jars)).flat();
  }
}

export class ChromiumStorages implements Storages {
  readonly mainStorage: ChromiumStorage;
  readonly certificate = makeCertificate();
  readonly proxyPassword = randomUUID();
  readonly pdfViewer = {
    origin: "chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai",
    resourcesOrigin: "chrome://resources",
  };
  readonly #network = new NetworkFetch();
  readonly #opened = new Map<string, ChromiumStorage>();
  /** These are released, but a page or a download may still need them. */
  readonly #released = new Set<ChromiumStorage>();
  readonly #log: (text: string) => void;

  constructor(log: (text: string) => void) {
    this.#log = log;
    this.mainStorage = this.#make("main");
  }

  openStorage(name: string): ChromiumStorage {
    const storage = this.#opened.get(name) ?? this.#make(name);
    this.#opened.set(name, storage);
    return storage;
  }

  async release(storage: Storage): Promise<void> {
    const released = this.#opened.get(storage.name);
    if (!released || released !== storage) return;
    this.#opened.delete(storage.name);
    this.#released.add(released);
    void this.#end(released);
  }

  /** The storage that a browser knows by this name. */
  ofContext(id: string | undefined): ChromiumStorage | null {
    return this.#all.find((storage) => id !== undefined && storage.hasContext(id)) ?? null;
  }

  /** Whether a running download will put its file there. */
  isPromised(path: string): boolean {
    return [this.mainStorage, ...this.#all].some(({ downloads }) =>
      [...downloads].some(({ savePath }) => savePath === path),
    );
  }

  async listCaptureSources(): Promise<readonly CaptureSource[]> {
    return [...this.mainStorage.pages].map(sourceOf).filter((source) => source !== null);
  }

  close(): void {
    for (const storage of [this.mainStorage, ...this.#all]) storage.proxy.close();
  }

  get #all(): readonly ChromiumStorage[] {
    return [...this.#opened.values(), ...this.#released];
  }

  async #end(released: ChromiumStorage): Promise<void> {
    await afterLastRequests();
    // The browser would not survive the end of a storage in which a page is still opening, and a download would end with it.
    await released.needs.whenOver();
    await released.end();
    this.#released.delete(released);
  }

  #make(name: string): ChromiumStorage {
    const { certificate, proxyPassword: password } = this;
    return new ChromiumStorage(name, { certificate, password, network: this.#network, log: this.#log });
  }
}
