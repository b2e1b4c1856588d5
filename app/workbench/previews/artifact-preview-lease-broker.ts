import type { Clock } from "../../core/clock.ts";
import { messageOf } from "../../core/message-of.ts";
import type { ArtifactPreviewPayload } from "../native-workbench-surface-contract.ts";
import {
  type ArtifactPreviewLease,
  type ArtifactPreviewLeaseCreateRequest,
  type ArtifactPreviewLeaseFailure,
  type ArtifactPreviewLeaseResult,
  leaseIdOf,
  ownedGatewayOrigin,
  parseArtifactPreviewLease,
  parseArtifactPreviewLeaseControlRequest,
  parseArtifactPreviewLeaseCreateRequest,
  parseArtifactPreviewLeaseRenewal,
} from "./artifact-preview-lease-contract.ts";
import {
  DEFAULT_REQUEST_TIMEOUT_MS,
  INVALID_RESPONSE,
  type LeaseAnswer,
  LeaseExchange,
} from "./artifact-preview-lease-exchange.ts";
import {
  LEASE_NOT_FOUND,
  PreviewLeaseRevocations,
  type RevocableLease,
} from "./preview-lease-revocations.ts";

export interface ArtifactPreviewLeaseBrokerOptions {
  /** The address of our own gateway while that is ready, else null. */
  getOwnedGatewayUrl(): string | null;
  readonly clock: Clock;
  readonly fetch?: typeof fetch;
}

interface IssuedLease extends RevocableLease, ArtifactPreviewPayload {
  readonly artifactId: string;
  expiresAtMs: number;
}

/**
 * Gets leases for artifact previews from the gateway, for the Control UI, and keeps them: a surface may only show what was
 * leased here. A lease ends here before anybody asks the gateway to end it, so that its address is good for nothing from that
 * moment on, however the request fares. No operation rejects.
 */
export class ArtifactPreviewLeaseBroker {
  readonly #getOwnedGatewayUrl: () => string | null;
  readonly #clock: Clock;
  readonly #exchange: LeaseExchange;
  readonly #revocations: PreviewLeaseRevocations;
  readonly #issued = new Map<string, IssuedLease>();
  readonly #creating = new Set<Promise<unknown>>();
  /**
   * Goes up when the page that asks for leases has gone, or the gateway that grants them. A lease that was asked for before
   * belongs to nobody.
   */
  #generation = 0;
  #shutdown: Promise<void> | null = null;

