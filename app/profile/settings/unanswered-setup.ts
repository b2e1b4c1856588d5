import { rm } from "node:fs/promises";
import { join } from "node:path";
import { atomicWriteFile } from "../../core/atomic-write-file.ts";
import type { DesktopProfiles } from "../../core/profile-paths.ts";
import { recordOf } from "../../core/record.ts";
import { chosenFolders } from "../config-toml/chosen-folders.ts";
import type { InheritedSettings } from "../config-toml/config-toml.ts";
import { type PrivacyRefusal, refusalsOf } from "../config-toml/privacy-refusals.ts";
import { readOptionalDesktopText } from "../read-optional-text.ts";

/**
 * The set-up of a new profile, or after a reset, that its user has neither saved nor declined: what the new `config.toml`
 * takes over from the settings before it.
 */
export type UnansweredSetup = InheritedSettings;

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
    const text = await readOptionalDesktopText(this.#path).catch(() => "");
    return text === null ? null : parseSetup(text);
  }

  /** Has the new `config.toml` refuse these too. */
  async addRefusals(refusals: readonly PrivacyRefusal[]): Promise<void> {
    if (refusals.length === 0) return;
    const setup = await this.read();
    await this.write({ ...setup, refusals: refusalsOf(refusals, setup?.refusals) });
  }

  async write(setup: UnansweredSetup | null): Promise<void> {
    const text = `${JSON.stringify({ version: 1, ...setup })}\n`;
    if (setup) await atomicWriteFile(this.#path, text, 0o600);
    else await rm(this.#path, { force: true });
  }
}

/** That the file exists says enough, also when its text is damaged. */
function parseSetup(text: string): UnansweredSetup {
  try {
    const setup = recordOf(JSON.parse(text)) ?? {};
    return { refusals: refusalsOf(setup.refusals), ...chosenFolders(setup) };
  } catch {
    return { refusals: [] };
  }
}
