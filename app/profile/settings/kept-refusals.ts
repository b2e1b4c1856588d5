import { isUtf8 } from "node:buffer";
import { existsSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { atomicWriteFile } from "../../core/atomic-write-file.ts";
import type { DesktopLocale } from "../../core/locale.ts";
import { readTextOnceFree } from "../../core/once-free.ts";
import type { DesktopProfiles } from "../../core/profile-paths.ts";
import { recordOf } from "../../core/record.ts";
import type { DesktopWriterAdmission } from "../../core/writer-admission.ts";
import {
  type PrivacyRefusal,
  recordedRefusals,
  refusalsIn,
  refusalsOf,
  withRefusals,
} from "../config-toml/privacy-refusals.ts";
import { replaceDesktopConfig } from "../config-toml/replace-config.ts";
import type { CredentialStore } from "../credential/credential-store.ts";
import { readOptionalDesktopText } from "../read-optional-text.ts";
import { KEPT_REFUSALS_FILE } from "../recovery/startup-preflight.ts";
import { settingsOfCredential } from "./settings-of-credential.ts";
import type { SettingsTransaction } from "./settings-transaction.ts";
import type { UnansweredSetupFile } from "./unanswered-setup.ts";

export interface KeptRefusalsDeps {
  readonly profiles: Pick<DesktopProfiles, "active" | "configPath" | "credentialPath" | "userDataDir">;
  readonly locale: Pick<DesktopLocale, "current">;
  readonly writers: Pick<DesktopWriterAdmission, "begin">;
  readonly credentials: Pick<CredentialStore, "loadDesktopCredential">;
  readonly transaction: Pick<
    SettingsTransaction,
    "applyDesktopSettingsPair" | "commitSettingsPair" | "preflightDesktopConfigWrite"
  >;
  readonly unansweredSetup: Pick<UnansweredSetupFile, "addRefusals" | "read">;
}

/**
 * Keeps the user's refusals when a repair or an import replaces the `config.toml` that holds them. They are noted in a file
 * before that, and carried over once the profile is whole again. If the process is killed in between, the next start finds the
 * note.
 */
export class KeptRefusals {
  readonly #deps: KeptRefusalsDeps;

  constructor(deps: KeptRefusalsDeps) {
    this.#deps = deps;
  }

  get #path(): string {
    return join(this.#deps.profiles.userDataDir, KEPT_REFUSALS_FILE);
  }

  /** What the user does not want to share. It can stand in several files, so one that is damaged hides nothing. */
  async current(): Promise<PrivacyRefusal[]> {
    const { credentials, profiles, unansweredSetup } = this.#deps;
    const credential = await credentials.loadDesktopCredential().catch(() => null);
    const config = await readOptionalDesktopText(profiles.configPath).catch(() => null);
    const unanswered = credential ? null : await unansweredSetup.read();
    const recorded = recordedRefusals(config, credential?.disableNetworkObservability ?? false);
    return refusalsOf(recorded, unanswered?.refusals, await this.#noted());
  }

  /**
   * For an operation that is about to replace the whole profile, also when nothing is refused: the new one may have no
   * `config.toml` at all.
   */
  async noteAll(): Promise<void> {
    await this.#write(await this.current());
  }

  /** For a start that may repair `config.toml`, or merge another one into it. The damage itself refuses nothing. */
  async noteThoseOfConfig(): Promise<void> {
    const config = await readTextOnceFree(this.#deps.profiles.configPath).catch(() => "");
    const refusals = refusalsOf(refusalsIn(config), await this.#noted());
    if (refusals.length > 0) await this.#write(refusals);
  }

  /** Whether the profile has still to take noted refusals over. When it holds them all anyway, the note is deleted. */
  async areDue(): Promise<boolean> {
    if (!existsSync(this.#path)) return false;
    const refusals = await this.#noted();
    const config = await readFile(this.#deps.profiles.configPath).catch(() => null);
    // A text that is not UTF-8 can't be edited, and nothing is reported as long as it stands there.
    if (config && !isUtf8(config)) return false;
    const text = config?.toString();
    if (text === undefined || withRefusals(text, refusals) !== text) return true;
    // If the note can't be deleted, the next start tries again.
    await rm(this.#path, { force: true }).catch(() => {});
    return false;
  }

  /** For a profile that is whole, and that no gateway serves. */
  async carryOver({ writerReserved = false }: { readonly writerReserved?: boolean } = {}): Promise<void> {
    const finish = writerReserved ? () => {} : this.#deps.writers.begin("carry refusals over");
    try {
      const refusals = await this.#noted();
      const config = await readOptionalDesktopText(this.#deps.profiles.configPath);
      if (config === null) await this.#beginConfig(refusals);
      else await this.#replaceConfig(config, withRefusals(config, refusals));
      await rm(this.#path, { force: true });
    } finally {
      finish();
    }
  }

  async #noted(): Promise<PrivacyRefusal[]> {
    const text = await readTextOnceFree(this.#path).catch(() => "{}");
    try {
      return refusalsOf(recordOf(JSON.parse(text))?.refusals);
    } catch {
      return [];
    }
  }

  async #write(refusals: readonly PrivacyRefusal[]): Promise<void> {
    await atomicWriteFile(this.#path, `${JSON.stringify({ version: 1, refusals })}\n`, 0o600);
  }

  /** The imported profile has no `config.toml`. Without a credential, the next start makes one, which takes the refusals over. */
  async #beginConfig(refusals: readonly PrivacyRefusal[]): Promise<void> {
    const { credentials, locale, profiles, transaction, unansweredSetup } = this.#deps;
    const credential = await credentials.loadDesktopCredential().catch(() => null);
    if (!credential) return unansweredSetup.addRefusals(refusals);
    await transaction.applyDesktopSettingsPair(profiles.active, {
      expectedCredential: await readOptionalDesktopText(profiles.credentialPath),
      prepare: () => settingsOfCredential(credential, refusals, locale.current),
    });
  }

  async #replaceConfig(expected_config: string, config: string): Promise<void> {
    const { credentials, profiles, transaction } = this.#deps;
    const profile = profiles.active;
    const isSound = await credentials.loadDesktopCredential().then(Boolean, () => false);
    // The engine has no command for a profile without a sound credential.
    if (!isSound) return replaceDesktopConfig(profile, config);
    const credential = (await readOptionalDesktopText(profile.credentialPath)) ?? "";
    const pair = { expected_config, config, expected_credential: credential, credential };
    const inspection = await transaction.preflightDesktopConfigWrite(profile);
    const { outcome, stable_code } = await transaction.commitSettingsPair(profile, inspection, pair);
    if (outcome === "recovery_required") {
      throw new Error(`The privacy settings were not applied (${stable_code}).`);
    }
  }
}
