import { randomBytes } from "node:crypto";
import { type BigIntStats, closeSync, fstatSync, lstatSync, openSync, unlinkSync } from "node:fs";
import { join } from "node:path";
import type { Clock } from "../../core/clock.ts";
import { activationFolder } from "../../core/departure.ts";

const ACTIVATION_TTL_MS = 5000;
const MAX_OWNED_ACKNOWLEDGEMENTS = 32;
/** How far behind the clock a file system may stamp a new file. */
const FILE_TIME_GRAIN_MS = 2000;

/** What a second launch sends with its lock request, to learn that a window really came up. */
export interface DesktopActivationRequest {
  readonly version: 1;
  readonly nonce: string;
  readonly expiresAt: number;
}

export function createDesktopActivationRequest(clock: Clock): DesktopActivationRequest {
  return {
    version: 1,
    nonce: randomBytes(16).toString("hex"),
    expiresAt: Math.floor(clock.wall()) + ACTIVATION_TTL_MS,
  };
}

function parseRequest(value: unknown): DesktopActivationRequest | null {
  if (typeof value !== "object" || value === null) return null;
  const { version, nonce, expiresAt } = value as Readonly<Record<string, unknown>>;
  const isNonce = typeof nonce === "string" && /^[0-9a-f]{32}$/.test(nonce);
  if (version !== 1 || !isNonce || typeof expiresAt !== "number" || !Number.isSafeInteger(expiresAt)) {
    return null;
  }
  return { version, nonce, expiresAt };
}

/** Only the nonce comes from another process, and `parseRequest` has checked it. */
function receiptPath(userDataDir: string, { nonce }: DesktopActivationRequest, isCreating = false): string {
  return join(activationFolder(userDataDir, isCreating), `${nonce}.ack`);
}

function readReceipt(path: string): BigIntStats | null {
  const status = lstatSync(path, { bigint: true });
  return status.isFile() && status.nlink === 1n && status.size === 0n ? status : null;
}

/** Whether the running instance has shown a window for this request. Never fails. */
export function hasDesktopActivationAcknowledgement(
  userDataDir: string,
  request: DesktopActivationRequest,
  clock: Clock,
): boolean {
  try {
    if (!parseRequest(request) || clock.wall() > request.expiresAt) return false;
    const receipt = readReceipt(receiptPath(userDataDir, request));
    const createdAt = request.expiresAt - ACTIVATION_TTL_MS;
    return receipt !== null && Number(receipt.mtimeMs) >= createdAt - FILE_TIME_GRAIN_MS;
  } catch {
    return false;
  }
}

/** Removes the request's receipt. Never fails. */
export function disposeDesktopActivationRequest(
  userDataDir: string,
  request: DesktopActivationRequest,
): void {
  try {
    const path = receiptPath(userDataDir, request);
    if (readReceipt(path)) unlinkSync(path);
  } catch {
    // There is no receipt, or its folder is not ours.
  }
}

interface OwnedReceipt {
  readonly identity: BigIntStats;
  readonly stopTimer: () => void;
}

/** The running instance's side: writes receipts, and removes those that no launch has fetched. */
export class ActivationReceipts {
  readonly #clock: Clock;
  readonly #owned = new Map<string, OwnedReceipt>();

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  /** Answers whether a receipt was written for the request in the data of a lock request. Never fails. */
  acknowledgeDesktopActivation(userDataDir: string, additionalData: unknown): boolean {
    try {
      const data = (additionalData ?? {}) as { readonly desktopActivation?: unknown };
      const request = parseRequest(data.desktopActivation);
      const remaining = request ? request.expiresAt - this.#clock.wall() : -1;
      if (!request || remaining < 0 || remaining > ACTIVATION_TTL_MS) return false;
      if (this.#owned.size >= MAX_OWNED_ACKNOWLEDGEMENTS) return false;
      const path = receiptPath(userDataDir, request, true);
      const identity = createReceipt(path);
      if (!isStillOurs(path, identity)) return false;
      const stopTimer = this.#clock.after(Math.max(1, remaining + 1000), () => this.#remove(path));
      this.#owned.set(path, { identity, stopTimer });
      return true;
    } catch {
      return false;
    }
  }

  clearDesktopActivationAcknowledgements(): void {
    for (const path of [...this.#owned.keys()]) this.#remove(path);
  }

  #remove(path: string): void {
    const receipt = this.#owned.get(path);
    this.#owned.delete(path);
    receipt?.stopTimer();
    try {
      if (receipt && isStillOurs(path, receipt.identity)) unlinkSync(path);
    } catch {
      // The launch that asked has removed it already.
    }
  }
}

/** Fails when the name is taken, by a link too: the same request yields one receipt. */
function createReceipt(path: string): BigIntStats {
  const file = openSync(path, "wx", 0o600);
  try {
    return fstatSync(file, { bigint: true });
  } finally {
    closeSync(file);
  }
}

function isStillOurs(path: string, identity: BigIntStats): boolean {
  const now = readReceipt(path);
  return now?.dev === identity.dev && now.ino === identity.ino && now.mtimeNs === identity.mtimeNs;
}
