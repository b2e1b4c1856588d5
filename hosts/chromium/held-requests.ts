import type { Protocol } from "devtools-protocol";
import type { Browser } from "./browser.ts";
import type { Frames } from "./frames.ts";
import { schemeOfHost } from "./private-addresses.ts";
import type { Session } from "./protocol.ts";
import type { ChromiumStorage, ChromiumStorages } from "./storage.ts";
import { PROXY_USER } from "./storage-proxy.ts";

const DOCUMENTS = [{ urlPattern: "*", resourceType: "Document" }] as const;
const WEB = ["http://*", "https://*"];
/** For other people's pages, every request is held: one that isn't would wait for ever when its server asks for a password. */
const EVERYTHING = [
  ...DOCUMENTS,
  ...WEB.map((urlPattern) => ({ urlPattern })),
  ...WEB.map((urlPattern) => ({ urlPattern, requestStage: "Response" as const })),
];

export type HeldKind = "documents" | "everything";

/** Answers for the requests that a browser holds until the host has decided. */
export class HeldRequests {
  readonly #browser: Browser;
  readonly #frames: Frames;
  readonly #storages: ChromiumStorages;

  constructor(browser: Browser, frames: Frames, storages: ChromiumStorages) {
    this.#browser = browser;
    this.#frames = frames;
    this.#storages = storages;
  }

  async start(session: Session, held: HeldKind): Promise<void> {
    session.on("Fetch.requestPaused", (shown) => {
      const isAnswer = shown.responseStatusCode !== undefined || shown.responseErrorReason !== undefined;
      const answered = isAnswer ? this.#passAnswer(session, shown) : this.#passRequest(session, shown);
      // The page may have given the request up meanwhile.
      answered.catch((error: Error) => isGivenUp(error) || session.failed("A held request", error));
    });
    session.on("Fetch.authRequired", async (asked) => {
      const login = await this.#login(asked);
      session.command("Fetch.continueWithAuth", {
        requestId: asked.requestId,
        authChallengeResponse: login
          ? { response: "ProvideCredentials", username: login.user, password: login.password }
          : { response: "CancelAuth" },
      });
    });
    const patterns = held === "everything" ? EVERYTHING : [...DOCUMENTS];
    await session.send("Fetch.enable", { patterns, handleAuthRequests: true });
  }

  async #passRequest(session: Session, shown: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const { requestId, frameId, request, resourceType } = shown;
    const frame = this.#frames.find(frameId);
    if (frame?.page.isEarly) await frame.page.target.ready.catch(() => {});
    const forgotten =
      resourceType === "Document" ? frame?.page.sentForms.restored(frame.navigationType, request) : null;
    const form = frame?.page.guard.formFor(request) ?? forgotten;
    const errorReason = await this.#refusal(
      form ? { ...shown, request: { ...request, method: "POST" } } : shown,
    ).catch((error: Error) => {
      session.failed("A decision about a request", error);
      return "Failed" as const;
    });
    if (errorReason) await session.send("Fetch.failRequest", { requestId, errorReason });
    else {
      const sender = this.#frames.find(frameId)?.url ?? this.#browser.scriptOf(frameId) ?? "";
      // When the browser is told the same address once more, it names the sender's origin. Without that, the other server
      // refuses.
      const leavesOrigin = this.#storageOf(frameId)?.requests.leavesOrigin(requestId, sender) === true;
      const url = leavesOrigin ? request.url : undefined;
      await session.send("Fetch.continueRequest", { requestId, url, ...form });
    }
  }

  async #refusal(shown: Protocol.Fetch.RequestPausedEvent): Promise<Protocol.Network.ErrorReason | null> {
    const { frameId, networkId, request, resourceType, redirectedRequestId } = shown;
    if (this.#browser.hasRefused(frameId)) return "Aborted";
    // The browser wants a picture for its tab strip. No page has asked for it, and the released host never does.
    if (resourceType === "Other" && /^image\//.test(request.headers.Accept ?? "")) return "Aborted";
    const frame = this.#frames.find(frameId);
    // Without a `networkId`, the request is that of a download.
    if (frame && resourceType === "Document" && networkId !== undefined) {
      if (frame.page.sentForms.isSentAgain(frame.navigationType, request)) {
        frame.page.navigations.failed(networkId, "ERR_CACHE_MISS");
        return "BlockedByClient";
      }
      if (!frame.page.guard.mayLoad(frame, request.url, redirectedRequestId !== undefined)) return "Aborted";
      if (!frame.parent) await frame.page.storage.permissions.expect(request.url);
    }
    const { protocol, hostname } = new URL(request.url);
    if (!/^https?:$/.test(protocol) || schemeOfHost(hostname)) return null;
    // A request whose sender is unknown here may go on: the proxy asks about it.
    const isAllowed = (await this.#storageOf(frameId)?.requests.mayGo(shown, frame)) ?? true;
    return isAllowed ? null : "BlockedByClient";
  }

  async #passAnswer(session: Session, shown: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const { requestId, frameId, responseStatusCode: responseCode } = shown;
    if (this.#isLedAstray(shown)) {
      return void (await session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" }));
    }
    const headers = this.#storageOf(frameId)?.requests.answered(shown);
    if (!headers || responseCode === undefined)
      return void (await session.send("Fetch.continueRequest", { requestId }));
    const responseHeaders = Object.entries(headers).flatMap(([name, values]) =>
      values.map((value) => ({ name, value })),
    );
    await session.send("Fetch.continueResponse", { requestId, responseCode, responseHeaders });
  }

  /**
   * After a redirect to an address outside the web, no further request comes that could be held. So this asks about it now.
   * Answers whether it is refused.
   */
  #isLedAstray({ frameId, networkId, request, resourceType, ...answer }: Protocol.Fetch.RequestPausedEvent) {
    const { responseHeaders = [], responseStatusCode: status = 0 } = answer;
    const frame = this.#frames.find(frameId);
    if (!frame || resourceType !== "Document" || networkId === undefined) return false;
    const location = responseHeaders.find(({ name }) => name.toLowerCase() === "location")?.value;
    if (status < 300 || status > 399 || !location || !URL.canParse(location, request.url)) return false;
    const { href, protocol } = new URL(location, request.url);
    return !/^https?:$/.test(protocol) && !frame.page.guard.mayLoad(frame, href, true);
  }

  /** The right answer is remembered by the browser; a wrong one brings the question again. */
  async #login({ frameId, request, authChallenge }: Protocol.Fetch.AuthRequiredEvent) {
    const { source, origin, scheme, realm } = authChallenge;
    if (source === "Proxy") return { user: PROXY_USER, password: this.#storages.proxyPassword };
    const { hostname: host, port, protocol } = new URL(origin);
    const rule = this.#storageOf(frameId)?.requests.rules?.login;
    const page = this.#frames.find(frameId)?.page ?? null;
    const about = { host, port: Number(port) || (protocol === "https:" ? 443 : 80), scheme, realm };
    try {
      return (await rule?.({ page, url: request.url, isProxy: false, ...about })) ?? null;
    } catch {
      // The page then gets the server's own refusal.
      return null;
    }
  }

  /** Workers, and pages that the host has not taken over yet, have no frame here. Their browser context tells the storage. */
  #storageOf(id: string): ChromiumStorage | null {
    return this.#frames.find(id)?.page.storage ?? this.#storages.ofContext(this.#browser.contextOf(id));
  }
}

function isGivenUp({ message }: Error): boolean {
  return /Invalid InterceptionId/i.test(message);
}
