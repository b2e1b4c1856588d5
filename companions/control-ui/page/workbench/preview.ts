import type { Desktop } from "../desktop.ts";
import type { Gateway } from "../gateway.ts";

export interface Artifact {
  readonly id: string;
  readonly title: string;
}

interface Lease {
  readonly lease_id: string;
  readonly launch_url: string;
  readonly preview_origin: string;
  readonly effective_mode: string;
  readonly expires_at: string;
}

type Answer<T> =
  { readonly ok: true; readonly payload: T } | { readonly ok: false; readonly message: string };

/**
 * One look at an artifact of the agent. The gateway lends an address for it, for a while; as long as the preview is open
 * the loan is renewed in time.
 */
export class Preview {
  readonly artifact: Artifact;
  readonly #session: string;
  readonly #desktop: Desktop;
  readonly #gateway: Gateway;
  #lease: Lease | null = null;
  /** The launch of the gateway that lends the address; null when it no longer does. */
  #lender: string | null = null;
  #timer = 0;

  constructor(artifact: Artifact, session: string, desktop: Desktop, gateway: Gateway) {
    this.artifact = artifact;
    this.#session = session;
    this.#desktop = desktop;
    this.#gateway = gateway;
  }

  /** Whether the page is kept from the network. The user chooses that, and the gateway has the last word. */
  get isOffline(): boolean {
    return this.#lease?.effective_mode === "offline";
  }

  /** Whether the address has ended. The page stays for a user who works in it, until it loads something. */
  get hasEnded(): boolean {
    const { instanceId, status } = this.#gateway.connection ?? {};
    return this.#lease !== null && status === "ready" && instanceId !== this.#lender;
  }

  /** Whether this is a page of the artifact. */
  has(url: string): boolean {
    return this.#lease !== null && url.startsWith(`${this.#lease.preview_origin}/`);
  }

  /** Borrows an address, and answers what the desktop needs to open it. */
  async begin(): Promise<object> {
    this.end();
    const { workbenchPreviewMode: mode } = await this.#desktop.call<{ workbenchPreviewMode: string }>(
      "getDesktopPreferences",
    );
    const lease = await this.#ask<Lease>("create", { artifactId: this.artifact.id, mode });
    this.#lease = lease;
    this.#lender = this.#gateway.connection?.instanceId ?? null;
    this.#renewAfterHalf(lease.expires_at);
    return {
      launchUrl: lease.launch_url,
      expectedOrigin: lease.preview_origin,
      scopeId: this.#session,
      mode: lease.effective_mode,
    };
  }

  /** What an agent does while the user looks on: saves a file, here with other colours. */
  async workOnIt(): Promise<void> {
    const hue = Math.floor(Math.random() * 360);
    const style = `body { font: 17px/1.5 system-ui, sans-serif; margin: 2rem; background: hsl(${hue} 45% 92%); color: hsl(${hue} 50% 18%); }
td, th { padding: 0.3rem 1rem 0.3rem 0; text-align: left; }
`;
    await this.#gateway.ask("PUT", `/api/companion/artifacts/${this.artifact.id}/style.css`, style);
  }

  /** Gives the address back. */
  end(): void {
    clearTimeout(this.#timer);
    const lease = this.#lease;
    this.#lease = null;
    // A lease that can't be given back ends by itself.
    if (lease) this.#ask("revoke", { leaseId: lease.lease_id }).catch(() => {});
  }

  #renewAfterHalf(expiresAt: string): void {
    const left = Date.parse(expiresAt) - Date.now();
    this.#timer = window.setTimeout(() => void this.#renew(), left / 2);
  }

  /** When this fails, the desktop tells when the lease has expired, and the workbench takes a new one. */
  async #renew(): Promise<void> {
    const lease = this.#lease;
    if (!lease) return;
    const renewed = await this.#ask<Lease>("renew", { leaseId: lease.lease_id }).catch(() => null);
    if (this.#lease !== lease) return;
    if (renewed) return this.#renewAfterHalf(renewed.expires_at);
    this.#lender = null;
    this.#desktop.changed();
  }

  async #ask<T>(what: "create" | "renew" | "revoke", more: object): Promise<T> {
    const authToken = this.#gateway.connection?.authToken ?? "";
    const request = { version: 1, scopeId: this.#session, authToken, ...more };
    const operation = `${what}ArtifactPreviewLease`;
    const answer = await this.#desktop.call<Answer<T>>(operation, request);
    if (!answer.ok) throw new Error(answer.message);
    return answer.payload;
  }
}
