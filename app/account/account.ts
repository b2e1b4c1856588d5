import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Ground } from "../core/ground.ts";
import { recordOf } from "../core/record.ts";
import type { Platform } from "../platform/platform.ts";
import { accountHandlers } from "./account-operations.ts";
import { resolveAccountOrigin } from "./account-origin.ts";
import { DesktopAccounts, type DesktopAccountsDeps } from "./desktop-accounts.ts";

export type AccountNeighbours = Pick<DesktopAccountsDeps, "activateMainWindow" | "sendState">;

/**
 * The user's account at the maker's service. Fails when the service's address is not valid: the application then doesn't start.
 *
 * One account is a `CindervaultAccount`, which shows what it is made of. What happens to it is in these folders, each of which
 * may use those below it:
 * - `sign-in`: the question in the user's browser, and the session that comes of it
 * - `models`: whose models the agent uses, and the proxy that lends it those of the account without their key
 * - `session`: how it is kept usable, checked and ended; with the wallet and the key that it gives access to
 * - `service`: the way to the account service
 * - `record`: what is on disk, how it is encrypted, and in which order it gets there
 */
export function createAccounts(ground: Ground, platform: Platform, neighbours: AccountNeighbours) {
  const { application, environment, leaving } = ground;
  const origin = resolveAccountOrigin(
    packagedOrigin(application.appDir),
    environment.PELLOWMARSH_CINDERVAULT_ORIGIN,
  );
  const accounts = new DesktopAccounts({ ...ground, ...platform, ...neighbours, origin });
  leaving.join({
    id: "accounts",
    // A sign-in that is not saved yet would be lost.
    mustDrain: () => accounts.entries.size > 0,
    drain: ({ gatewaysSettled }) => accounts.close(gatewaysSettled),
  });
  return {
    accounts,
    /** Where the user gets an account. */
    registerUrl: new URL("/register", origin).href,
    handlers: accountHandlers({ ...ground, ...platform, accounts }),
  };
}

/** What the package was built with: an application that was started from a file manager has no variables. */
function packagedOrigin(appDir: string): unknown {
  let manifest: string;
  try {
    manifest = readFileSync(join(appDir, "package.json"), "utf8");
  } catch {
    return undefined;
  }
  return recordOf(JSON.parse(manifest))?.pellowmarshCindervaultOrigin;
}
