/**
 * Opens and shows the agent's files. A page only names them: where they are, the gateway says, and the disk has to agree
 * before anything is opened.
 */
import { createHmac } from "node:crypto";
import type { BigIntStats } from "node:fs";
import { lstat } from "node:fs/promises";
import { extname, isAbsolute, join, relative, sep } from "node:path";
import { recordOf } from "../core/record.ts";
import { NATIVE_WORKSPACE_METADATA_SIGNING_CONTEXT } from "../core/wire-constants.ts";
import type { FileManager } from "../platform/file-manager.ts";
import { isRunBySystem } from "./artifact-names.ts";
import {
  bounded,
  htmlPage,
  parseWorkspaceFileActionRequest,
  type SourceFileActionRequest,
} from "./file-requests.ts";
import {
  gatewayHeaders,
  isLoopback,
  isSameConnection,
  type OwnedGatewayConnection,
  readBody,
} from "./owned-gateway.ts";

const METADATA_TIMEOUT_MS = 15_000;
/**
 * In bytes: an answer of exactly 65,536 is still read, and one more makes readBody fail.
 */
const METADATA_LIMIT = 65_536;
const MAX_PATH_LENGTH = 32_768;

export interface FileActionDeps {
  readonly fetch: typeof fetch;
  readonly fileManager: Pick<FileManager, "openPath" | "revealPath">;
  readonly platform: NodeJS.Platform;
  /** The one true spelling of a path, without links. */
  readonly realpath: (path: string) => Promise<string>;
  connection(): OwnedGatewayConnection | null;
}

/** Opens or shows the working copy of a page that the agent has made. */
export async function performSourceFileAction(
  { gatewayInstanceId, sessionKey, documentId, pagePath, action }: SourceFileActionRequest,
  deps: FileActionDeps,
): Promise<void> {
  const gateway = deps.connection();
  // This also covers a missing connection: the optional chain then gives undefined, which equals
  // no requested id.
  if (gateway?.instanceId !== gatewayInstanceId) throw new Error("Local source file access is unavailable");
  // Compares with the connection held since the start, and has to be called again after waits,
  // during which the gateway may have been replaced.
  const assertCurrent = () => {
    if (isSameConnection(gateway, deps.connection(), ["instanceId", "profile", "url"])) return;
    throw new Error("Gateway changed; reopen the file menu");
  };
  // Has to come before the request, whose headers carry the gateway's token.
  if (!isLoopback(gateway)) throw new Error("Invalid owned Gateway");

  const address = new URL(`/api/v1/artifact-documents/${documentId}/working-file`, gateway.url);
  address.searchParams.set("format", "metadata");
  if (pagePath !== undefined) address.searchParams.set("pagePath", pagePath);
  const { body, ok, status } = await ask(deps, address, gatewayHeaders(gateway, sessionKey));
  if (!ok) {
    // Drops the unread body, which could otherwise keep the connection busy.
    await body?.cancel();
    throw new Error(`Source file unavailable (${status})`);
  }
  if (!body) throw new Error("Missing source file metadata");
  const text = (await readBody(body, METADATA_LIMIT, "Source metadata is too large")).toString("utf8");
  assertCurrent();
  // Anything but a record becomes an empty one, whose missing fields then fail the checks below.
  const metadata = recordOf(JSON.parse(text)) ?? {};
  const place = placeOf(metadata);
  // Without a requested pagePath, the gateway may name any page, as long as it is an HTML one.
  const isPage =
    htmlPage(metadata.pagePath) &&
    (pagePath === undefined || metadata.pagePath === pagePath) &&
    (metadata.mime === "text/html" || metadata.mime === "application/xhtml+xml");
  // The file's own ending is checked besides the stated type: a.sh is refused even when the
  // gateway calls it text/html.
  if (metadata.documentId !== documentId || !isPage || !place || !isHtmlFile(place.sourcePath)) {
    throw new Error("Invalid source file metadata");
  }
  if ((await pathInside(place, deps)) === null) throw new Error("Source file identity changed");
  // Looking at the disk took time as well, so the gateway is checked once more, directly before
  // the action.
  assertCurrent();
  await perform(deps, action, place.sourcePath);
}

/**
 * Opens or shows any file of the workspace. The caller must not tell the page why this fails: that could say something about
 * other files.
 */
