/*
 * Looks for an update in two rounds over the same ordered pair of sources. The first round fetches
 * the channel of the running version, which is then reduced to a candidate; the second probes for
 * a source that has the candidate's feed. The manifest may therefore come from one source and the
 * files from the other. Each failed attempt within a round is logged, and the next source is
 * asked. The class keeps nothing but its dependencies, so a later call starts afresh.
 */
import type { DesktopLog } from "../../core/desktop-log.ts";
import { messageOf } from "../../core/message-of.ts";
import type { ReleaseSettings } from "../release-settings.ts";
import { UpdateChannelError } from "../update-errors.ts";
import type { UpdateGates } from "../update-gates.ts";
import type { UpdatePersistence } from "../update-persistence.ts";
import type { UpdateSource } from "../update-snapshot.ts";
import { discard, type ReleaseRequests, readResponseTextWithLimit } from "./release-requests.ts";
import { type ParsedReleaseTag, parsePellowmarshReleaseTag } from "./release-version.ts";
import {
  candidateFromUpdateChannel,
  type UpdateCandidate,
  updateChannelManifestFromReleaseInventory,
  updateChannelManifestUrl,
} from "./update-channel.ts";
import { orderedUpdateSources, updateAssetUrl } from "./update-sources.ts";

/**
 * Holds for one request, not for a whole round: when the first source times out, the second gets
 * the full time again.
 */
const DOCUMENT_TIMEOUT_MS = 8000;
const MANIFEST_MAX_BYTES = 1024 * 1024;
/** The code host's list holds a hundred releases with all their files. */
const INVENTORY_MAX_BYTES = 16 * 1024 * 1024;
const PROBE_TIMEOUT_MS = 5000;

export interface UpdateDiscoveryDeps {
  readonly application: { readonly version: string };
  readonly environment: Readonly<NodeJS.ProcessEnv>;
  readonly log: DesktopLog;
  readonly release: ReleaseSettings;
  readonly requests: ReleaseRequests;
  readonly gates: UpdateGates;
  readonly persistence: UpdatePersistence;
}

export interface ChosenSource {
  readonly source: UpdateSource;
  /** The source is not the first choice. */
  readonly fallbackUsed: boolean;
}

export interface ResolvedDesktopUpdate extends ChosenSource {
  readonly candidate: UpdateCandidate;
}

const unreachable = (message: string) => new UpdateChannelError("source_unreachable", message);

/** Finds the release that this installation can move on to, and a source that really has it. */
export class UpdateDiscovery {
  readonly #deps: UpdateDiscoveryDeps;

  constructor(deps: UpdateDiscoveryDeps) {
    this.#deps = deps;
  }

  /** Null when there is no newer release. */
  async resolveDesktopUpdate(): Promise<ResolvedDesktopUpdate | null> {
    const { application, gates, release } = this.#deps;
    const platform = gates.desktopUpdatePlatform;
    if (!platform) {
      throw new UpdateChannelError("manifest_invalid", "This desktop architecture has no update feed.");
    }
    const document = await this.#fetchDesktopUpdateChannel();
    const candidate = candidateFromUpdateChannel(application.version, document, platform, release);
    // A null candidate is returned as it is, so no source is probed when there is nothing newer.
    return candidate && { candidate, ...(await this.chooseDesktopUpdateSource(candidate)) };
  }

  /** The first source that has the file. */
  async chooseDesktopUpdateSource(
    candidate: UpdateCandidate,
    asset: string = candidate.feed,
  ): Promise<ChosenSource> {
    const source = await this.#firstThatWorks(
      async (each) => {
        // The probe only resolves or throws, so the source itself is returned as the sign that it
        // works.
        await this.probeDesktopUpdateSource(candidate, each, asset);
        return each;
      },
      "update_source_probe_failed",
      "No desktop update source is reachable.",
    );
    // Compared with the first choice by value. With the order oss, github and an answer from
    // github, fallbackUsed is true.
    return { source, fallbackUsed: source !== this.#sources[0] };
  }

  /** Fails when the source doesn't have the file. */
  async probeDesktopUpdateSource(
    candidate: UpdateCandidate,
    source: UpdateSource,
    asset: string = candidate.feed,
  ): Promise<void> {
    const { release, requests } = this.#deps;
    // Only the presence of the file matters, and an installer is large, so the request asks for
    // the first byte alone.
    const response = await requests
      .send(updateAssetUrl(candidate, source, asset, release), {
        accept: "application/octet-stream",
        timeoutMs: PROBE_TIMEOUT_MS,
        firstByteOnly: true,
      })
      .catch((error) => {
        throw unreachable(`${source} update source is unreachable: ${messageOf(error)}`);
      });
    // The body is of no use in either outcome, so it is let go before the status decides.
    discard(response);
    if (!response.ok) throw unreachable(`${source} update source is unavailable.`);
  }

