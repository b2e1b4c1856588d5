import type { Clock } from "../../core/clock.ts";
import type { ArtifactPreviewLeaseResult } from "./artifact-preview-lease-contract.ts";
import { INVALID_RESPONSE, type LeaseAnswer, type LeaseExchange } from "./artifact-preview-lease-exchange.ts";

const MAX_REVOCATION_RETRY_DELAY_MS = 60_000;

export const LEASE_NOT_FOUND: ArtifactPreviewLeaseResult = {
  ok: false,
  status: 404,
  code: "BROKER_LEASE_NOT_FOUND",
  message: "The Desktop preview lease is unavailable.",
};

/** What it takes to end a lease at the gateway. */
export interface RevocableLease {
  readonly leaseId: string;
  readonly gatewayOrigin: string;
  readonly scopeId: string;
  readonly authToken: string | null;
}

interface PendingRevocation extends RevocableLease {
  authToken: string | null;
  failures: number;
  /** When to try again by itself; infinity when there is no use in it. */
  retryAtMs: number;
  attempt: Promise<ArtifactPreviewLeaseResult> | null;
}

export interface PreviewLeaseRevocationsDeps {
  readonly clock: Clock;
  readonly exchange: Pick<LeaseExchange, "ask">;
  ownedGatewayOrigin(): string | null;
}

/**
 * Ends leases at the gateway, and goes on trying in the background, one request at a time, until the gateway says that a lease
 * is gone or is gone itself.
 */
export class PreviewLeaseRevocations {
  readonly #deps: PreviewLeaseRevocationsDeps;
  readonly #pending = new Map<string, PendingRevocation>();
  /** The life of the gateway that the leases are from. */
  #epoch = 0;
  #stopClock: () => void = () => {};
  /** The background work that runs right now. */
  #round: object | null = null;

  constructor(deps: PreviewLeaseRevocationsDeps) {
    this.#deps = deps;
  }

  get epoch(): number {
    return this.#epoch;
  }

  /**
   * Ends a lease; answers how the first attempt went. One that was asked for in an earlier epoch gets this attempt, but no
   * others: the gateway that knew it has ended.
   */
  queue(lease: RevocableLease, epoch = this.#epoch): Promise<ArtifactPreviewLeaseResult> {
    const entry = pendingRevocation(lease);
    if (epoch === this.#epoch) this.#pending.set(lease.leaseId, entry);
    return this.#attempt(entry);
  }

  /** Tries again now; null when no such lease waits for its end. */
  again(
    leaseId: string,
    scopeId: string,
    authToken: string | null,
  ): Promise<ArtifactPreviewLeaseResult> | null {
    const entry = this.#pending.get(leaseId);
    if (entry?.scopeId !== scopeId || entry.gatewayOrigin !== this.#deps.ownedGatewayOrigin()) return null;
    if (!entry.attempt && authToken !== null) entry.authToken = authToken;
    return this.#attempt(entry);
  }

  /** Forgets them all, without a request. */
  clear(): void {
    this.#epoch += 1;
    this.#pending.clear();
    this.#stopClock();
    this.#round = null;
  }

  /** Forgets them all, and tries each a last time, together with these. */
  async finish(leases: readonly RevocableLease[]): Promise<void> {
    const last = [...this.#pending.values(), ...leases.map(pendingRevocation)];
    this.clear();
    await Promise.all(last.map((entry) => this.#attempt(entry)));
  }

  #attempt(entry: PendingRevocation): Promise<ArtifactPreviewLeaseResult> {
    entry.attempt ??= this.#revoke(entry).finally(() => {
      entry.attempt = null;
      this.#schedule();
    });
    return entry.attempt;
  }

  async #revoke(entry: PendingRevocation): Promise<ArtifactPreviewLeaseResult> {
    const { authToken, gatewayOrigin, leaseId, scopeId } = entry;
    const isStored = () => this.#pending.get(leaseId) === entry;
    if (gatewayOrigin !== this.#deps.ownedGatewayOrigin()) {
      if (isStored()) this.#pending.delete(leaseId);
      return LEASE_NOT_FOUND;
    }
    const path = ["artifact-preview-leases", leaseId];
    const answer = await this.#deps.exchange.ask({
      gatewayOrigin,
      method: "DELETE",
      path,
      scopeId,
      authToken,
    });
    const outcome = answer.ok && answer.status !== 204 ? INVALID_RESPONSE : answer;
    if (isStored()) this.#judge(entry, outcome);
    return outcome.ok ? { ok: true, status: outcome.status } : outcome;
  }

  #judge(entry: PendingRevocation, { ok, status }: LeaseAnswer): void {
    entry.retryAtMs = Number.POSITIVE_INFINITY;
    if (ok || status === 404 || status === 410) {
      this.#pending.delete(entry.leaseId);
    } else if (status >= 500 || [401, 403, 408, 429].includes(status)) {
      entry.failures += 1;
      const isUnwelcome = status === 401 || status === 403;
      const backOff = isUnwelcome ? Number.POSITIVE_INFINITY : 1000 * 2 ** (entry.failures - 1);
      const delay = Math.min(backOff, MAX_REVOCATION_RETRY_DELAY_MS) * (0.8 + 0.2 * Math.random());
      entry.retryAtMs = this.#deps.clock.monotonic() + delay;
    }
    // Any other refusal proves nothing about the lease, and the same request would only meet it again.
  }

  #schedule(): void {
    this.#stopClock();
    if (this.#round) return;
    const origin = this.#deps.ownedGatewayOrigin();
    for (const [id, { gatewayOrigin }] of this.#pending)
      if (gatewayOrigin !== origin) this.#pending.delete(id);
    const next = this.#next();
    if (!next) return;
    const { clock } = this.#deps;
    this.#stopClock = clock.after(Math.max(0, next.retryAtMs - clock.monotonic()), () => this.#retry());
  }

  async #retry(): Promise<void> {
    const round = {};
    this.#round = round;
    for (
      let next = this.#next();
      next && next.retryAtMs <= this.#deps.clock.monotonic();
      next = this.#next()
    ) {
      await this.#attempt(next);
      if (this.#round !== round) return;
    }
    this.#round = null;
    this.#schedule();
  }

  /** The one that is due first. */
  #next(): PendingRevocation | null {
    const waiting = [...this.#pending.values()].filter(
      ({ attempt, retryAtMs }) => !attempt && Number.isFinite(retryAtMs),
    );
    return waiting.reduce<PendingRevocation | null>(
      (first, entry) => (first && first.retryAtMs <= entry.retryAtMs ? first : entry),
      null,
    );
  }
}

function pendingRevocation({
  authToken,
  gatewayOrigin,
  leaseId,
  scopeId,
}: RevocableLease): PendingRevocation {
  const retryAtMs = Number.POSITIVE_INFINITY;
  return { leaseId, gatewayOrigin, scopeId, authToken, failures: 0, retryAtMs, attempt: null };
}
