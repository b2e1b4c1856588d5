/*
 * Decides whether a profile's user counts as new, and hands that user's milestones to the early
 * spool. The inspection of the profile comes first, then the synchronization with the mirrored
 * consent, which sets the paths and the user id that recording needs. Three small JSON files carry
 * the state between starts: the cohort says that following has begun, the identity holds the
 * random id, and the milestones keep each event with its status. Reads tell a missing file from an
 * unusable one, and the second kind blocks further steps.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import type { Clock } from "../core/clock.ts";
import { recordOf } from "../core/record.ts";
import {
  CURRENT_NOTICE_VERSION_BY_SCOPE,
  type TelemetryScopeConsent,
} from "../profile/config-toml/telemetry-consent.ts";
import { type DesktopOnboardingReceipt, isUtcTimestamp } from "../profile/credential/onboarding-receipt.ts";
import { environmentForcesOff, resolveMirroredConsent } from "./consent-mirror.ts";
import type { TelemetryPaths } from "./consent-sync.ts";
import { type EarlySpool, isAcknowledged, spoolEarlyTelemetryEvent } from "./early-spool.ts";
import { claimPrivateDirectory, readSmallJson, replacePrivateFile } from "./private-files.ts";
import type { GrowthProfileInspection } from "./reports.ts";
import { type DesktopTelemetryEvent, validateDesktopEarlyTelemetryEvent } from "./telemetry-events.ts";
import type { TelemetryPlatform } from "./telemetry-words.ts";
import { hasExactKeys, isOneOf, isUuidV4 } from "./value-forms.ts";

const GROWTH_COHORT_STATE_NAME = "growth_cohort.json";
const GROWTH_IDENTITY_STATE_NAME = "growth_identity.json";
const DESKTOP_GROWTH_MILESTONE_STATE_NAME = "growth_desktop_milestones.json";
/**
 * Holds for reading and writing alike, so no state is written that the next start would refuse for
 * its size.
 */
const STATE_MAX_BYTES = 16_384;

/**
 * These names are event names and keys of the milestone file at once. Renaming one makes existing
 * files unreadable to the exact key check.
 */
const MILESTONES = ["onboarding_result", "first_app_ready"] as const;
type Milestone = (typeof MILESTONES)[number];

interface MilestoneRecord {
  /** "enqueued": it will reach the gateway, and is never told again. */
  readonly status: "pending" | "enqueued";
  /**
   * Kept whole, so that a retry sends the same id, time and user instead of building a second
   * event.
   */
  readonly event: DesktopTelemetryEvent;
}
/**
 * Null means that the milestone has not been recorded yet.
 */
type MilestoneState = Readonly<Record<Milestone, MilestoneRecord | null>>;

/** Undefined when there is no such file, null when it holds something else. */
type Stored<T> = T | null | undefined;

/**
 * Together with the paths from the synchronization, these make up the spool that an event is
 * handed to.
 */
export interface DesktopGrowthDeps extends Pick<EarlySpool, "environment" | "runtimeGate"> {
  readonly clock: Pick<Clock, "wall">;
  readonly appVersion: string;
  readonly platform: TelemetryPlatform;
  /**
   * With null, the event has no device_id key at all.
   */
  deviceId(): string | null;
}

/**
 * How new users get started: two milestones, each told once. It follows only a profile that was certainly fresh, from the
 * moment in which its user allows it. Files that it cannot read stop it, and stay as they are.
 */
export class DesktopGrowthTelemetry {
  readonly #deps: DesktopGrowthDeps;
  /**
   * Its profile key ties the freshness to one profile; a synchronization for another key can't use
   * it.
   */
  #inspected: GrowthProfileInspection | null = null;
  /** The profile was fresh at this start, and its user has neither been set up nor seen the application ready. */
  #isFreshCandidate = false;
  /**
   * Null until the first synchronization. Until then milestones are ignored, not queued.
   */
  #paths: TelemetryPaths | null = null;
  /** The random id of a followed user. */
  #userId: string | null = null;