  /**
   * Worked out at each access, so a change of the last successful source counts from the next
   * round on.
   */
  get #sources(): readonly [UpdateSource, UpdateSource] {
    const { environment, gates, persistence } = this.#deps;
    return orderedUpdateSources(
      gates.desktopUpdateLocaleTags,
      persistence.lastSuccessfulUpdateSource,
      environment.PELLOWMARSH_DESKTOP_UPDATE_SOURCE,
    );
  }

  /**
   * Asks one source after the other and stops at the first success. Failures are logged under the
   * caller's event name, since only the last one can reach the caller.
   */
  async #firstThatWorks<T>(
    ask: (source: UpdateSource) => Promise<T>,
    failureEvent: string,
    noneWorks: string,
  ): Promise<T> {
    let last: unknown;
    for (const source of this.#sources) {
      try {
        // The await matters: without it, a rejected promise would leave the method past the catch,
        // and the second source would not be asked.
        return await ask(source);
      } catch (error) {
        last = error;
        this.#deps.log(failureEvent, { source, error: messageOf(error) });
      }
    }
    // With the order oss, github and both failing, the caller gets github's error; that of oss
    // stands only in the log. An error of another kind is replaced by the general message.
    throw last instanceof UpdateChannelError ? last : unreachable(noneWorks);
  }

  /** The manifest, not checked yet. When a variable names a mirror, no other source is asked. */
  async #fetchDesktopUpdateChannel(): Promise<unknown> {
    const { application, environment, release } = this.#deps;
    const running = parsePellowmarshReleaseTag(application.version);
    if (!running) {
      throw new UpdateChannelError(
        "manifest_invalid",
        "The installed version has no supported update channel.",
      );
    }
    const root = environment.PELLOWMARSH_DESKTOP_UPDATE_CHANNEL_ROOT?.trim();
    // A blank variable counts as unset. This path lies outside #firstThatWorks, so a failure goes
    // straight to the caller without a second source.
    if (root) return this.#fetchFromRoot(running, root);
    return this.#firstThatWorks(
      (source) =>
        source === "oss"
          ? this.#fetchFromRoot(running, release.updateOssReleaseRoot)
          : this.#fetchFromGithubReleases(running),
      "update_channel_discovery_failed",
      "No desktop update discovery source is reachable.",
    );
  }

  #fetchFromRoot(running: ParsedReleaseTag, root: string): Promise<unknown> {
    return this.#fetchJson(updateChannelManifestUrl(running, root), {
      accept: "application/json",
      maxBytes: MANIFEST_MAX_BYTES,
      name: "The update channel",
    });
  }

  async #fetchFromGithubReleases(running: ParsedReleaseTag): Promise<unknown> {
    const { release } = this.#deps;
    const inventory = await this.#fetchJson(release.updateGithubReleasesApiUrl, {
      accept: "application/vnd.github+json",
      maxBytes: INVENTORY_MAX_BYTES,
      name: "The GitHub release inventory",
    });
    const manifest = updateChannelManifestFromReleaseInventory(running, inventory, release);
    // Thrown and not returned as null, so that #firstThatWorks goes on to the other source. A null
    // from resolveDesktopUpdate means something else: the channel was read and holds nothing
    // newer.
    if (!manifest) {
      throw unreachable("The GitHub release inventory has no release for this update channel.");
    }
    return manifest;
  }

  async #fetchJson(
    url: string,
    { accept, maxBytes, name }: { accept: string; maxBytes: number; name: string },
  ): Promise<unknown> {
    let text: string | null;
    try {
      const response = await this.#deps.requests.send(url, { accept, timeoutMs: DOCUMENT_TIMEOUT_MS });
      if (!response.ok) {
        discard(response);
        throw unreachable(`${name} is temporarily unavailable.`);
      }
      text = await readResponseTextWithLimit(response, maxBytes);
    } catch (error) {
      // The error for a bad status was thrown inside this same try. It passes unchanged; otherwise
      // it would be wrapped in a second message.
      if (error instanceof UpdateChannelError) throw error;
      throw unreachable(`${name} is temporarily unreachable: ${messageOf(error)}`);
    }
    try {
      // A null text skips the parsing and ends in the same error as broken JSON.
      if (text !== null) return JSON.parse(text);
    } catch {
      // Said below.
    }
    throw new UpdateChannelError("manifest_invalid", `${name} returned invalid JSON.`);
  }
}
