/**
 * Has the consent mirror say what `config.toml` and the credential say, and then opens the gate. One chain orders everything that
 * writes the mirror, so that no late write brings back what the user has just withdrawn.
 */
import { join } from "node:path";
import type { DesktopProfilePaths, DesktopProfiles } from "../core/profile-paths.ts";
import { unlessAborted } from "../core/unless-aborted.ts";
import {
  parseDesktopNetworkObservabilityPrivacyConfig,
  persistedDesktopTelemetryConsent,
} from "../profile/config-toml/privacy-toml.ts";
import {
  resolveDesktopTelemetryConsent,
  type TelemetryScopeConsent,
} from "../profile/config-toml/telemetry-consent.ts";
import { parseToml, type TomlTable } from "../profile/config-toml/toml-text.ts";
import { type DesktopCredential, parseDesktopCredential } from "../profile/credential/desktop-credential.ts";
import { readOptionalDesktopText } from "../profile/read-optional-text.ts";
import { configuredDesktopDataDirectory } from "../profile/recovery/data-directory.ts";
import {
  type DesktopConsentMirror,
  type MirroredScopeConsent,
  writeConsentMirror,
} from "./consent-mirror.ts";
import type { TelemetryPause } from "./reports.ts";
import type { DesktopTelemetryRuntimeGate } from "./runtime-gate.ts";

/** Where a profile keeps its telemetry. */
export interface TelemetryPaths {
  readonly telemetryDirectory: string;
  readonly spoolRoot: string;
  readonly consentMirrorPath: string;
}

export interface ConsentSyncDeps {
  readonly profiles: Pick<DesktopProfiles, "active">;
  readonly runtimeGate: DesktopTelemetryRuntimeGate;
  /** Comes right after the gate has opened. */
  synchronized(
    profile: DesktopProfilePaths,
    paths: TelemetryPaths,
    credential: DesktopCredential | null,
  ): void;
}

/** What consent follows from. Null stands for a missing file. */
interface ConsentSources {
  readonly config: string | null;
  readonly credentialText: string | null;
  readonly credential: DesktopCredential | null;
  /** Why the credential cannot be read. It may hold a refusal. */
  readonly failure: unknown;
}

export class ConsentSync {
  readonly #deps: ConsentSyncDeps;
  #lastTurn: Promise<unknown> = Promise.resolve();
  /** How often another room has closed the gate. Only a synchronisation that was asked for after the last time may open it. */
  #closings = 0;
  readonly #pauses = new Set<TelemetryPause>();

  constructor(deps: ConsentSyncDeps) {
    this.#deps = deps;
  }

  closeTelemetryGate(): void {
    this.#closings += 1;
    this.#deps.runtimeGate.close();
  }

  /** Has nothing collected, and nothing forwarded, until the next synchronisation. */
  writeClosedMirror(profile: DesktopProfilePaths, config: string | null): Promise<void> {
    this.closeTelemetryGate();
    return this.#inTurn(() => writeConsentMirror(telemetryPaths(profile, config).consentMirrorPath, CLOSED));
  }

  /** Fails, with the gate closed, when it cannot be told what the user allows. */
  syncDesktopConsentMirror(): Promise<void> {
    const closings = this.#closings;
    this.#deps.runtimeGate.close();
    return this.#inTurn(async () => {
      const { profiles, runtimeGate } = this.#deps;
      runtimeGate.close();
      const profile = profiles.active;
      const { config, credential, failure } = await this.#mirror(profile);
      if (failure !== null) throw failure;
      if (closings !== this.#closings) return;
      runtimeGate.openAfterConsentSync();
      this.#deps.synchronized(profile, telemetryPaths(profile, config), credential);
    });
  }

  pauseForMaintenance(): TelemetryPause {
    this.closeTelemetryGate();
    const underWay = this.#lastTurn;
    const pause: TelemetryPause = {
      wait: async (signal) => void (await unlessAborted(signal, underWay)),
      resume: () => void this.#pauses.delete(pause),
    };
    this.#pauses.add(pause);
    return pause;
  }

  /** One after another; during a pause not at all. */
  async #inTurn(work: () => Promise<void>): Promise<void> {
    const isPaused = () => this.#pauses.size > 0;
    if (isPaused()) return;
    const turn = this.#lastTurn.then(() => (isPaused() ? undefined : work()));
    this.#lastTurn = turn.catch(() => {});
    await turn;
  }

  /** The running gateway edits `config.toml` too: it is read again after the write, until both say the same. */
  async #mirror(profile: DesktopProfilePaths): Promise<ConsentSources> {
    for (let sources = await readSources(profile); ; ) {
      const { config } = sources;
      await writeConsentMirror(telemetryPaths(profile, config).consentMirrorPath, mirrorOf(sources));
      const now = await readSources(profile);
      if (now.config === config && now.credentialText === sources.credentialText) return now;
      sources = now;
    }
  }
}

async function readSources(profile: DesktopProfilePaths): Promise<ConsentSources> {
  const config = await readOptionalDesktopText(join(profile.home, "config.toml"));
  let credentialText: string | null = null;
  try {
    credentialText = await readOptionalDesktopText(profile.credentialPath);
    const credential = credentialText === null ? null : parseDesktopCredential(credentialText);
    return { config, credentialText, credential, failure: null };
  } catch (failure) {
    return { config, credentialText, credential: null, failure };
  }
}

const UNDECIDED: MirroredScopeConsent = {
  enabled: null,
  notice_version: null,
  consented_at_utc: null,
  forced_off: true,
};
const CLOSED: DesktopConsentMirror = { schema_version: 1, reliability: UNDECIDED, growth: UNDECIDED };

/** Both scopes follow the user's switch for network reporting, which stands in both files: off in one is off. */
function mirrorOf({ config, credential, failure }: ConsentSources): DesktopConsentMirror {
  if (config === null) return CLOSED;
  const isOff =
    failure !== null ||
    credential?.disableNetworkObservability === true ||
    parseDesktopNetworkObservabilityPrivacyConfig(config) === true;
  const consent = resolveDesktopTelemetryConsent(config, isOff, persistedDesktopTelemetryConsent(config));
  const mirrored = ({ enabled, noticeVersion, consentedAtUtc }: TelemetryScopeConsent) => ({
    enabled,
    notice_version: noticeVersion,
    consented_at_utc: consentedAtUtc,
    forced_off: false,
  });
  return { schema_version: 1, reliability: mirrored(consent.reliability), growth: mirrored(consent.growth) };
}

/** In the state directory that `config.toml` names. */
function telemetryPaths({ home }: DesktopProfilePaths, config: string | null): TelemetryPaths {
  const configured = config === null ? undefined : parseConfig(config).state_dir;
  const stateDirectory = configuredDesktopDataDirectory(home, configured, "state");
  if (stateDirectory === null) {
    throw new Error("The configured Desktop state directory is not a supported path.");
  }
  const telemetryDirectory = join(stateDirectory, "telemetry");
  return {
    telemetryDirectory,
    spoolRoot: join(telemetryDirectory, "desktop-early-spool"),
    consentMirrorPath: join(telemetryDirectory, "desktop-consent-mirror.json"),
  };
}

/** The reader's own message is dropped: it quotes lines, which may hold keys, and this one goes to the log. */
function parseConfig(text: string): TomlTable {
  try {
    return parseToml(text);
  } catch {
    throw new Error("config.toml is not valid.");
  }
}
