import type { Stats } from "node:fs";
import { lstat, mkdir, mkdtemp, readdir, rmdir, stat, unlink } from "node:fs/promises";
import { basename, join } from "node:path";

const NAME = "pellowmarsh-artifacts";
const PRUNE_AGE_MS = 24 * 60 * 60_000;

/**
 * The folder in which artifacts wait to be read by other programs. Users of one computer may share the directory that it
 * is in, so a folder counts only when nobody else could have put anything there.
 */
export class ArtifactFolder {
  readonly #temporaryDir: string;
  /** Made for this run, because somebody else has the usual place. */
  #ownPath: string | null = null;

  constructor(temporaryDir: string) {
    this.#temporaryDir = temporaryDir;
  }

  /** Makes it when it is missing. */
  async path(): Promise<string> {
    const usual = join(this.#temporaryDir, NAME);
    // What stands in its way, the next lines notice, or whoever writes there.
    await mkdir(usual, { recursive: true, mode: 0o700 }).catch(() => {});
    if (await isPrivate(usual)) return usual;
    if (!this.#ownPath || !(await isPrivate(this.#ownPath))) this.#ownPath = await mkdtemp(`${usual}-`);
    return this.#ownPath;
  }

  /** Removes what has grown old, also from folders that earlier runs had made for themselves. Never fails. */
  async prune(isInUse: (path: string) => boolean): Promise<void> {
    const names = await readdir(this.#temporaryDir).catch(() => []);
    const folders = names
      .filter((name) => name === NAME || name.startsWith(`${NAME}-`))
      .map((name) => join(this.#temporaryDir, name));
    await Promise.all(folders.map((folder) => this.#prune(folder, isInUse)));
  }

  async #prune(folder: string, isInUse: (path: string) => boolean): Promise<void> {
    if (!(await isPrivate(folder))) return;
    const isSpare = basename(folder) !== NAME && folder !== this.#ownPath && isOld(await statusOf(folder));
    await pruneArtifactCache(folder, isInUse);
    // Only an empty one can go.
    if (isSpare) await rmdir(folder).catch(() => {});
  }
}

const statusOf = (path: string) => stat(path).catch(() => null);

const isOld = (status: Stats | null): status is Stats =>
  status !== null && Date.now() - status.mtimeMs > PRUNE_AGE_MS;

/**
 * Artifacts let nobody write, and their time is a whole second. The rest the user has saved here from another program, some of
 * it over an artifact: an editor that is told to do so leaves the mode as it was.
 */
const isArtifact = ({ mode, mtimeMs }: Stats) => (mode & 0o222) === 0 && mtimeMs % 1000 === 0;

async function pruneArtifactCache(folder: string, isInUse: (path: string) => boolean): Promise<void> {
  const names = await readdir(folder).catch(() => []);
  await Promise.all(
    names
      .map((name) => join(folder, name))
      .map(async (path) => {
        const status = await statusOf(path);
        if (isOld(status) && isArtifact(status) && !isInUse(path)) await unlink(path).catch(() => {});
      }),
  );
}

/** A real directory of this user into which nobody else can look or write. */
async function isPrivate(path: string): Promise<boolean> {
  // There everybody has a temporary directory of their own.
  if (process.platform === "win32") return true;
  const status = await lstat(path).catch(() => null);
  return status?.isDirectory() === true && status.uid === process.getuid?.() && (status.mode & 0o077) === 0;
}
