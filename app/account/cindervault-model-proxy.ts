import type { AccountRuntimeState } from "./model-access.ts";

export const ACCOUNT_BRIDGE_URL_ENV = "PELLOWMARSH_DESKTOP_ACCOUNT_URL";
export const ACCOUNT_BRIDGE_TOKEN_ENV = "PELLOWMARSH_DESKTOP_ACCOUNT_TOKEN";

/** The address and token of the model proxy, for the environment of the owned gateway and of nobody else. */
export type AccountBridgeEnvironment = Readonly<
  Partial<Record<typeof ACCOUNT_BRIDGE_URL_ENV | typeof ACCOUNT_BRIDGE_TOKEN_ENV, string>>
>;

/** What the proxy needs of its account. All of it fails with an `AccountError`. */
export interface ProxiedAccount {
  /** The only place to which requests go. */
  readonly origin: string;
  runtimeState(): Promise<AccountRuntimeState>;
  /** The managed key's secret for the lease. */
  modelCredential(lease: string): Promise<string>;
  recordVideoJob(id: unknown, lease: string): Promise<void>;
  ownsVideoJob(id: string): boolean;
  /** Gets a new key, because the service does not take this one any more. Never fails. */
  modelKeyRejected(): Promise<void>;
}

/** Lets the gateway use the account's models without the key. It is not built yet: the gateway gets no address. */
export class CindervaultModelProxy {
  readonly account: ProxiedAccount;

  constructor(account: ProxiedAccount) {
    this.account = account;
  }

  async start(): Promise<AccountBridgeEnvironment> {
    return {};
  }

  /** Cuts every request that is under way: the account's key may not be used any more. */
  invalidate(): void {}

  async close(): Promise<void> {}
}
