/** The service's own pages about the account, as far as the last confirmation named them. */
import { AccountError } from "./account-error.ts";
import type { CindervaultAccount } from "./cindervault-account.ts";
import { requiredRecord } from "./response-checks.ts";

const LINKS = ["account", "usage", "recharge"] as const;
export type AccountLinks = Readonly<Partial<Record<(typeof LINKS)[number], string>>>;

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it keeps out.
const ADDRESS = /^(?:\/(?!\/)|https:\/\/)[^\\\u0000- \u007f]*$/;

/** Takes only pages of the service itself. */
export function readLinks(value: unknown, origin: string): AccountLinks {
  const links = requiredRecord(value);
  return Object.fromEntries(
    LINKS.flatMap((name) => {
      const text = links[name];
      if (typeof text !== "string" || text.length > 2048 || !ADDRESS.test(text)) return [];
      const url = URL.canParse(text, origin) ? new URL(text, origin) : null;
      return url?.origin === origin && !url.username && !url.password ? [[name, url.href]] : [];
    }),
  );
}

export async function openLink(account: CindervaultAccount, link: unknown): Promise<void> {
  account.assertOpen();
  const { deps, links } = account;
  const name = LINKS.find((known) => known === link);
  const address = name && links[name];
  if (!address) throw new AccountError("ACCOUNT_LINK_UNAVAILABLE");
  await deps.openExternal(address);
}