export async function performWorkspaceFileAction(
  request: unknown,
  deps: FileActionDeps,
): Promise<{ readonly ok: true }> {
  const parsed = parseWorkspaceFileActionRequest(request);
  const { gatewayInstanceId, sessionKey, path, workspaceBinding, action } = parsed;
  const gateway = deps.connection();
  if (gateway?.instanceId !== gatewayInstanceId || !isLoopback(gateway))
    throw new Error("Gateway unavailable");
  // Unlike the source action, this one compares the nonce too, which is the key of the signature
  // sent below.
  const assertCurrent = () => {
    if (isSameConnection(gateway, deps.connection(), ["instanceId", "profile", "url", "nonce"])) return;
    throw new Error("Gateway changed");
  };

  // The signature covers these exact bytes. JSON.stringify keeps the order in which the fields are
  // written here, so moving, adding or renaming one changes the signature.
  const signed = JSON.stringify({ v: 1, instanceId: gatewayInstanceId, sessionKey, path, workspaceBinding });
  const signature = createHmac("sha256", gateway.nonce)
    .update(NATIVE_WORKSPACE_METADATA_SIGNING_CONTEXT)
    .update(signed)
    .digest("hex");
  const address = new URL("/api/v1/workspace-files/metadata", gateway.url);
  address.searchParams.set("path", path);
  address.searchParams.set("workspaceBinding", workspaceBinding);
  const { body, ok } = await ask(deps, address, {
    ...gatewayHeaders(gateway, sessionKey),
    "x-pellowmarsh-native-signature": signature,
  });
  if (!ok || !body) {
    await body?.cancel();
    throw new Error("Workspace file unavailable");
  }
  const answer = await readBody(body, METADATA_LIMIT, "Workspace metadata is too large");
  // The fatal decoder throws on broken UTF-8 instead of putting replacement characters into a
  // path.
  const metadata = recordOf(JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(answer))) ?? {};
  assertCurrent();
  const place = placeOf(metadata);
  if (metadata.workspaceBinding !== workspaceBinding || metadata.relativePath !== path || !place) {
    throw new Error("Invalid workspace file metadata");
  }
  const inside = await pathInside(place, deps);
  // On Windows, relative gives site\index.html, which has to become site/index.html to equal the
  // requested path. A null from pathInside turns into undefined here and fails as well.
  if (inside?.split(sep).join("/") !== path) throw new Error("Workspace file changed");
  await assertNoLinks(place.workspace, path);
  // Read after the walk over the links, and with bigint, so that the nanosecond times can be
  // compared without rounding.
  const status = await lstat(place.sourcePath, { bigint: true });
  if (!status.isFile() || !workspaceFileIdentityMatches(metadata.identity, status, deps.platform)) {
    throw new Error("Workspace file changed");
  }
  assertCurrent();
  await perform(deps, action, place.sourcePath);
  return { ok: true };
}

/** Whether the gateway has seen the same file. On Windows it reads the creation time where we read the last change. */
export function workspaceFileIdentityMatches(
  identity: unknown,
  status: BigIntStats,
  platform: NodeJS.Platform = process.platform,
): boolean {
  const seen = recordOf(identity);
  return (["dev", "ino", "size", "mtimeNs", "ctimeNs"] as const).every((field) => {
    const value = seen?.[field];
    // Only strings of digits count. A missing field fails, and so does a JSON number, which could
    // not hold a present-day time in nanoseconds exactly.
    if (typeof value !== "string" || !/^\d+$/.test(value)) return false;
    // On Windows any digits will do for ctimeNs, while the other four fields still have to match.
    return value === String(status[field]) || (platform === "win32" && field === "ctimeNs");
  });
}

interface FilePlace {
  readonly sourcePath: string;
  readonly workspace: string;
}

function placeOf({ sourcePath, workspace }: Readonly<Record<string, unknown>>): FilePlace | null {
  const isPath = (value: unknown): value is string => bounded(value, MAX_PATH_LENGTH) && isAbsolute(value);
  return isPath(sourcePath) && isPath(workspace) ? { sourcePath, workspace } : null;
}

const isHtmlFile = (path: string) => [".html", ".htm", ".xhtml"].includes(extname(path).toLowerCase());

/** The file's path below the workspace; null unless both paths are spelled as the disk does, and lead to a regular file. */
async function pathInside(
  { sourcePath, workspace }: FilePlace,
  { realpath }: Pick<FileActionDeps, "realpath">,
): Promise<string | null> {
  // A workspace given as /w/site/.. resolves to /w, differs from its own spelling and is refused,
  // though it leads to a real folder.
  if ((await realpath(workspace)) !== workspace || (await realpath(sourcePath)) !== sourcePath) return null;
  const inside = relative(workspace, sourcePath);
  // From /w, the file /w/site/a.html gives site/a.html, and /x/a.html gives ../x/a.html, which
  // leads out. The separator is part of the test because a name such as ..notes is a proper one
  // inside. On Windows, a file on another drive gives an absolute path.
  const leadsOut = inside === "" || inside === ".." || inside.startsWith(`..${sep}`) || isAbsolute(inside);
  return !leadsOut && (await lstat(sourcePath)).isFile() ? inside : null;
}

/** A link may have come since the path was resolved. */
async function assertNoLinks(workspace: string, path: string): Promise<void> {
  let step = workspace;
  // The empty first segment leaves the workspace path as it is, so the workspace itself is checked
  // first. For site/index.html that makes three steps: the workspace, site, and the file.
  for (const segment of ["", ...path.split("/")]) {
    step = join(step, segment);
    if ((await lstat(step)).isSymbolicLink()) throw new Error("Workspace file changed");
  }
}

function ask({ fetch }: FileActionDeps, address: URL, headers: Readonly<Record<string, string>>) {
  // A redirect makes the fetch fail, so the token and signature go to no other address. The time
  // limit also runs while the body is being read.
  return fetch(address, { headers, redirect: "error", signal: AbortSignal.timeout(METADATA_TIMEOUT_MS) });
}

/** What the system would run is shown in its folder instead, as with artifacts. */
async function perform(
  { fileManager, platform }: FileActionDeps,
  action: "open" | "reveal",
  path: string,
): Promise<void> {
  if (action === "reveal" || isRunBySystem(path, platform)) return fileManager.revealPath(path);
  // openPath reports failure by answering with a text, not by throwing; it is thrown here so that
  // both actions fail in the same way.
  const failure = await fileManager.openPath(path);
  if (failure) throw new Error(failure);
}
