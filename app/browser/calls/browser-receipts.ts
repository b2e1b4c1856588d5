import { DesktopBrowserError } from "../desktop-browser-error.ts";
import { type BrowserToolResult, imageSizeOf, withoutImage } from "./browser-tool-result.ts";
import { invalidRequest } from "./parse-browser-request.ts";

const MAX_RECEIPTS = 4096;
/** Pictures that are kept for calls that come again; a connection that broke is tried anew within seconds. */
const MAX_IMAGE_CHARACTERS = 64 * 1024 * 1024;

interface BrowserOperationReceipt {
  readonly hash: string;
  result: Promise<BrowserToolResult>;
}

/**
 * Remembers what came of every call that may have changed something. The same call sent again gets the same answer, and the
 * page is not touched twice. None is ever forgotten before the endpoint closes; only the pictures of the oldest ones are.
 */
export class BrowserReceipts {
  readonly #receipts = new Map<string, BrowserOperationReceipt>();
  /** Receipts that hold a picture, and its size, the oldest first. */
  readonly #images = new Map<BrowserOperationReceipt, number>();

  clear(): void {
    this.#receipts.clear();
    this.#images.clear();
  }

  /** `execute` begins before anybody else can ask for the same identity, and never fails. */
  once(
    [sessionKey, operationId]: readonly [sessionKey: string, operationId: string],
    hash: string,
    execute: () => Promise<BrowserToolResult>,
  ): Promise<BrowserToolResult> {
    const key = JSON.stringify([sessionKey, operationId]);
    const known = this.#receipts.get(key);
    if (known) {
      if (known.hash === hash) return known.result;
      throw invalidRequest("Operation identity already used with different arguments.");
    }
    if (this.#receipts.size >= MAX_RECEIPTS) {
      const message =
        "Browser operation receipt capacity reached. Existing operation receipts remain available.";
      const details = { outcome: "not_started", retryable: false, recovery: "stop" } as const;
      throw new DesktopBrowserError("RECEIPT_CAPACITY_REACHED", message, 409, details);
    }
    const receipt = { hash, result: execute() };
    this.#receipts.set(key, receipt);
    receipt.result.then((result) => this.#keepImage(receipt, result));
    return receipt.result;
  }

  #keepImage(receipt: BrowserOperationReceipt, result: BrowserToolResult): void {
    const size = imageSizeOf(result);
    if (size > 0) this.#images.set(receipt, size);
    let total = [...this.#images.values()].reduce((sum, each) => sum + each, 0);
    for (const [oldest, each] of this.#images) {
      if (total <= MAX_IMAGE_CHARACTERS) return;
      total -= each;
      this.#images.delete(oldest);
      oldest.result = oldest.result.then(withoutImage);
    }
  }
}
