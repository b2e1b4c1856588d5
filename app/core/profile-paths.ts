import { lstatSync, readdirSync, realpathSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { UUID_V4 } from "./uuid.ts";

/** One profile's locations: absolute, normalised, built on demand. */
export interface DesktopProfilePaths {
  readonly kind: "primary" | "recovery";
  /** The directory name of a historical recovery profile; null for the primary profile. */
  readonly recoveryId: string | null;
  /** Holds `config.toml` and the gateway's `state` and `workspace`. */
  readonly home: string;
  readonly credentialPath: string;
  readonly logsDir: string;
}

/** Each release channel has its own user-data directory; test installers share the stable one. */
export function channelUserDataPath(platformPath: string, version: string): string {
  const path = resolve(platformPath);
  const text = version.trim().toLowerCase();
  if (/^\d+\.\d+\.\d+-test(?:[.-]|$)/.test(text)) return path;
  if (/nightly|dev|canary/.test(text)) return `${path}-nightly`;
  if (/rc|alpha|beta|preview/.test(text)) return `${path}-preview`;
  return path;
}

function profileAt(root: string, kind: DesktopProfilePaths["kind"], recoveryId: string | null) {
  return {
    kind,
    recoveryId,
    home: join(root, "pellowmarsh"),
    credentialPath: join(root, "desktop-credential.json"),
    logsDir: join(root, "logs"),
  };
}

export function primaryProfilePaths(userDataDir: string): DesktopProfilePaths {
  return profileAt(resolve(userDataDir), "primary", null);
}

export function isRecoveryProfileId(value: unknown): value is string {
  return typeof value === "string" && UUID_V4.test(value);
}

export function recoveryProfilePaths(userDataDir: string, recoveryId: unknown): DesktopProfilePaths {
  if (!isRecoveryProfileId(recoveryId)) throw new Error("Invalid recovery profile id.");
  return profileAt(resolve(userDataDir, "recovery-profiles", recoveryId), "recovery", recoveryId);
}

function isRealDirectory(path: string): boolean {
  return lstatSync(path).isDirectory();
}

/** The primary profile, then every historical recovery profile that can be reached without following a link. */
export function allProfileContexts(userDataDir: string): DesktopProfilePaths[] {
  const primary = primaryProfilePaths(userDataDir);
  const container = resolve(userDataDir, "recovery-profiles");
  let names: string[];
  try {
    if (!isRealDirectory(container)) return [primary];
    names = readdirSync(container).sort((a, b) => (a < b ? -1 : a > b ? 1 : 0));
  } catch {
    return [primary];
  }
  const recovered = names.filter(isRecoveryProfileId).flatMap((name) => {
    const profile = recoveryProfilePaths(userDataDir, name);
    const root = dirname(profile.home);
    try {
      if (![container, root, profile.home].every(isRealDirectory)) return [];
      const isInside =
        dirname(realpathSync(root)) === realpathSync(container) &&
        dirname(realpathSync(profile.home)) === realpathSync(root);
      return isInside ? [profile] : [];
    } catch {
      return [];
    }
  });
  return [primary, ...recovered];
}

export function desktopProfileKey(profile: DesktopProfilePaths): string {
  return profile.kind;
}

/** Every location of the active profile, read from the platform's current user-data directory at each call. */
export class DesktopProfiles {
  readonly #application: { readonly userDataDir: string };

  constructor(application: { readonly userDataDir: string }) {
    this.#application = application;
  }

  get userDataDir(): string {
    return resolve(this.#application.userDataDir);
  }

  /** The only profile that can be active is the primary one. */
  get active(): DesktopProfilePaths {
    return primaryProfilePaths(this.#application.userDataDir);
  }

  get activeKey(): string {
    return desktopProfileKey(this.active);
  }

  get legacyRecovery(): DesktopProfilePaths[] {
    return allProfileContexts(this.#application.userDataDir).filter(({ kind }) => kind === "recovery");
  }

  get home(): string {
    return this.active.home;
  }

  get configPath(): string {
    return join(this.active.home, "config.toml");
  }

  /** The fixed folder in the home, not the `state_dir` that `config.toml` may name. */
  get stateDir(): string {
    return join(this.active.home, "state");
  }

  get credentialPath(): string {
    return this.active.credentialPath;
  }

  get logsDir(): string {
    return this.active.logsDir;
  }
}
