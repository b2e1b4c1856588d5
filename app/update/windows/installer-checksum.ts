/*
 * Gets the SHA-256 digest that an installer must have from the release's list of checksums.
 * Control passes through three layers: one walks the sources, one repeats a request that failed,
 * and one makes a single request and hands its text to the parser. The error code steers them:
 * checksum_unavailable is worth another request to the same source, while integrity_failed moves
 * straight on to the next one. No digest comes back unless the whole list was well formed and
 * named the installer once.
 */
import { type Clock, sleep } from "../../core/clock.ts";
import type { DesktopLog } from "../../core/desktop-log.ts";
import { messageOf } from "../../core/message-of.ts";
import { discard, type ReleaseRequests, readResponseTextWithLimit } from "../finding/release-requests.ts";
import { CHECKSUMS, type UpdateCandidate } from "../finding/update-channel.ts";
import { updateAssetUrl } from "../finding/update-sources.ts";
import type { ReleaseSettings } from "../release-settings.ts";
import { UpdateChannelError } from "../update-errors.ts";
import type { UpdateSource } from "../update-snapshot.ts";

const UPDATE_CHECKSUM_MAX_BYTES = 1024 * 1024;
/**
 * Counted for each source, so two unreachable sources cost up to six requests.
 */
const UPDATE_CHECKSUM_FETCH_ATTEMPTS = 3;
const UPDATE_CHECKSUM_RETRY_DELAY_MS = 500;
const TIMEOUT_MS = 10_000;
/** Asked in this order, whatever source the installer comes from. */
const DESKTOP_UPDATE_CHECKSUM_SOURCES: readonly UpdateSource[] = ["oss", "github"];

/** All blanks belong to the gap. If a line could be read in many ways, a bad one would take minutes. */
const SHA256SUM_LINE = /^([0-9a-f]{64})[ \t]+(?![ \t])\*?(.+)$/i;

export interface InstallerChecksumDeps {
  readonly clock: Clock;
  readonly log: DesktopLog;
  readonly release: ReleaseSettings;
  readonly requests: ReleaseRequests;
}

const failed = (message: string) => new UpdateChannelError("integrity_failed", message);
const missing = (message: string) => new UpdateChannelError("checksum_unavailable", message);

/** The file's digest in lower case. Fails when any line of the list is malformed. */
export function parseSha256SumsForAsset(contents: string, asset: string): string {
  let digest: string | undefined;
  for (const line of contents.split(/\r?\n/)) {
    if (!line.trim()) continue;
    // A line that doesn't match gives an empty array here, so sum is undefined and the whole list
    // is refused. The name runs to the end of the line, so a trailing blank makes it another name.
    const [, sum, name] = SHA256SUM_LINE.exec(line) ?? [];
    if (!sum) throw failed("The canonical SHA256SUMS file is malformed.");
    if (name !== asset) continue;
    if (digest) throw failed(`The canonical SHA256SUMS file lists ${asset} more than once.`);
    digest = sum.toLowerCase();
  }
  if (!digest) throw failed(`The canonical SHA256SUMS file does not list ${asset}.`);
  return digest;
}

/** The digest that the release gives for its installer: from the mirror, else from the code host. */
export async function fetchCanonicalWindowsInstallerDigest(
  deps: InstallerChecksumDeps,
  candidate: UpdateCandidate,
): Promise<string> {
  let last: unknown;
  for (const source of DESKTOP_UPDATE_CHECKSUM_SOURCES) {
    try {
      return await fetchWithRetries(deps, candidate, source);
    } catch (error) {
      last = error;
      deps.log("update_checksum_fetch_failed", { source, error: messageOf(error) });
    }
  }
  // The source asked last decides the code: a malformed list from oss followed by a 404 from
  // github ends as checksum_unavailable.
  throw last instanceof UpdateChannelError ? last : missing("No checksum source is reachable.");
}

async function fetchWithRetries(
  deps: InstallerChecksumDeps,
  candidate: UpdateCandidate,
  source: UpdateSource,
): Promise<string> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await fetchDigest(deps, candidate, source);
    } catch (error) {
      // Another try would bring the same bytes.
      const isFinal = error instanceof UpdateChannelError && error.code === "integrity_failed";
      if (isFinal || attempt === UPDATE_CHECKSUM_FETCH_ATTEMPTS) throw error;
      deps.log("update_checksum_fetch_retry", { source, attempt, error: messageOf(error) });
    }
    // Waits 500 ms after the first failure and 1000 ms after the second; the third is thrown
    // above.
    await sleep(deps.clock, UPDATE_CHECKSUM_RETRY_DELAY_MS * attempt);
  }
}

async function fetchDigest(
  { release, requests }: InstallerChecksumDeps,
  candidate: UpdateCandidate,
  source: UpdateSource,
): Promise<string> {
  const response = await requests
    .send(updateAssetUrl(candidate, source, CHECKSUMS, release), {
      accept: "text/plain",
      timeoutMs: TIMEOUT_MS,
    })
    .catch((error) => {
      throw missing(`The ${source} checksum is unreachable: ${messageOf(error)}`);
    });
  if (!response.ok) {
    discard(response);
    throw missing(`The ${source} checksum returned HTTP ${response.status}.`);
  }
  // A read that rejects counts as integrity_failed, so this source isn't asked again.
  const text = await readResponseTextWithLimit(response, UPDATE_CHECKSUM_MAX_BYTES).catch((error) => {
    throw failed(`The ${source} checksum could not be parsed: ${messageOf(error)}`);
  });
  // The limit is 1 MiB, and null is taken as a longer reply.
  if (text === null) throw failed("The canonical SHA256SUMS response is unexpectedly large.");
  return parseSha256SumsForAsset(text, candidate.installer);
}
