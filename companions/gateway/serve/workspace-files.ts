/** Tells the shell where the agent's files are, so that it can open or show them. */
import { createHash } from "node:crypto";
import { lstatSync, readdirSync, realpathSync } from "node:fs";
import { extname, join, relative } from "node:path";
import { NATIVE_WORKSPACE_METADATA_SIGNING_CONTEXT } from "../../../app/core/wire-constants.ts";
import { isDirectory } from "../../common/files.ts";
import { type Answer, type Call, json, type Route } from "../../common/http.ts";
import type { Artifacts } from "./artifacts.ts";
import { isSigned, type LaunchIdentity, NO_SESSION, refusal, sessionOf } from "./attachments.ts";
import { fileBelow } from "./static-files.ts";

/**
 * The table also decides what counts as a page: an extension that isn't listed finds no type, and
 * `#describeDocument` then answers 404. The keys are in lower case, so the look-up has to lower
 * the extension first: `Index.HTML` becomes `.html`.
 */
const PAGES: Readonly<Record<string, string>> = {
  ".html": "text/html",
  ".htm": "text/html",
  ".xhtml": "application/xhtml+xml",
};

const MISSING = refusal(404, "FILE_NOT_FOUND", "There is no such file.");

export class WorkspaceFiles {
  readonly #workspace: string;
  readonly #artifacts: Artifacts;
  readonly #launch: LaunchIdentity | null;

  constructor(workspace: string, artifacts: Artifacts, launch: LaunchIdentity | null) {
    this.#workspace = workspace;
    this.#artifacts = artifacts;
    this.#launch = launch;
  }

  get routes(): Route[] {
    return [
      {
        method: "GET",
        path: /^\/api\/v1\/artifact-documents\/(doc_[A-Za-z0-9_-]+)\/working-file$/,
        handle: (call) => this.#describeDocument(call),
      },
      {
        method: "GET",
        path: "/api/v1/workspace-files/metadata",
        handle: (call) => this.#describeFile(call),
      },
      {
        method: "GET",
        path: "/api/companion/workspace",
        // Both values are worked out anew at each request, so the list shows the folder as it
        // stands. The metadata route expects the same binding back together with a path.
        handle: () => json({ workspaceBinding: this.#binding, files: this.#list() }),
      },
    ];
  }

  /** Ties a path to this workspace: after a change of the folder, old paths mean nothing. */
  get #binding(): string {
    // The hash covers the configured path as text, not what the folder holds: new or changed files
    // leave the binding as it is. 24 hex digits keep 96 bits of it.
    return `workspace-${createHash("sha256").update(this.#workspace).digest("hex").slice(0, 24)}`;
  }

  /**
   * Paths come out relative to the workspace. A folder that doesn't exist gives an empty list, not
   * an error. Symbolic links are left out, because `isFile` is false for their entries.
   */
  #list(): string[] {
    if (!isDirectory(this.#workspace)) return [];
    return readdirSync(this.#workspace, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) => relative(this.#workspace, join(entry.parentPath, entry.name)));
  }

  #describeDocument(call: Call): Answer {
    if (!sessionOf(call)) return NO_SESSION;
    const [documentId = ""] = call.parts;
    const artifact = this.#artifacts.findDocument(documentId);
    // Only an absent parameter falls back to the entrypoint. An empty `pagePath=` stays empty, has
    // no extension and so ends in 404.
    const pagePath = call.url.searchParams.get("pagePath") ?? artifact?.entrypoint ?? "";
    const mime = PAGES[extname(pagePath).toLowerCase()];
    const sourcePath = artifact?.document && fileBelow(artifact.document.directory, pagePath);
    if (!sourcePath || !mime || call.url.searchParams.get("format") !== "metadata") return MISSING;
    return json({ documentId, pagePath, sourcePath, workspace: realpathSync(this.#workspace), mime });
  }

  #describeFile(call: Call): Answer {
    const sessionKey = sessionOf(call);
    const path = call.url.searchParams.get("path") ?? "";
    const workspaceBinding = call.url.searchParams.get("workspaceBinding") ?? "";
    const instanceId = this.#launch?.instanceId;
    // The signature covers this exact text, so the order of the fields and their spelling are part
    // of the protocol. Parameters that are absent are signed as empty strings.
    const signed = JSON.stringify({ v: 1, instanceId, sessionKey, path, workspaceBinding });
    if (!this.#launch || !isSigned(call, this.#launch, NATIVE_WORKSPACE_METADATA_SIGNING_CONTEXT, signed)) {
      return refusal(403, "SIGNATURE_INVALID", "The request is not signed by this gateway's desktop.");
    }
    // The signature is checked first, so an unsigned request learns nothing about the binding.
    if (workspaceBinding !== this.#binding) {
      return refusal(409, "WORKSPACE_CHANGED", "The workspace is another one now.");
    }
    // The root is resolved first, so that a link on the way to the workspace itself doesn't make
    // the comparison below fail.
    const workspace = realpathSync(this.#workspace);
    const sourcePath = fileBelow(workspace, path);
    // A path that leads through a link names another file than it says.
    if (!sourcePath || sourcePath !== join(workspace, path)) return MISSING;
    // The times in nanoseconds exist only with `bigint`, which also keeps large inode numbers
    // exact. They become strings because JSON can't write a bigint.
    const { dev, ino, size, mtimeNs, ctimeNs } = lstatSync(sourcePath, { bigint: true });
    const identity = Object.fromEntries(
      Object.entries({ dev, ino, size, mtimeNs, ctimeNs }).map(([name, value]) => [name, String(value)]),
    );
    return json({ workspaceBinding, relativePath: path, sourcePath, workspace, identity });
  }
}
