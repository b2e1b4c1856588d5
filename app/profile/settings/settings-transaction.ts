/**
 * Commits the credential and `config.toml` as one pair, or changes neither, while no gateway runs. Both files are compared
 * with what the change was prepared from.
 */
import type { DesktopLocale } from "../../core/locale.ts";
import {
  type DesktopProfilePaths,
  type DesktopProfiles,
  desktopProfileKey,
} from "../../core/profile-paths.ts";
import type { DesktopWriterAdmission } from "../../core/writer-admission.ts";
import { type DesktopConfigChange, renderDesktopConfigAfterPreflight } from "../config-toml/config-toml.ts";
import { replaceDesktopConfig } from "../config-toml/replace-config.ts";
import type { DesktopCredential } from "../credential/desktop-credential.ts";
import type { SecretStorage } from "../credential/secret-storage.ts";
import { readOptionalDesktopText } from "../read-optional-text.ts";
import { boundTo, type RecoveryProtocolResult, type RecoveryState } from "../recovery/recovery-protocol.ts";
import {
  INSPECTION_FAILED,
  RECOVERY_LOCK_TIMEOUT_SECONDS,
  type RecoveryRunner,
} from "../recovery/recovery-runner.ts";
import { assertRoomForChanges } from "./room-for-changes.ts";
import type { SettingsGateway, SettingsPause } from "./settings-gateway.ts";

/** The input of "apply-settings". Null means that the file must not exist. */
export interface DesktopSettingsPair {
  readonly expected_config: string | null;
  readonly config: string;
  readonly expected_credential: string | null;
  readonly credential: string;
}

/** A change of the settings. What it means is worked out last, since the gateway changes `config.toml` until it stops. */
export interface SettingsChange {
  /** The credential's text that the change was made from; null when there was none. */
  readonly expectedCredential: string | null;
  prepare(config: string | null): PreparedSettings;
}

/** What the settings mean for a given text of `config.toml`. */
export type PreparedSettings = {
  readonly credential: DesktopCredential;
  /** The credential as it is stored. */
  readonly credentialText: string;
} & (DesktopConfigChange | NewConfigText);

/** For a change that leaves the desktop's own tables as they are. */
interface NewConfigText {
  readonly config: string;
}

interface Commit {
  readonly result: RecoveryProtocolResult;
}

export interface SettingsTransactionDeps {
  readonly profiles: Pick<DesktopProfiles, "active" | "activeKey" | "configPath" | "credentialPath">;
  readonly writers: Pick<DesktopWriterAdmission, "begin">;
  readonly runner: Pick<RecoveryRunner, "runRecoveryCli" | "inspectDesktopProfile">;
  readonly recovery: RecoveryState;
  readonly secrets: Pick<SecretStorage, "decryptedSecretCache">;
  readonly locale: Pick<DesktopLocale, "current">;
  readonly gateway: SettingsGateway;
  restoreMainWindowToBootPage(): unknown;
}

export class SettingsTransaction {
  readonly #deps: SettingsTransactionDeps;

  constructor(deps: SettingsTransactionDeps) {
    this.#deps = deps;
  }

