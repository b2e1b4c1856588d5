import { createHash } from "node:crypto";
import { join } from "node:path";
import type { ExitState } from "../core/exit-state.ts";
import type { DesktopProfiles } from "../core/profile-paths.ts";
import { AccountError } from "./account-error.ts";
import type { DesktopAccountState } from "./account-state.ts";
import { CindervaultAccount } from "./cindervault-account.ts";
import { CindervaultModelProxy } from "./cindervault-model-proxy.ts";

/** An account and the way to its models. */
export interface DesktopAccountEntry {
  readonly account: CindervaultAccount;
  readonly proxy: CindervaultModelProxy;
}

export interface DesktopAccountsDeps {
  readonly origin: string;
  readonly exit: Pick<ExitState, "isQuitting" | "updateApplying">;
  readonly profiles: Pick<DesktopProfiles, "home">;
  /** Tells the windows. */
  sendState(state: DesktopAccountState): void;
}

/** The accounts by profile and account service. Each is made at its first use. */
export class DesktopAccounts {
  readonly entries = new Map<string, DesktopAccountEntry>();
  readonly #deps: DesktopAccountsDeps;

  constructor(deps: DesktopAccountsDeps) {
    this.#deps = deps;
  }

  /** The active profile's account. */
  desktopAccount(): DesktopAccountEntry {
    const { origin, profiles } = this.#deps;
    const { home } = profiles;
    const identity = `${home}\0${origin}`;
    const existing = this.entries.get(identity);
    if (existing) return existing;
    this.assertStaying();
    const entry = this.#create(home);
    this.entries.set(identity, entry);
    return entry;
  }

  /** Fails while something goes on that needs the profile to itself. */
  assertStaying(): void {
    const { isQuitting, updateApplying } = this.#deps.exit;
    if (isQuitting || updateApplying) throw new AccountError("ACCOUNT_CLOSING");
  }

  #create(home: string): DesktopAccountEntry {
    const { origin, profiles, sendState } = this.#deps;
    const folder = createHash("sha256").update(origin).digest("hex").slice(0, 16);
    const isActive = () => profiles.home === home;
    const account: CindervaultAccount = new CindervaultAccount({
      origin,
      directory: join(home, "desktop-account", folder),
      onState: (state) => isActive() && sendState(state),
      onInvalidate: () => proxy.invalidate(),
    });
    const proxy = new CindervaultModelProxy(account);
    return { account, proxy };
  }

  /** Fails when one account could not be closed, but only after all others were. */
  async close(gatewaysSettled: Promise<unknown>): Promise<void> {
    const closed = await Promise.allSettled(
      [...this.entries.values()].flatMap(({ account, proxy }) => [
        account.close(),
        // A gateway that drains still reads its status through the proxy, and may not release the profile without it.
        gatewaysSettled.then(() => proxy.close()),
      ]),
    );
    for (const outcome of closed) if (outcome.status === "rejected") throw outcome.reason;
  }
}
