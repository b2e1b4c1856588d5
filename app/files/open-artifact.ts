import { randomUUID } from "node:crypto";
import { rm, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { fitFileName, MAX_NAME_BYTES } from "../core/fit-file-name.ts";
import { messageOf } from "../core/message-of.ts";
import { recordOf } from "../core/record.ts";
import type { FileManager } from "../platform/file-manager.ts";
import type { ArtifactFolder } from "./artifact-folder.ts";
import { artifactExtension, isRunBySystem, safeArtifactFileName } from "./artifact-names.ts";
import type { OpenArtifactResult } from "./file-requests.ts";
import { bytesOf } from "./file-saves.ts";

export interface ArtifactOpenerDeps {
  readonly folder: ArtifactFolder;
  readonly fileManager: Pick<FileManager, "openPath" | "revealPath">;
  readonly platform: NodeJS.Platform;
}

/**
 * Opens what a page shows in the program that the user has for it. A file that the system would run is only shown in its folder:
 * a user who wants to run it can do that there.
 */
export class ArtifactOpener {
  readonly #deps: ArtifactOpenerDeps;
  /** These files stay for as long as this application runs: other programs may still show them. */
  readonly #openedArtifactPaths = new Set<string>();

  constructor(deps: ArtifactOpenerDeps) {
    this.#deps = deps;
  }

  async openArtifactWithDefaultApp(request: unknown): Promise<OpenArtifactResult> {
    const { data, name, mime } = recordOf(request) ?? {};
    if (data === undefined || data === null) return { ok: false, message: "No artifact data to open." };
    try {
      const bytes = bytesOf(data);
      const { fileManager, folder, platform } = this.#deps;
      const directory = await folder.path();
      void folder.prune((path) => this.#openedArtifactPaths.has(path));
      const cleaned = safeArtifactFileName(name, platform);
      const before = `${randomUUID()}-`;
      const fitting = fitFileName(cleaned + artifactExtension(cleaned, mime), MAX_NAME_BYTES - before.length);
      const path = join(directory, before + fitting);
      this.#openedArtifactPaths.add(path);
      try {
        // Read-only, so that users who edit it have to save it elsewhere: they would not look for their work here.
        await writeFile(path, bytes, { mode: 0o400, flag: "wx" });
        // By a time like this, the clean-up tells the file from one that the user has changed all the same.
        const wholeSecond = Math.trunc(Date.now() / 1000);
        await utimes(path, wholeSecond, wholeSecond);
      } catch (error) {
        // Half of it is of no use, and would keep a full disk full.
        await rm(path, { force: true }).catch(() => {});
        throw error;
      }
      if (isRunBySystem(fitting, platform)) {
        fileManager.revealPath(path);
        return { ok: true };
      }
      const failure = await fileManager.openPath(path);
      return failure ? { ok: false, message: failure } : { ok: true };
    } catch (error) {
      return { ok: false, message: messageOf(error) };
    }
  }
}
