import type { Handlers } from "../bridge/register.ts";
import type { Leaving } from "../core/leaving.ts";
import { DEFAULT_CINDERVAULT_ORIGIN } from "../profile/provider-catalog.ts";

/** A failure whose message is its code. */
export class AccountError extends Error {
  override readonly name = "AccountError";
}

/** The account service's origin: the environment wins over the package, and the package over the default. */
export function resolveAccountOrigin(packaged: unknown, override: string | undefined): string {
  const chosen = override ?? packaged ?? DEFAULT_CINDERVAULT_ORIGIN;
  const url = typeof chosen === "string" && URL.canParse(chosen) ? new URL(chosen) : null;
  if (url?.protocol !== "https:" || url.href !== `${url.origin}/`) {
    throw new Error("Invalid packaged Cindervault origin");
  }
  return url.origin;
}

/** The address and token of the model proxy for the gateway's environment. */
export type AccountBridgeEnvironment = Readonly<
  Partial<Record<"PELLOWMARSH_DESKTOP_ACCOUNT_URL" | "PELLOWMARSH_DESKTOP_ACCOUNT_TOKEN", string>>
>;

export interface DesktopAccountEntry {
  readonly account: { close(): Promise<void>; invalidatePrimaryActivation(): void };
  readonly proxy: { start(): Promise<AccountBridgeEnvironment>; close(): Promise<void> };
}

/** The accounts by profile and origin. Signing in is not there yet: no proxy runs, and the gateway gets no address. */
export class DesktopAccounts {
  readonly entries = new Map<string, DesktopAccountEntry>();

  desktopAccount(): DesktopAccountEntry {
    return {
      account: { close: async () => {}, invalidatePrimaryActivation: () => {} },
      proxy: { start: async () => ({}), close: async () => {} },
    };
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

  get handlers() {
    const refuse = () => {
      throw new AccountError("ACCOUNT_UNAVAILABLE");
    };
    return {
      getAccountState: refuse,
      accountAction: refuse,
      selectAccountSource: refuse,
      cancelAccountPrimaryActivation: refuse,
      selectAccountMediaSource: refuse,
      openAccountLink: refuse,
    } satisfies Partial<Handlers>;
  }
}

export function createAccounts({ leaving }: { readonly leaving: Leaving }): DesktopAccounts {
  const accounts = new DesktopAccounts();
  leaving.join({
    id: "accounts",
    // A sign-in that is not saved yet would be lost.
    mustDrain: () => accounts.entries.size > 0,
    drain: ({ gatewaysSettled }) => accounts.close(gatewaysSettled),
  });
  return accounts;
}
