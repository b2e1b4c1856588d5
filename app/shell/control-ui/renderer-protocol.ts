import { DESKTOP_RENDERER_ORIGIN, DESKTOP_RENDERER_SCHEME } from "../../core/renderer-address.ts";
import type { GatewayChildren } from "../../gateway/gateway-children.ts";
import type { GatewayConnection } from "../../gateway/gateway-connection.ts";
import { desktopGatewayAuthToken } from "../../gateway/ownership/desktop-gateway-ownership.ts";
import type { Storage } from "../../platform/storage.ts";
import { forwardToGateway } from "./gateway-forward.ts";
import { readRendererFile, secureDesktopRendererDocument } from "./renderer-files.ts";
import { resolveDesktopRendererFile, routeDesktopRendererRequest } from "./renderer-routes.ts";

/** A gateway's answer that ends up displayed as a page runs no script, cannot be framed and gets no origin. */
const INERT_POLICY = "sandbox; default-src 'none'; base-uri 'none'; frame-ancestors 'none'";

export interface RendererProtocolDeps {
  /** Where the built Control UI lies. */
  readonly desktopRendererDistPath: string;
  readonly gateway: {
    readonly children: GatewayChildren;
    readonly connection: Pick<GatewayConnection, "gatewayState" | "ownedGatewayControlUiBasePath">;
    /** Hears of every forward before it is sent: the Control UI may ask the gateway to shut down. */
    readonly stop: { noteGatewayShutdownRequest(url: string, method: string): void };
  };
}

/**
 * Answers the Control UI's private scheme: its files from disk, its calls from the gateway. Only the main window's
 * storage is served, since a forwarded call speaks for the owner.
 */
export class RendererProtocol {
  readonly #deps: RendererProtocolDeps;

  constructor(deps: RendererProtocolDeps) {
    this.#deps = deps;
  }

  install(mainStorage: Storage): Promise<void> {
    return mainStorage.serve(DESKTOP_RENDERER_SCHEME, (request) =>
      this.handleDesktopRendererRequest(request),
    );
  }

  async handleDesktopRendererRequest(request: Request): Promise<Response> {
    const { gateway, desktopRendererDistPath: root } = this.#deps;
    const { gatewayState, ownedGatewayControlUiBasePath } = gateway.connection;
    const basePath = gatewayState.owned ? ownedGatewayControlUiBasePath : "";
    const route = routeDesktopRendererRequest(request.url, request.method, basePath);
    if (route.kind === "reject") return plain(404, "Not found");
    if (route.kind === "gateway") {
      // A foreign page in a child frame can send a simple request here, and the gateway would take it for its owner's.
      const origin = request.headers.get("origin");
      if (origin !== null && origin !== DESKTOP_RENDERER_ORIGIN) return plain(404, "Not found");
      return this.proxyDesktopRendererRequest(request, route.pathAndQuery);
    }

    const path = resolveDesktopRendererFile(root, route.relativePath);
    const file = path === null ? null : await readRendererFile(path, request.method);
    if (!file) {
      return route.kind === "spa"
        ? plain(404, "Desktop renderer entry is missing: desktop.html")
        : plain(404, "Desktop renderer asset was not found.");
    }
    // A module worker takes its policy from the answer that brings its script, not from the page that starts it.
    return /\.(?:html|js|mjs)$/i.test(route.relativePath) ? secureDesktopRendererDocument(file) : file;
  }

  /** Asks the gateway as the Control UI would. */
  requestGateway(pathAndQuery: string): Promise<Response> {
    return this.proxyDesktopRendererRequest(
      new Request(DESKTOP_RENDERER_ORIGIN + pathAndQuery),
      pathAndQuery,
    );
  }

  /** Forwards one request. An owned gateway sees its owner's token and nothing that the page sent in its place. */
  async proxyDesktopRendererRequest(request: Request, pathAndQuery: string): Promise<Response> {
    const method = request.method.toUpperCase();
    const isRead = method === "GET" || method === "HEAD";
    if (!this.#isGatewayReady) return this.desktopGatewayUnavailableResponse();
    const body = isRead ? null : new Uint8Array(await request.arrayBuffer());

    // From here to the sending nothing waits: address, ownership and token must be those of one launch.
    if (!this.#isGatewayReady) return this.desktopGatewayUnavailableResponse();
    const { connection, stop } = this.#deps.gateway;
    const { url, owned } = connection.gatewayState;
    const headers = new Headers(request.headers);
    for (const name of ["host", "origin", "referer"]) headers.delete(name);
    const token = owned ? this.#ownerToken() : null;
    if (token !== null) {
      headers.delete("x-pellowmarsh-token");
      headers.set("authorization", `Bearer ${token}`);
    }
    const target = url + pathAndQuery;
    stop.noteGatewayShutdownRequest(target, method);
    const answer = await forwardToGateway({ url: target, method, headers, body, signal: request.signal });
    answer.headers.set("content-security-policy", INERT_POLICY);
    answer.headers.set("x-content-type-options", "nosniff");
    return answer;
  }

  desktopGatewayUnavailableResponse(): Response {
    const { status, error } = this.#deps.gateway.connection.gatewayState;
    return new Response(
      JSON.stringify({
        error: "desktop_gateway_unavailable",
        status,
        message: error || "The local runtime is not ready.",
      }),
      { status: 503, headers: { "content-type": "application/json; charset=utf-8" } },
    );
  }

  get #isGatewayReady(): boolean {
    const { status, url } = this.#deps.gateway.connection.gatewayState;
    return status === "ready" && url !== "";
  }

  /** The token for the current launch; null when there is no launch of ours. */
  #ownerToken(): string | null {
    const { current, ownershipContexts } = this.#deps.gateway.children;
    const launch = current && ownershipContexts.get(current);
    return launch ? desktopGatewayAuthToken(launch.nonce) : null;
  }
}

function plain(status: number, text: string): Response {
  return new Response(text, { status, headers: { "content-type": "text/plain; charset=utf-8" } });
}