  constructor({ clock, fetch = globalThis.fetch, getOwnedGatewayUrl }: ArtifactPreviewLeaseBrokerOptions) {
    this.#getOwnedGatewayUrl = getOwnedGatewayUrl;
    this.#clock = clock;
    this.#exchange = new LeaseExchange({ clock, fetch });
    this.#revocations = new PreviewLeaseRevocations({
      clock,
      exchange: this.#exchange,
      ownedGatewayOrigin: () => this.#gatewayOrigin,
    });
  }

  async create(value: unknown): Promise<ArtifactPreviewLeaseResult> {
    if (this.#shutdown) return SHUTTING_DOWN;
    const creation = this.#create(value);
    this.#creating.add(creation);
    try {
      return await creation;
    } finally {
      this.#creating.delete(creation);
    }
  }

  async renew(value: unknown): Promise<ArtifactPreviewLeaseResult> {
    if (this.#shutdown) return SHUTTING_DOWN;
    const request = read(parseArtifactPreviewLeaseControlRequest, value);
    if ("ok" in request) return request;
    const { authToken, leaseId, scopeId } = request;
    const lease = this.#current(leaseId, scopeId);
    if (!lease) return LEASE_NOT_FOUND;
    const answer = await this.#exchange.ask({
      gatewayOrigin: lease.gatewayOrigin,
      method: "POST",
      path: ["artifact-preview-leases", leaseId, "renew"],
      scopeId,
      authToken,
    });
    if (this.#shutdown) return SHUTTING_DOWN;
    if (!answer.ok) {
      if (answer.status === 404 || answer.status === 410) this.#forget(lease);
      return answer;
    }
    const renewal = readAnswer(answer, 200, (body) => parseArtifactPreviewLeaseRenewal(body, leaseId));
    if (!renewal) return INVALID_RESPONSE;
    const expiresAtMs = Date.parse(renewal.expires_at);
    if (expiresAtMs <= this.#clock.wall()) {
      this.#forget(lease);
      return EXPIRED;
    }
    lease.expiresAtMs = expiresAtMs;
    return { ok: true, status: 200, payload: renewal };
  }

  async revoke(value: unknown): Promise<ArtifactPreviewLeaseResult> {
    const request = read(parseArtifactPreviewLeaseControlRequest, value);
    if ("ok" in request) return request;
    const { authToken, leaseId, scopeId } = request;
    const lease = this.#current(leaseId, scopeId);
    if (!lease) return (await this.#revocations.again(leaseId, scopeId, authToken)) ?? LEASE_NOT_FOUND;
    this.#forget(lease);
    return this.#revocations.queue({ ...lease, authToken: authToken ?? lease.authToken });
  }

  /** Whether this process has obtained the very lease that a surface wants to show. */
  authorizesSurface(grant: ArtifactPreviewPayload): boolean {
    return this.resolveSurfaceArtifactId(grant) !== null;
  }

  /** The artifact behind a preview, which no page can claim to be another one. */
  resolveSurfaceArtifactId({
    expectedOrigin,
    launchUrl,
    mode,
    scopeId,
  }: ArtifactPreviewPayload): string | null {
    if (this.#gatewayOrigin === null) return null;
    for (const lease of [...this.#issued.values()]) {
      if (!this.#isGood(lease)) this.#forget(lease);
      else if (
        lease.launchUrl === launchUrl &&
        lease.expectedOrigin === expectedOrigin &&
        lease.scopeId === scopeId &&
        lease.mode === mode
      ) {
        return lease.artifactId;
      }
    }
    return null;
  }

  /** Ends every lease of a page that has gone. What its successor asks for meanwhile is left alone. */
  async revokeAll(): Promise<void> {
    this.#generation += 1;
    const creating = [...this.#creating];
    const leases = [...this.#issued.values()];
    this.#issued.clear();
    await Promise.all([...leases.map((lease) => this.#revocations.queue(lease)), ...creating]);
  }

  /** The gateway has ended, and all leases with it: there is nobody to ask. */
  clear(): void {
    this.#generation += 1;
    this.#issued.clear();
    this.#revocations.clear();
  }

  /** Ends every lease and then the broker itself, within the time of one request. */
  shutdown({ signal }: { readonly signal?: AbortSignal } = {}): Promise<void> {
    this.#shutdown ??= this.#finish(signal);
    return this.#shutdown;
  }

  async #finish(signal: AbortSignal | undefined): Promise<void> {
    const end = () => this.#exchange.end();
    const stopClock = this.#clock.after(DEFAULT_REQUEST_TIMEOUT_MS, end);
    signal?.addEventListener("abort", end);
    if (signal?.aborted) end();
    const revoked = this.#revocations.finish([...this.#issued.values()]);
    const creating = [...this.#creating];
    this.clear();
    await Promise.all([revoked, ...creating]);
    stopClock();
    end();
  }

  async #create(value: unknown): Promise<ArtifactPreviewLeaseResult> {
    const generation = this.#generation;
    const { epoch } = this.#revocations;
    const request = read(parseArtifactPreviewLeaseCreateRequest, value);
    if ("ok" in request) return request;
    const gatewayOrigin = this.#gatewayOrigin;
    if (gatewayOrigin === null) return NO_GATEWAY;
    const { artifactId, authToken, mode, pagePath, scopeId, snapshot } = request;
    const access = { gatewayOrigin, scopeId, authToken };
    const answer = await this.#exchange.askForGood(
      {
        ...access,
        method: "POST",
        path: ["artifacts", artifactId, "preview-leases"],
        body: {
          version: 1,
          mode,
          client: "desktop",
          ...(pagePath !== null && { pagePath }),
          ...(snapshot && { snapshot }),
        },
      },
      (late) => this.#deleteLate(access, late),
    );
    if (!answer.ok) return answer;
    const lease = readAnswer(answer, 201, (body) => parseArtifactPreviewLease(body, mode));
    if (!lease) return INVALID_RESPONSE;

    const isRetired = this.#generation !== generation || this.#gatewayOrigin !== gatewayOrigin;
    const refusal = misses(lease, request) ?? (isRetired ? RETIRED : null);
    if (refusal) {
      await this.#revocations.queue({ ...access, leaseId: lease.lease_id }, epoch);
      return refusal;
    }
    const expiresAtMs = Date.parse(lease.expires_at);
    if (expiresAtMs <= this.#clock.wall()) return EXPIRED;
    this.#issued.set(lease.lease_id, {
      ...access,
      leaseId: lease.lease_id,
      artifactId,
      launchUrl: lease.launch_url,
      expectedOrigin: lease.preview_origin,
      mode: lease.effective_mode,
      expiresAtMs,
    });
    return { ok: true, status: 201, payload: lease };
  }

  /** Nobody knows of a lease that came after its time, so nobody else would end it. */
  #deleteLate(access: Omit<RevocableLease, "leaseId">, answer: LeaseAnswer): void {
    const leaseId = answer.ok && answer.status === 201 ? leaseIdOf(answer.body) : null;
    if (leaseId === null || access.gatewayOrigin !== this.#gatewayOrigin) return;
    this.#exchange.askAfterAll({ ...access, method: "DELETE", path: ["artifact-preview-leases", leaseId] });
  }

  get #gatewayOrigin(): string | null {
    return ownedGatewayOrigin(this.#getOwnedGatewayUrl());
  }

  #current(leaseId: string, scopeId: string): IssuedLease | null {
    const lease = this.#issued.get(leaseId);
    if (!lease) return null;
    if (lease.scopeId === scopeId && this.#isGood(lease)) return lease;
    this.#forget(lease);
    return null;
  }

  #isGood({ expiresAtMs, gatewayOrigin }: IssuedLease): boolean {
    return gatewayOrigin === this.#gatewayOrigin && expiresAtMs > this.#clock.wall();
  }

  #forget(lease: IssuedLease): void {
    if (this.#issued.get(lease.leaseId) === lease) this.#issued.delete(lease.leaseId);
  }
}

function refuse(status: number, code: string, message: string): ArtifactPreviewLeaseFailure {
  return { ok: false, status, code, message };
}

const SHUTTING_DOWN = refuse(
  503,
  "PREVIEW_BROKER_SHUTTING_DOWN",
  "The Desktop preview service is shutting down.",
);
const NO_GATEWAY = refuse(503, "OWNED_GATEWAY_UNAVAILABLE", "The Desktop-owned Gateway is unavailable.");
const RETIRED = refuse(409, "PREVIEW_LEASE_RETIRED", "The Desktop preview request was retired.");
const EXPIRED = refuse(502, "INVALID_RESPONSE", "The Gateway returned an expired preview lease.");
const NO_SNAPSHOT = refuse(
  409,
  "PREVIEW_SNAPSHOT_UNSUPPORTED",
  "The Gateway cannot open an immutable historical preview.",
);
const NO_PAGE = refuse(409, "PREVIEW_PAGE_UNSUPPORTED", "The Gateway cannot open this preview page.");

function read<T extends object>(
  parse: (value: unknown) => T,
  value: unknown,
): T | ArtifactPreviewLeaseFailure {
  try {
    return parse(value);
  } catch (error) {
    return refuse(400, "INVALID_REQUEST", messageOf(error));
  }
}

function readAnswer<T>(
  { body, status }: LeaseAnswer & { readonly ok: true },
  expectedStatus: number,
  parse: (body: unknown) => T,
): T | null {
  try {
    return status === expectedStatus ? parse(body) : null;
  } catch {
    return null;
  }
}

/** An older gateway grants what it knows, and leaves out what it does not. */
function misses(lease: ArtifactPreviewLease, { pagePath, snapshot }: ArtifactPreviewLeaseCreateRequest) {
  if (snapshot && (!lease.snapshot || lease.workingDocumentId !== undefined)) return NO_SNAPSHOT;
  if (pagePath === null) return null;
  const isThere = lease.page_path === pagePath && decodedPath(lease.launch_url) === `/${pagePath}`;
  return isThere ? null : NO_PAGE;
}

function decodedPath(url: string): string | null {
  try {
    return decodeURIComponent(new URL(url).pathname);
  } catch {
    return null;
  }
}
