import { rm } from "node:fs/promises";
import { join } from "node:path";
import { atomicWriteFile } from "../core/atomic-write-file.ts";
import type { DesktopProfiles } from "../core/profile-paths.ts";
import { pathExists } from "./path-checks.ts";

/** The set-up of a new profile that its user has neither saved nor declined. */
export interface UnansweredSetup {
  readonly version: 1;
}

/**
 * Keeps in a file that the user is still to be asked: an application that ends while it asks would otherwise find a profile that
 * looks like a declined one, and never ask again. It counts only while no credential is saved.
 */
export class UnansweredSetupFile {
  readonly #profiles: Pick<DesktopProfiles, "userDataDir">;

  constructor(profiles: Pick<DesktopProfiles, "userDataDir">) {
    this.#profiles = profiles;
  }

  get #path(): string {
    return join(this.#profiles.userDataDir, "desktop-setup-unanswered.json");
  }

  /** Null when nothing waits for an answer. */
  async read(): Promise<UnansweredSetup | null> {
    return (await pathExists(this.#path)) ? { version: 1 } : null;
  }

  async write(setup: UnansweredSetup | null): Promise<void> {
    if (setup) await atomicWriteFile(this.#path, `${JSON.stringify(setup)}\n`, 0o600);
    else await rm(this.#path, { force: true });
  }
}
