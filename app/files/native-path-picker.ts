import type { BigIntStats } from "node:fs";
import { lstat, realpath } from "node:fs/promises";
import { isAbsolute } from "node:path";
import type { Call } from "../bridge/register.ts";
import { bounded, type LocalPathRequest } from "./file-requests.ts";
import {
  isSameConnection,
  type OwnedGateway,
  type OwnedGatewayConnection,
  ownedGatewayConnection,
} from "./owned-gateway.ts";

const MAX_FILES = 10;
const MAX_PATH_LENGTH = 32_768;
const isPath = (value: unknown): value is string => bounded(value, MAX_PATH_LENGTH) && isAbsolute(value);

export interface LocalPathDeps {
  connection(): OwnedGatewayConnection | null;
  pick(): Promise<readonly string[]>;
}

/**
 * Gives a page the paths of files that the user chooses, as plain text. Another file may lie there by the time that a path is
 * used.
 */
export async function chooseLocalFilePaths(
  { gatewayInstanceId }: LocalPathRequest,
  { connection, pick }: LocalPathDeps,
): Promise<readonly string[]> {
  const binding = connection();
  if (binding?.instanceId !== gatewayInstanceId) throw new Error("Owned Gateway is unavailable");
  const assertCurrent = () => {
    const fields = ["instanceId", "profile", "url", "authToken", "nonce"] as const;
    if (isSameConnection(binding, connection(), fields)) return;
    throw new Error("Local file selection expired; select again");
  };
  const picked = await pick();
  assertCurrent();
  if (picked.length > MAX_FILES) throw new Error("Select at most 10 files");
  const paths: string[] = [];
  for (const path of picked) {
    if (!isPath(path)) throw new Error("Invalid selected path");
    try {
      paths.push(await canonicalPathOf(path));
      assertCurrent();
    } catch {
      // The file system's own message may name other files.
      throw new Error("Local file selection changed or is unavailable; select a regular file again");
    }
  }
  assertCurrent();
  return paths;
}

/** Fails when the path leads elsewhere by the end than it did at the beginning. */
async function canonicalPathOf(path: string): Promise<string> {
  const chosen = await lstat(path, { bigint: true });
  const canonical = await realpath(path);
  const isSame =
    chosen.isFile() &&
    isPath(canonical) &&
    sameFile(chosen, await lstat(canonical, { bigint: true })) &&
    (await realpath(path)) === canonical &&
    sameFile(chosen, await lstat(path, { bigint: true }));
  if (!isSame) throw new Error("The file has changed.");
  return canonical;
}

function sameFile(one: BigIntStats, other: BigIntStats): boolean {
  return (
    other.isFile() &&
    one.dev === other.dev &&
    one.ino === other.ino &&
    one.size === other.size &&
    one.mtimeNs === other.mtimeNs &&
    one.ctimeNs === other.ctimeNs &&
    one.birthtimeNs === other.birthtimeNs
  );
}

/**
 * Answers our gateway only as long as nothing has happened since the call: the page has taken no step, not even within its
 * document, and there was no news of the gateway.
 */
export function connectionDuring({ isStillTrusted, sender }: Call, gateway: OwnedGateway) {
  const { page } = sender;
  const revision = gateway.connection.gatewayConnectionRevision;
  let isOver = false;
  const end = () => {
    isOver = true;
  };
  const stops = [
    page.navigationStarted.listen(({ isTopFrame }) => isTopFrame && end()),
    page.destroyed.listen(end),
  ];
  return {
    connection: () =>
      !isOver && gateway.connection.gatewayConnectionRevision === revision && isStillTrusted()
        ? ownedGatewayConnection(gateway)
        : null,
    [Symbol.dispose]() {
      for (const stop of stops) stop();
    },
  };
}
