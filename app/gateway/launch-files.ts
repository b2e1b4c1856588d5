import { createHash } from "node:crypto";
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import type { DesktopLog } from "../core/desktop-log.ts";
import { messageOf } from "../core/message-of.ts";
import type { DesktopProfiles } from "../core/profile-paths.ts";
import { recordOf } from "../core/record.ts";
import type { GatewayProcessOwnershipContext } from "./gateway-children.ts";

/** What it takes to find the tasks of one launch. The nonce is a secret. */
export type LaunchScope = Pick<GatewayProcessOwnershipContext, "nonce" | "ownershipDir">;

export interface LaunchFilesDeps {
  readonly log: DesktopLog;
  readonly profiles: Pick<DesktopProfiles, "userDataDir">;
}

/**
 * Keeps each launch on disk, in a file that only the user can read, until its tasks are known to be gone. This process
 * can be killed at any moment, and the next run of the application then finds here what it has to clean up.
 */
export class LaunchFiles {
  readonly #deps: LaunchFilesDeps;
  /** The files of this run, which cleans up after its own children. */
  readonly #own = new Set<string>();

  constructor(deps: LaunchFilesDeps) {
    this.#deps = deps;
  }

  /**
   * The file is there when this returns, since the spawn follows at once. Never fails: a gateway whose tasks can't be found later
   * is better than none.
   */
  keep(launch: LaunchScope): void {
    const { nonce, ownershipDir } = launch;
    const path = this.#pathOf(nonce);
    this.#own.add(path);
    try {
      mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
      writeFileSync(path, JSON.stringify({ nonce, ownershipDir }), { mode: 0o600 });
    } catch (error) {
      this.#deps.log("gateway_launch_file_failed", { error: messageOf(error) });
    }
  }

  /** The file is gone when this returns, since the application may be about to end. */
  forget(nonce: string): void {
    this.#remove(this.#pathOf(nonce));
  }

  /** The launches of earlier runs. */
  async leftBehind(): Promise<LaunchScope[]> {
    const names = await readdir(this.#folder).catch(() => []);
    const paths = names.map((name) => join(this.#folder, name)).filter((path) => !this.#own.has(path));
    const launches = await Promise.all(paths.map((path) => this.#read(path)));
    return launches.filter((launch) => launch !== null);
  }

  async #read(path: string): Promise<LaunchScope | null> {
    const text = await readFile(path, "utf8").catch(() => null);
    if (text === null) return null;
    const launch = parseLaunchScope(text);
    // The power went off while the file was written. So none of that launch's processes is left.
    if (!launch) this.#remove(path);
    return launch;
  }

  #remove(path: string): void {
    try {
      rmSync(path, { force: true });
    } catch (error) {
      this.#deps.log("gateway_launch_file_failed", { error: messageOf(error) });
    }
  }

  get #folder(): string {
    return join(this.#deps.profiles.userDataDir, "gateway-launches");
  }

  #pathOf(nonce: string): string {
    return join(this.#folder, `${createHash("sha256").update(nonce).digest("hex")}.json`);
  }
}

function parseLaunchScope(text: string): LaunchScope | null {
  try {
    const { nonce, ownershipDir } = recordOf(JSON.parse(text)) ?? {};
    return typeof nonce === "string" && typeof ownershipDir === "string" ? { nonce, ownershipDir } : null;
  } catch {
    return null;
  }
}
