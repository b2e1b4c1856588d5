import { AccountError } from "./account-error.ts";

/** Whether the account may begin anything new. Several can keep it still at a time; its end is for good. */
export class AccountAdmission {
  readonly #holders = new Set<symbol>();
  #isEnded = false;

  get isClosed(): boolean {
    return this.#isEnded || this.#holders.size > 0;
  }

  get isEnded(): boolean {
    return this.#isEnded;
  }

  assertOpen(): void {
    if (this.isClosed) throw new AccountError("ACCOUNT_CLOSING");
  }

  /** Answers what gives back this one hold. */
  hold(): () => void {
    if (this.#isEnded) throw new AccountError("ACCOUNT_CLOSING");
    const holder = Symbol();
    this.#holders.add(holder);
    return () => this.#holders.delete(holder);
  }

  end(): void {
    this.#isEnded = true;
  }
}
