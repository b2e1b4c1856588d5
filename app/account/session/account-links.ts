import { requiredRecord } from "../response-checks.ts";

const LINKS = ["account", "usage", "recharge"] as const;

export type AccountLinks = Readonly<Partial<Record<(typeof LINKS)[number], string>>>;

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it keeps out.
const ADDRESS = /^(?:\/(?!\/)|https:\/\/)[^\\\u0000- \u007f]*$/;

/** The service's pages about the account that a user can open. */
export function isAccountLink(value: unknown): value is keyof AccountLinks {
  return LINKS.some((name) => name === value);
}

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
