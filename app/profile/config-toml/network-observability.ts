import { readFileSync, statSync } from "node:fs";
import type { DesktopProfiles } from "../../core/profile-paths.ts";
import { truthyEnv } from "../boolean-settings.ts";
import { normalizeDesktopCredential } from "../credential/desktop-credential.ts";
import { parseDesktopNetworkObservabilityPrivacyConfig } from "./privacy-toml.ts";

const NETWORK_OBSERVABILITY_DISABLE_ENV_KEYS = [
  "PELLOWMARSH_PRIVACY_DISABLE_NETWORK_OBSERVABILITY",
  "PELLOWMARSH_TELEMETRY_DISABLED",
  "PELLOWMARSH_UPDATE_CHECK_DISABLED",
] as const;

export interface NetworkObservabilityDeps {
  readonly profiles: Pick<DesktopProfiles, "credentialPath" | "configPath">;
  readonly environment: Readonly<NodeJS.ProcessEnv>;
}

/**
 * The user's one switch for network reporting. The environment, the credential and `config.toml` can each disable it, and
 * so does whatever cannot be read. Cheap enough to be asked on every tick of a download.
 */
export class NetworkObservability {
  readonly #deps: NetworkObservabilityDeps;
  readonly #credential = new FileSlot(
    (text) => normalizeDesktopCredential(JSON.parse(text)).disableNetworkObservability,
  );
  readonly #config = new FileSlot(parseDesktopNetworkObservabilityPrivacyConfig);

  constructor(deps: NetworkObservabilityDeps) {
    this.#deps = deps;
  }

  desktopNetworkObservabilityDisabled(): boolean {
    return (
      NETWORK_OBSERVABILITY_DISABLE_ENV_KEYS.some((key) => truthyEnv(this.#deps.environment[key])) ||
      this.desktopPersistedNetworkObservabilityDisabled() ||
      this.desktopConfigNetworkObservabilityDisabled()
    );
  }

  /** The credential's flag. */
  desktopPersistedNetworkObservabilityDisabled(): boolean {
    return this.#credential.read(this.#deps.profiles.credentialPath) ?? false;
  }

  /** The setting of `config.toml`; null when it has none. */
  readDesktopConfigNetworkObservabilitySetting(): boolean | null {
    return this.#config.read(this.#deps.profiles.configPath);
  }

  desktopConfigNetworkObservabilityDisabled(): boolean {
    return this.readDesktopConfigNetworkObservabilitySetting() ?? false;
  }
}

/** What one file says, computed anew only when the file has changed. Null when there is no file; true on any failure. */
class FileSlot {
  readonly #compute: (text: string) => boolean | null;
  #known: { readonly state: string; readonly value: boolean | null } | null = null;

  constructor(compute: (text: string) => boolean | null) {
    this.#compute = compute;
  }

  read(path: string): boolean | null {
    try {
      const status = statSync(path, { bigint: true, throwIfNoEntry: false });
      if (!status) return null;
      // Two files can be written within one tick of the file system's clock.
      const { mtimeNs, ino, size } = status;
      const state = [path, mtimeNs, ino, size].join("\0");
      if (this.#known?.state === state) return this.#known.value;
      const value = this.#compute(readFileSync(path, "utf8"));
      this.#known = { state, value };
      return value;
    } catch {
      return true;
    }
  }
}