  constructor(deps: DesktopGrowthDeps) {
    this.#deps = deps;
  }

  observeProfileInspection(inspection: GrowthProfileInspection): void {
    // Compared before the new inspection is stored. Another profile loses the user id at once, so
    // nothing is told under the previous user's id before the next synchronization.
    if (this.#inspected?.profileKey !== inspection.profileKey) this.#userId = null;
    this.#inspected = inspection;
    this.#isFreshCandidate = inspection.stableCode === "fresh_profile" && !inspection.importedOrMigrated;
  }

  /** The receipt is stored with the settings. After a restart, it proves that the profile was fresh. */
  prepareOnboardingReceipt(
    home: string,
    { enabled, noticeVersion, consentedAtUtc }: TelemetryScopeConsent,
  ): DesktopOnboardingReceipt | null {
    const isFresh = this.#isFreshCandidate && this.#inspected?.profileKey === home;
    // Goes by the consent passed in, not by the mirror, which may still hold the old answer while
    // the settings are being saved. The environment can still forbid it.
    const isAllowed = enabled === true && !environmentForcesOff("growth", this.#deps.environment);
    if (!isFresh || !isAllowed || noticeVersion !== CURRENT_NOTICE_VERSION_BY_SCOPE.growth) return null;
    return {
      schema_version: 1,
      notice_version: noticeVersion,
      consented_at_utc: consentedAtUtc,
      completed_at_utc: this.#now(),
    };
  }

  /** Called when the consent of this profile has been mirrored to these paths. */
  synchronize(profileKey: string, paths: TelemetryPaths, receipt: DesktopOnboardingReceipt | null): void {
    this.#paths = paths;
    // Cleared before the checks, so that each early return below leaves nobody followed, even if
    // an earlier synchronization had found a user.
    this.#userId = null;
    const consent = this.#resolve(paths);
    if (!consent.enabled) return;
    const isInspected = this.#inspected?.profileKey === profileKey;
    // The receipt counts only for the very consent it was made under: both the notice version and
    // the time must match the mirror. If the user has consented anew since, it proves nothing.
    const completed =
      isInspected &&
      !this.#inspected?.importedOrMigrated &&
      receipt?.notice_version === consent.noticeVersion &&
      receipt.consented_at_utc === consent.consentedAtUtc
        ? receipt.completed_at_utc
        : null;
    const cohort = this.#readCohort();
    const userId = this.#readUserId();
    // Null is a file with unexpected content. Going on would write over it.
    if (cohort === null || userId === null) return;
    if (cohort === undefined) {
      const isNewUser = (isInspected && this.#isFreshCandidate) || completed !== null;
      // An id without a cohort is left alone, even for a fresh profile. Without either file, a
      // fresh candidate or a matching receipt is needed to begin.
      if (userId !== undefined || !isNewUser) return;
      // Written first: after a crash in between, the next start finds it and makes the id.
      const begun = { schema_version: 1, state: "active", activated_at_utc: this.#now() };
      if (!this.#write(GROWTH_COHORT_STATE_NAME, begun)) return;
    }
    // If the id can't be written, this is null and milestones are ignored. The cohort file is
    // there by now, so the next synchronization tries again.
    this.#userId = userId ?? this.#createUserId();
    this.#isFreshCandidate = false;
    // Needs the user id set above, since an event of another id is not retried.
    this.#retryPendingMilestones();
    // Runs again at each start that brings the receipt; the enqueued status keeps it from being
    // told twice. The time is that of the set-up, which may lie in an earlier run.
    if (completed) this.#recordMilestone("onboarding_result", completed);
  }

  recordOnboardingCompleted(): void {
    this.#recordMilestone("onboarding_result");
    // A user who allows it only later doesn't count as new any more.
    this.#isFreshCandidate = false;
  }

  recordFirstAppReady(): void {
    this.#recordMilestone("first_app_ready");
    // Also when nothing was recorded: whoever has seen the application ready without being
    // followed can't become a new user afterwards.
    this.#isFreshCandidate = false;
  }

  #retryPendingMilestones(): void {
    const state = this.#readMilestones();
    // Only the status is taken from this snapshot. Recording reads the file again, so the second
    // milestone is written on top of what the first one changed.
    for (const name of MILESTONES) if (state?.[name]?.status === "pending") this.#recordMilestone(name);
  }

  /** The event is on the disk, with its id, before it is handed over. Until that is acknowledged, it is tried again. */
  #recordMilestone(name: Milestone, time = this.#now()): void {
    const paths = this.#paths;
    const userId = this.#userId;
    // Consent is resolved anew for each milestone, so a withdrawal after the synchronization still
    // stops it.
    if (!paths || !userId || !this.#deps.runtimeGate.isOpen || !this.#resolve(paths).enabled) return;
    const state = this.#readMilestones();
    if (!state) return;
    const known = state[name];
    // A pending event can belong to another id when the identity file was lost and made again. It
    // stays as it is and is not sent under either id.
    if (known?.status === "enqueued" || (known && known.event.analytics_user_id !== userId)) return;
    // A stored event wins over the given time: one recorded at 10:00 and retried at 11:00 still
    // says 10:00.
    const event = known?.event ?? this.#buildEvent(name, userId, time);
    // Without this record on the disk nothing is handed over. A crash after the hand-over would
    // otherwise lead to a second event with a new id.
    if (!known && !this.#writeMilestones({ ...state, [name]: { status: "pending", event } })) return;
    const result = spoolEarlyTelemetryEvent({ ...this.#deps, ...paths }, event, this.#deps.clock.wall());
    // A duplicate counts as acknowledged too. That settles a start that died after spooling but
    // before this write: the retry finds its own bytes and only the status changes.
    if (isAcknowledged(result)) this.#writeMilestones({ ...state, [name]: { status: "enqueued", event } });
  }

  #buildEvent(name: Milestone, analytics_user_id: string, time: string): DesktopTelemetryEvent {
    const { appVersion, deviceId, platform } = this.#deps;
    const device_id = deviceId();
    const isOnboarding = name === "onboarding_result";
    // Checked before it is stored, with the same validator that reading the file applies. For
    // onboarding_result the outcome is "completed" and flow_version is 1; for first_app_ready the
    // outcome is null and the flow_version key is absent, because spreading false adds nothing.
    return validateDesktopEarlyTelemetryEvent({
      event_name: name,
      event_version: 1,
      event_id: randomUUID(),
      occurred_at_utc: time,
      source: "desktop",
      app_version: appVersion,
      platform,
      outcome: isOnboarding ? "completed" : null,
      error_code: null,
      duration_ms: null,
      consent_scope: "growth",
      notice_version: CURRENT_NOTICE_VERSION_BY_SCOPE.growth,
      sample_rate: 1,
      analytics_user_id,
      ...(isOnboarding && { flow_version: 1 }),
      ...(device_id !== null && { device_id }),
    });
  }

  #resolve({ consentMirrorPath }: TelemetryPaths) {
    return resolveMirroredConsent(consentMirrorPath, "growth", this.#deps.environment);
  }

  #now(): string {
    return new Date(this.#deps.clock.wall()).toISOString();
  }

  #createUserId(): string | null {
    const value = randomUUID();
    const identity = {
      schema_version: 1,
      kind: "analytics_user_id",
      value,
      created_at_utc: this.#now(),
    };
    // An id that isn't on the disk is not used, since the next start would make a different one
    // for the same user.
    return this.#write(GROWTH_IDENTITY_STATE_NAME, identity) ? value : null;
  }

  /**
   * Only the presence of a valid cohort matters to the callers; its time is checked but not passed
   * on.
   */
  #readCohort(): Stored<true> {
    return this.#read(GROWTH_COHORT_STATE_NAME, ["schema_version", "state", "activated_at_utc"], (cohort) =>
      cohort.state === "active" && isUtcTimestamp(cohort.activated_at_utc) ? true : null,
    );
  }

  #readUserId(): Stored<string> {
    const keys = ["schema_version", "kind", "value", "created_at_utc"];
    return this.#read(GROWTH_IDENTITY_STATE_NAME, keys, ({ created_at_utc, kind, value }) =>
      kind === "analytics_user_id" && isUuidV4(value) && isUtcTimestamp(created_at_utc) ? value : null,
    );
  }

  /** Null when the file holds something else. */
  #readMilestones(): MilestoneState | null {
    const keys = ["schema_version", "marker_kind", ...MILESTONES];
    const state = this.#read(DESKTOP_GROWTH_MILESTONE_STATE_NAME, keys, (stored) => {
      const onboarding_result = parseMilestone(stored.onboarding_result, "onboarding_result");
      const first_app_ready = parseMilestone(stored.first_app_ready, "first_app_ready");
      const isValid = stored.marker_kind === "growth_desktop_milestones";
      // Null is a valid entry here, undefined is not. One bad entry makes the whole file unusable,
      // so a good one beside it is neither retried nor overwritten.
      if (!isValid || onboarding_result === undefined || first_app_ready === undefined) return null;
      return { onboarding_result, first_app_ready };
    });
    // A missing file is the normal beginning, with both milestones open. Null is passed on and
    // stops the recording.
    return state === undefined ? { onboarding_result: null, first_app_ready: null } : state;
  }

  #writeMilestones(state: MilestoneState): boolean {
    const document = { schema_version: 1, marker_kind: "growth_desktop_milestones", ...state };
    return this.#write(DESKTOP_GROWTH_MILESTONE_STATE_NAME, document);
  }

  #read<T>(
    name: string,
    keys: readonly string[],
    parse: (stored: Readonly<Record<string, unknown>>) => T | null,
  ): Stored<T> {
    // Without paths this yields null and not undefined, so the state counts as unusable rather
    // than missing.
    const value = this.#paths && readSmallJson(join(this.#paths.telemetryDirectory, name), STATE_MAX_BYTES);
    if (value === undefined) return undefined;
    const stored = recordOf(value);
    // One key too many is enough for null. A file in another form is thus left alone instead of
    // losing what this code doesn't know.
    return stored?.schema_version === 1 && hasExactKeys(stored, keys) ? parse(stored) : null;
  }

  #write(name: string, document: object): boolean {
    const text = `${JSON.stringify(document)}\n`;
    // Counts bytes with the final line break, not characters, to match the limit on reading.
    if (!this.#paths || Buffer.byteLength(text) > STATE_MAX_BYTES) return false;
    const path = join(this.#paths.telemetryDirectory, name);
    try {
      claimPrivateDirectory(this.#paths.telemetryDirectory);
      // The random part gives each write its own temporary file beside the target.
      return replacePrivateFile(path, `${path}.${randomUUID()}.tmp`, text);
    } catch {
      // A failed write becomes false, and the callers then stop: no id is used and no new event is
      // handed over.
      return false;
    }
  }
}

/** Undefined for what is no record of this milestone. */
function parseMilestone(value: unknown, name: Milestone): MilestoneRecord | null | undefined {
  // Null passes as "not recorded yet" and must stay apart from undefined, which condemns the file.
  if (value === null) return null;
  const record = recordOf(value);
  if (!record || !hasExactKeys(record, ["status", "event"])) return undefined;
  const { status } = record;
  if (!isOneOf(status, ["pending", "enqueued"] as const)) return undefined;
  try {
    const event = validateDesktopEarlyTelemetryEvent(record.event);
    // A valid event under the wrong key is refused too. Otherwise first_app_ready could be sent in
    // the place of onboarding_result.
    return event.event_name === name ? { status, event } : undefined;
  } catch {
    return undefined;
  }
}
