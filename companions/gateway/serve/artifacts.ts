/**
 * What the agent has made: pages with everything that belongs to them. What it has handed over never changes. What it is
 * still working at has a working copy in the workspace, where others may edit it too.
 */
import { createHash, randomBytes } from "node:crypto";
import { cpSync, readdirSync, readFileSync, statSync } from "node:fs";
import { dirname, join, resolve, sep } from "node:path";
import { isDirectory, makePrivateDirectory, readOptional, replaceFile } from "../../common/files.ts";
import { EXAMPLE } from "./example-artifact.ts";
import { fileBelow } from "./static-files.ts";

export interface ArtifactRequest {
  readonly title: string;
  /** Whether there is a working copy. */
  readonly working: boolean;
  readonly files: Readonly<Record<string, string>>;
  readonly entrypoint: string;
  /** Its files can't be served together. */
  readonly broken: boolean;
  readonly leaseSeconds: number;
}

export interface Artifact extends Omit<ArtifactRequest, "files" | "working"> {
  readonly id: string;
  /** The working copy; null for what is finished. */
  readonly document: { readonly id: string; readonly directory: string } | null;
}

export interface FileList {
  readonly count: number;
  readonly bytes: number;
  /** Changes with every file. */
  readonly revision: string;
}

export const ARTIFACT_DEFAULTS: ArtifactRequest = {
  title: "Tide table",
  working: true,
  files: EXAMPLE,
  entrypoint: "index.html",
  broken: false,
  leaseSeconds: 900,
};

export class Artifacts {
  readonly #directory: string;
  readonly #workspace: string;

  constructor(stateDirectory: string, workspace: string) {
    this.#directory = join(stateDirectory, "artifacts");
    this.#workspace = workspace;
  }

  /** Null when a file's name leads elsewhere or the entry page is missing. */
  create({ files, working, ...request }: ArtifactRequest): Artifact | null {
    if (!Object.hasOwn(files, request.entrypoint)) return null;
    const id = `art-${randomBytes(12).toString("hex")}`;
    const name = request.title.replace(/[^\p{L}\p{N}]+/gu, "-").replace(/^-|-$/g, "") || "artifact";
    const document = working
      ? {
          id: `doc_${randomBytes(12).toString("hex")}`,
          directory: join(this.#workspace, `${name.toLowerCase()}-${id.slice(-6)}`),
        }
      : null;
    const artifact: Artifact = { id, ...request, document };
    const published = this.publishedFiles(artifact);
    if (Object.keys(files).some((path) => !inside(published, path))) return null;
    for (const [path, text] of Object.entries(files)) write(join(published, path), text);
    if (document) cpSync(published, document.directory, { recursive: true });
    replaceFile(join(this.#directory, id, "artifact.json"), JSON.stringify(artifact));
    return artifact;
  }

  get list(): readonly Artifact[] {
    if (!isDirectory(this.#directory)) return [];
    return readdirSync(this.#directory).flatMap((id) => this.find(id) ?? []);
  }

  find(id: string): Artifact | null {
    if (!/^art-[0-9a-f]+$/.test(id)) return null;
    const text = readOptional(join(this.#directory, id, "artifact.json"));
    return text && JSON.parse(text.toString("utf8"));
  }

  findDocument(id: string): Artifact | null {
    return this.list.find(({ document }) => document?.id === id) ?? null;
  }

  publishedFiles({ id }: Artifact): string {
    return join(this.#directory, id, "files");
  }

  /** Writes a file of the working copy. */
  change({ document }: Artifact, path: string, data: Uint8Array): boolean {
    const file = document && inside(document.directory, path);
    if (file) write(file, data);
    return file !== null;
  }
}

/** A path below the folder; null when it leads elsewhere. */
function inside(folder: string, path: string): string | null {
  const file = resolve(folder, path);
  return file.startsWith(folder + sep) && !path.endsWith("/") ? file : null;
}

function write(path: string, data: string | Uint8Array): void {
  makePrivateDirectory(dirname(path));
  replaceFile(path, data);
}

export function listFiles(folder: string): FileList {
  const revision = createHash("sha256");
  let [count, bytes] = [0, 0];
  const names = readdirSync(folder, { recursive: true, encoding: "utf8" }).sort();
  for (const name of names) {
    const file = fileBelow(folder, name);
    if (!file) continue;
    const { size } = statSync(file);
    count++;
    bytes += size;
    revision.update(`${name}\0${size}\0`).update(readFileSync(file));
  }
  return { count, bytes, revision: revision.digest("hex") };
}
