import { DEFAULT_CINDERVAULT_ORIGIN } from "../profile/catalogs/provider-catalog.ts";
import { AccountError } from "./account-error.ts";

/** Reads the account service's address: https, and nothing after the host. */
export function accountOrigin(text: string): string {
  const url = new URL(text);
  const isBare = url.href === `${url.origin}/`;
  if (url.protocol !== "https:" || !isBare) throw new AccountError("INVALID_ACCOUNT_ORIGIN");
  return url.origin;
}

/** Where this application's accounts live: the environment wins over the package, and the package over the default. */
export function resolveAccountOrigin(packaged: unknown, override: string | undefined): string {
  const chosen = override || (packaged ?? "") || DEFAULT_CINDERVAULT_ORIGIN;
  if (typeof chosen !== "string") throw new Error("Invalid packaged Cindervault origin");
  return accountOrigin(chosen);
}
