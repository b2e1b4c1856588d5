import type { ExitState } from "./exit-state.ts";
import type { DesktopProfiles } from "./profile-paths.ts";

/** What an operation notes when it begins, to ask after every wait whether it may still act. */
export interface OpenAuthority {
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
    return { revision: this.#revision, profileKey: this.#profiles.activeKey };
  }

  isCurrent(authority: OpenAuthority): boolean {
    return (
      !this.#exit.isQuitting &&
      authority.revision === this.#revision &&
      authority.profileKey === this.#profiles.activeKey
    );
  }
}