  /** A fresh inspection to bind the next command to; fails when the profile needs recovery first. */
  async preflightDesktopConfigWrite(
    profile: DesktopProfilePaths = this.#deps.profiles.active,
  ): Promise<RecoveryProtocolResult> {
    const inspection = await this.#deps.runner.inspectDesktopProfile(profile);
    if (inspection.outcome !== "recovery_required") return inspection;
    if (this.#isActive(profile)) this.#keepInspection(inspection);
    throw new Error(
      `Desktop profile requires recovery before settings can be written (${inspection.stable_code}).`,
    );
  }

  /**
   * Commits a change, and answers the credential that it has saved. The caller holds a writer slot. With a pause, a gateway of
   * ours is stopped, also one that starts meanwhile with the old keys. Without a pause, none may run.
   */
  async applyDesktopSettingsPair(
    profile: DesktopProfilePaths,
    change: SettingsChange,
    pause: SettingsPause | null = null,
  ): Promise<DesktopCredential> {
    const { credential } = await this.#withoutGateway(profile, pause, () => this.#commit(profile, change));
    return credential;
  }

  /** The same for `config.toml` alone, while there is no credential: the engine only takes both. */
  async applyDesktopConfig(
    profile: DesktopProfilePaths,
    prepare: (config: string) => string,
    pause: SettingsPause,
  ): Promise<void> {
    await this.#withoutGateway(profile, pause, () => this.#replaceConfig(profile, prepare));
  }

  async #withoutGateway<Result extends Commit>(
    profile: DesktopProfilePaths,
    pause: SettingsPause | null,
    commit: () => Promise<Result>,
  ): Promise<Result> {
    const { gateway, profiles } = this.#deps;
    if (!this.#isActive(profile)) {
      throw new Error("The active Desktop profile changed before settings could be saved; retry.");
    }
    const isOurs = () => pause !== null && gateway.hasCurrentGatewayProcess() && gateway.gatewayState.owned;
    if (!isOurs() && (await this.#isServed()) && !isOurs()) {
      throw new Error("A gateway is still serving this profile; stop it and retry the settings save.");
    }
    if (isOurs()) await assertRoomForChanges(profiles.configPath);
    let hasStopped = isOurs();
    if (hasStopped) await pause?.stopOwnedGatewayAndWait();
    /** Ends a gateway that was started meanwhile, and so with the old keys. */
    const endNewGateway = async (): Promise<boolean> => {
      const isNew = gateway.gatewayStartPromise !== null || gateway.hasCurrentGatewayProcess();
      if (!pause || !isNew) return false;
      hasStopped = true;
      // The start that follows tells the user about a gateway that does not stop.
      await pause.stopOwnedGatewayAndWait().catch(() => {});
      return true;
    };
    let isSafe = false;
    try {
      if (!this.#isActive(profile)) {
        throw new Error("The active Desktop profile changed while its gateway was stopping; retry.");
      }
      let outcome = await commit();
      if ((await endNewGateway()) && outcome.result.outcome === "recovery_required") {
        // The gateway that has just ended may have held the profile.
        outcome = await commit();
        await endNewGateway();
      }
      const { result } = outcome;
      isSafe = result.outcome !== "recovery_required";
      if (!isSafe) throw new Error(`Desktop settings were not applied (${result.stable_code}).`);
      return outcome;
    } finally {
      if (hasStopped && !isSafe && (await this.#needsRecovery(profile))) pause?.stayAway();
    }
  }

  /** Regenerates a missing `config.toml` from the saved credential, which stays as it is. */
  async writeDesktopConfig(credential: DesktopCredential): Promise<void> {
    if (credential.configAuthority === "profile") {
      throw new Error("Imported profile config.toml is authoritative and cannot be regenerated.");
    }
    const { locale, profiles, writers } = this.#deps;
    const text = await readOptionalDesktopText(profiles.credentialPath);
    if (text === null) throw new Error("Desktop credential disappeared before config initialization.");
    const finish = writers.begin("write desktop config");
    try {
      await this.applyDesktopSettingsPair(profiles.active, {
        expectedCredential: text,
        prepare: () => ({ credential, credentialText: text, defaultLocale: locale.current }),
      });
    } finally {
      finish();
    }
  }

  /** Hands one pair to the engine and keeps its answer, also when that is a refusal. The caller holds a writer slot. */
  async commitSettingsPair(
    profile: DesktopProfilePaths,
    inspection: RecoveryProtocolResult,
    pair: DesktopSettingsPair,
  ): Promise<RecoveryProtocolResult> {
    const command = ["apply-settings", "--home", profile.home, ...boundTo(inspection), "--json"];
    const result = await this.#deps.runner
      .runRecoveryCli(profile, command, { input: JSON.stringify(pair), writerReserved: true })
      .catch((failure: Error) => this.#finishSettingsPair(profile, pair, failure));
    this.#keepInspection(result);
    const isCommitted = result.outcome !== "recovery_required";
    if (isCommitted && pair.credential !== pair.expected_credential) {
      this.#deps.secrets.decryptedSecretCache.clear();
    }
    return result;
  }

  /**
   * An engine that has ended half-way may have committed the pair. Then it refuses every other pair until this one is finished.
   * Fails with the given failure when nothing was committed.
   */
  async #finishSettingsPair(
    profile: DesktopProfilePaths,
    { config, credential }: DesktopSettingsPair,
    failure: Error,
  ): Promise<RecoveryProtocolResult> {
    const { profiles, runner } = this.#deps;
    const { allowed_actions: actions } = await runner.inspectDesktopProfile(profile);
    if (!actions.includes("recover-settings")) throw failure;
    const lock = ["--lock-timeout", String(RECOVERY_LOCK_TIMEOUT_SECONDS)];
    const command = ["recover-settings", "--home", profile.home, ...lock, "--json"];
    const result = await runner.runRecoveryCli(profile, command, { writerReserved: true });
    const isCommitted =
      (await readOptionalDesktopText(profiles.configPath)) === config &&
      (await readOptionalDesktopText(profiles.credentialPath)) === credential;
    if (!isCommitted) throw failure;
    return result;
  }

  async #isServed(): Promise<boolean> {
    const { gateway } = this.#deps;
    const { url, owned } = gateway.gatewayState;
    // If a gateway of ours has crashed, what answers on its port now serves another profile.
    if (!url || (owned && !gateway.hasLiveGatewayProcess())) return false;
    return gateway.healthCheck(url);
  }

  async #commit(
    profile: DesktopProfilePaths,
    { expectedCredential, prepare }: SettingsChange,
  ): Promise<Commit & Pick<PreparedSettings, "credential">> {
    const inspection = await this.preflightDesktopConfigWrite(profile);
    const config = await readOptionalDesktopText(this.#deps.profiles.configPath);
    const prepared = prepare(config);
    const { credential, credentialText } = prepared;
    const primaryChange = "config" in prepared ? null : prepared.primaryChange;
    if (primaryChange && config !== primaryChange.expectedConfig) {
      throw new Error("Configuration changed while the provider switch was being prepared; retry.");
    }
    await this.#assertCredential(profile, expectedCredential);
    const { candidates } = inspection;
    const result = await this.commitSettingsPair(profile, inspection, {
      expected_config: config,
      config:
        "config" in prepared
          ? prepared.config
          : renderDesktopConfigAfterPreflight(config, prepared, { home: profile.home, candidates }),
      expected_credential: expectedCredential,
      credential: credentialText,
    });
    return { credential, result };
  }

  async #replaceConfig(profile: DesktopProfilePaths, prepare: (config: string) => string): Promise<Commit> {
    const result = await this.preflightDesktopConfigWrite(profile);
    const config = await readOptionalDesktopText(this.#deps.profiles.configPath);
    if (config === null) throw new Error("The profile has no configuration yet; start Pellowmarsh again.");
    const text = prepare(config);
    await this.#assertCredential(profile, null);
    await replaceDesktopConfig(profile, text);
    return { result };
  }

  async #assertCredential(profile: DesktopProfilePaths, expected: string | null): Promise<void> {
    if ((await readOptionalDesktopText(profile.credentialPath)) === expected) return;
    throw new Error("Desktop credential changed while settings were being prepared; retry.");
  }

  /** Looks at the profile after a failed commit, and shows the boot page when only the user can repair it. */
  async #needsRecovery(profile: DesktopProfilePaths): Promise<boolean> {
    const inspection = await this.#deps.runner.inspectDesktopProfile(profile);
    // A look that has failed proves nothing: the gateway comes back and judges by itself, and the user's web pages stay open.
    if (!this.#isActive(profile) || inspection.stable_code === INSPECTION_FAILED) return false;
    const isRequired = inspection.outcome === "recovery_required";
    if (isRequired) this.#deps.restoreMainWindowToBootPage();
    this.#keepInspection(inspection);
    return isRequired;
  }

  #keepInspection(inspection: RecoveryProtocolResult): void {
    const { recovery } = this.#deps;
    recovery.recoveryInspection = inspection;
    recovery.publishRecoveryState();
  }

  #isActive(profile: DesktopProfilePaths): boolean {
    return desktopProfileKey(profile) === this.#deps.profiles.activeKey;
  }
}
