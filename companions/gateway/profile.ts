/** Where a profile keeps its files, and the fingerprint that names it to others. */
import { createHash } from "node:crypto";
import { realpathSync } from "node:fs";
import { basename, dirname, join, normalize, resolve } from "node:path";

/** Operations that leave a journal beside the home while they run. */
export type JournalKind =
  | "desktop-settings-transaction"
  | "profile-cleanup"
  | "profile-replace"
  | "import-commit"
  | "workspace-patch";

export class Profile {
  readonly home: string;
  /** The directory above the home: credential, journals, backups. */
  readonly userData: string;
  readonly config: string;
  readonly credential: string;
  readonly state: string;
  readonly workspace: string;
  /** The user's sign-in, which the shell keeps there. */
  readonly account: string;
  readonly layoutMarker: string;
  readonly revision: string;
  /** The text of `config.toml` that the last commit left. */
  readonly lastConfig: string;

  constructor(home: string) {
    this.home = resolve(home);
    this.userData = dirname(this.home);
    this.config = join(this.home, "config.toml");
    this.credential = join(this.userData, "desktop-credential.json");
    this.state = join(this.home, "state");
    this.workspace = join(this.home, "workspace");
    this.account = join(this.home, "desktop-account");
    this.layoutMarker = join(this.home, "desktop-layout-v2.json");
    this.revision = join(this.state, "recovery-revision");
    this.lastConfig = join(this.state, "config.toml.last");
  }

  journal(kind: JournalKind): string {
    return join(this.userData, `.${basename(this.home)}.${kind}.json`);
  }

  /** Computed afresh: it may change when the home comes into being below a link. */
  get fingerprint(): string {
    let path = this.home;
    try {
      path = realpathSync.native(path);
    } catch {
      // The home does not exist yet; its absolute path stands for it.
    }
    path = normalize(path);
    // On Windows, a folder's name may be written in any letter case.
    if (process.platform === "win32") path = path.toLowerCase();
    return createHash("sha256").update(path).digest("hex");
  }
}
