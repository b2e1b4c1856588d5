import { randomUUID } from "node:crypto";
import type { Protocol } from "devtools-protocol";
import { Signal } from "../../app/core/signal.ts";
import type { SchemeName } from "../../app/platform/schemes.ts";
import type { CaptureSource, Storage, StorageRules, Storages } from "../../app/platform/storage.ts";
import type { Browser } from "./browser.ts";
import { type Certificate, makeCertificate } from "./certificate.ts";
import { NetworkFetch } from "./network-fetch.ts";
import type { ChromiumPage } from "./page.ts";
import { addressToBrowser, addressToShell } from "./private-addresses.ts";
import { type SchemeHandler, StorageProxy } from "./storage-proxy.ts";
import { notSupported } from "./unsupported.ts";

/** What the browser lets the host decide about, by its own names and by those of the rules. */
const PERMISSIONS = [
  { browserName: "geolocation", name: "geolocation", mediaType: null },
  { browserName: "notifications", name: "notifications", mediaType: null },
  { browserName: "clipboard-read", name: "clipboard-read", mediaType: null },
  { browserName: "camera", name: "media", mediaType: "video" },
  { browserName: "microphone", name: "media", mediaType: "audio" },
] as const;

/** A partition: a browser context with a proxy of its own, which tells whose request it sees. */
export class ChromiumStorage implements Storage {
  readonly name: string;
  readonly proxy: StorageProxy;
  readonly pages = new Set<ChromiumPage>();
  /** Else it lives in memory, and without an HTTP cache. */
  isKept = false;
  readonly #network: NetworkFetch;
  readonly #contexts = new Map<Browser, Promise<string | undefined>>();
  readonly #origins = new Set<string>();
  #rules: StorageRules | null = null;
  readonly #requests = new Signal<{ readonly url: string; readonly method: string }>();

  constructor(name: string, certificate: Certificate, password: string, network: NetworkFetch) {
    this.name = name;
    this.#network = network;
    this.proxy = new StorageProxy(certificate, password);
    this.proxy.requests.listen((request) => this.#requests.raise(request));
  }

  /** Uses the context that the browser itself keeps in the user-data directory. */
  keepIn(browser: Browser): void {
    this.isKept = true;
    this.#contexts.set(browser, Promise.resolve(undefined));
  }

  contextIn(browser: Browser): Promise<string | undefined> {
    const context =
      this.#contexts.get(browser) ?? this.proxy.port.then((port) => browser.createContext(port));
    this.#contexts.set(browser, context);
    return context;
  }

  observeRequests(
    listener: (request: { readonly url: string; readonly method: string }) => void,
  ): () => void {
    return this.#requests.listen(listener);
  }

  /** A page has sent a request. Over https to others, the proxy sees no more than the host's name. */
  sent(url: string, method: string): void {
    if (/^https:/i.test(url)) this.#requests.raise({ url, method });
  }

  /** Why a connection failed, where the browser only saw its proxy give up. */
  reasonFor(url: string, code: string): string {
    const isProxyFailure = code === "ERR_EMPTY_RESPONSE" || code === "ERR_TUNNEL_CONNECTION_FAILED";
    return (isProxyFailure && this.proxy.failureOf(url)) || code;
  }

  /** Of the rules for the main storage, the one for held permissions decides; the browser itself asks for downloads. */
  setRules(rules: StorageRules): void {
    if (!this.isKept) notSupported("rules for an opened storage");
    if (this.#rules) throw new Error(`The storage "${this.name}" has its rules already.`);
    this.#rules = rules;
  }

  /** A page is about to load a document from there, whose first script already reads what it may do. */
  expects(page: ChromiumPage, url: string): void {
    const browserUrl = addressToBrowser(url);
    if (!this.#rules || !/^https?:/i.test(browserUrl)) return;
    const { origin } = new URL(browserUrl);
    for (const { browserName, name, mediaType } of PERMISSIONS) {
      const isHeld = this.#rules.holdsPermission?.({ page, name, origin: addressToShell(origin), mediaType });
      const setting = isHeld ? "granted" : "denied";
      for (const [browser] of this.#contexts) {
        const command = { permission: { name: browserName }, setting, origin } as const;
        browser.connection.then(
          (connection) => connection.browser.command("Browser.setPermission", command),
          // The browser's end has been told already.
          () => {},
        );
      }
    }
  }

  async clear(): Promise<void> {
    const everywhere = [...this.#contexts].map(async ([browser, context]) => {
      const browserContextId = await context;
      const connection = await browser.connection;
      await connection.browser.send("Storage.clearCookies", { browserContextId });
      if (this.pages.size > 0 || browserContextId === undefined) return;
      // The rest can only be cleared through a page. Without one, the next page gets a new context.
      this.#contexts.delete(browser);
      await connection.browser.send("Target.disposeBrowserContext", { browserContextId });
    });
    const byPage = [...this.pages].map(async (page) => {
      const { session } = await page.target.ready;
      await Promise.allSettled([
        session.send("Network.clearBrowserCache"),
        ...[...this.#origins].map((origin) =>
          session.send("Storage.clearDataForOrigin", { origin, storageTypes: "all" }),
        ),
      ]);
    });
    await Promise.allSettled([...everywhere, ...byPage]);
  }

  /** A page shows a document from there, which may keep data. */
  visited(url: string): void {
    const browserUrl = addressToBrowser(url);
    if (/^https?:/i.test(browserUrl)) this.#origins.add(new URL(browserUrl).origin);
  }

  async serve(scheme: SchemeName, handler: SchemeHandler): Promise<void> {
    this.proxy.serve(scheme, handler);
    await this.proxy.port;
  }

  stopServing(scheme: SchemeName): void {
    this.proxy.stopServing(scheme);
  }

  fetch(request: Request): Promise<Response> {
    return this.#network.send(request, () => this.#cookies());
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

  constructor() {
    this.mainStorage = this.#make("main");
  }

  openStorage(name: string): ChromiumStorage {
    const storage = this.#opened.get(name) ?? this.#make(name);
    this.#opened.set(name, storage);
    return storage;
  }

  /** Chromium offers none to the host. */
  async listCaptureSources(): Promise<readonly CaptureSource[]> {
    return [];
  }

  close(): void {
    for (const storage of [this.mainStorage, ...this.#opened.values()]) storage.proxy.close();
  }

  #make(name: string): ChromiumStorage {
    return new ChromiumStorage(name, this.certificate, this.proxyPassword, this.#network);
  }
}
