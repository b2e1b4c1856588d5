import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Ground } from "../core/ground.ts";
import { recordOf } from "../core/record.ts";
import { accountHandlers } from "./account-operations.ts";
import { resolveAccountOrigin } from "./account-origin.ts";
import type { DesktopAccountState } from "./account-state.ts";
import { DesktopAccounts } from "./desktop-accounts.ts";

export interface AccountNeighbours {
  /** Tells the windows. */
  sendState(state: DesktopAccountState): void;
}

/** The user's account at the maker's service. Fails when the service's address is none: the application then doesn't start. */
export function createAccounts(ground: Ground, neighbours: AccountNeighbours) {
  const { application, environment, exit, leaving, profiles } = ground;
  const origin = resolveAccountOrigin(
    packagedOrigin(application.appDir),
    environment.PELLOWMARSH_CINDERVAULT_ORIGIN,
  );
  const accounts = new DesktopAccounts({ ...neighbours, origin, exit, profiles });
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
    handlers: accountHandlers(accounts),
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
