import type { Authority } from "./authority.ts";
import type { ExitState } from "./exit-state.ts";
import type { DesktopProfiles } from "./profile-paths.ts";

/** The right to act for one request to open the application, and for the profile that was active then. */
export interface OpenAuthority extends Authority {
  readonly revision: number;
  readonly profileKey: string;
}

/** Counts the requests to open the application. A newer one takes the authority of everything that began before it. */
export class OpenFlowAuthority {
  readonly #exit: ExitState;
  readonly #profiles: Pick<DesktopProfiles, "activeKey">;
  #revision = 0;

  constructor(exit: ExitState, profiles: Pick<DesktopProfiles, "activeKey">) {
    this.#exit = exit;
    this.#profiles = profiles;
  }

  get revision(): number {
    return this.#revision;
  }

  /** Only a new request to open the application calls this. */
  advance(): number {
    this.#revision += 1;
    return this.#revision;
  }

  take(): OpenAuthority {
    const revision = this.#revision;
    const profileKey = this.#profiles.activeKey;
    const isCurrent = () =>
      !this.#exit.isQuitting && revision === this.#revision && profileKey === this.#profiles.activeKey;
    return { revision, profileKey, isCurrent };
  }
}
