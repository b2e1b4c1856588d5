import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { DesktopProfiles } from "../core/profile-paths.ts";
import { readConsentMirror, resolveMirroredConsent } from "./consent-mirror.ts";
import { ConsentSync } from "./consent-sync.ts";
import { DesktopTelemetryRuntimeGate } from "./runtime-gate.ts";

/** What happens in the moment before a file is replaced; it may fail. */
let beforeReplace = () => {};
vi.mock("../core/atomic-write-file.ts", async (original) => {
  const { atomicWriteFile } = await original<typeof import("../core/atomic-write-file.ts")>();
  return {
    atomicWriteFile: async (...words: Parameters<typeof atomicWriteFile>) => {
      beforeReplace();
      await atomicWriteFile(...words);
    },
  };
});

const OFF = "[privacy]\ndisable_network_observability = true\n";

let userDataDir: string;
let profiles: DesktopProfiles;
let gate: DesktopTelemetryRuntimeGate;
const synchronized = vi.fn<() => void>();
let consent: ConsentSync;
let mirror: string;
beforeEach(() => {
  beforeReplace = () => {};
  userDataDir = mkdtempSync(join(tmpdir(), "consent-"));
  profiles = new DesktopProfiles({ userDataDir });
  mkdirSync(profiles.home);
  gate = new DesktopTelemetryRuntimeGate();
  synchronized.mockClear();
  consent = new ConsentSync({ profiles, runtimeGate: gate, synchronized });
  mirror = join(profiles.home, "state", "telemetry", "desktop-consent-mirror.json");
});
afterEach(() => rmSync(userDataDir, { recursive: true, force: true }));

const configure = (text: string) => writeFileSync(profiles.configPath, text);
const allowed = () =>
  (["reliability", "growth"] as const).map((scope) => resolveMirroredConsent(mirror, scope, {}).enabled);

it.each<[string, boolean, string | null, string | null]>([
  ["nothing was chosen", true, "", null],
  ["there is no configuration", false, null, null],
  ["reporting is off", false, OFF, null],
  ["reporting is off in the credential alone", false, "", '{"disableNetworkObservability": true}'],
  ["one scope is declined", false, "[privacy]\nproduct_analytics_enabled = false", null],
  [
    "a text holds something that looks like a later choice",
    false,
    `[privacy]\nreliability_diagnostics_enabled = false\n[notes]\ntext = """\n[privacy]\nreliability_diagnostics_enabled = true\n"""`,
    null,
  ],
  ["it cannot be told", false, "privacy = { reliability_diagnostics_enabled = true }", null],
])("when %s, both scopes are allowed: %s", async (_, isAllowed, config, credential) => {
  if (config !== null) configure(config);
  if (credential !== null) writeFileSync(profiles.credentialPath, credential);
  await consent.syncDesktopConsentMirror();
  expect(allowed()).toEqual([isAllowed, isAllowed]);
  expect([gate.isOpen, synchronized.mock.calls.length]).toEqual([true, 1]);
  expect(lstatSync(mirror).mode & 0o777).toBe(0o600);
});

it("never lets a late write bring back what was withdrawn meanwhile", async () => {
  configure("");
  beforeReplace = () => configure(OFF);
  await consent.syncDesktopConsentMirror();
  expect(allowed()).toEqual([false, false]);

  // A save closes the mirror while a synchronisation is under way, and commits.
  beforeReplace = () => {};
  configure("");
  const earlier = consent.syncDesktopConsentMirror();
  const closed = consent.writeClosedMirror(profiles.active, "");
  await Promise.all([earlier, closed]);
  expect([gate.isOpen, readConsentMirror(mirror)?.growth.forced_off]).toEqual([false, true]);
  await consent.syncDesktopConsentMirror();
  expect([gate.isOpen, ...allowed()]).toEqual([true, true, true]);
});

it("removes a mirror that it cannot replace, but never a link", async () => {
  configure("");
  await consent.syncDesktopConsentMirror();
  configure(OFF);
  beforeReplace = () => {
    throw new Error("The disk is full.");
  };
  await expect(consent.syncDesktopConsentMirror()).rejects.toThrow("The disk is full.");
  expect([existsSync(mirror), gate.isOpen]).toEqual([false, false]);

  const target = join(userDataDir, "target");
  writeFileSync(target, "somebody else's");
  symlinkSync(target, mirror);
  await expect(consent.syncDesktopConsentMirror()).rejects.toThrow("target is not a regular file");
  expect([readFileSync(mirror, "utf8"), lstatSync(mirror).isSymbolicLink()]).toEqual([
    "somebody else's",
    true,
  ]);
});

it.each([
  ["a credential that nobody can read", "", "{", /credential is invalid/, false],
  ["a state directory that nobody can find", 'state_dir = "~other/x"', "{}", /not a supported path/, null],
  [
    "a damaged configuration, without repeating it",
    'api_key = "secret',
    "{}",
    /^config.toml is not valid.$/,
    null,
  ],
])("stays closed because of %s", async (_, config, credential, message, isAllowed) => {
  configure(config);
  writeFileSync(profiles.credentialPath, credential);
  const failure: Error = await consent.syncDesktopConsentMirror().then(
    () => new Error("none"),
    (error) => error,
  );
  expect(failure.message).toMatch(message);
  expect(gate.isOpen).toBe(false);
  expect(existsSync(mirror) ? allowed()[0] : null).toBe(isAllowed);
});

it("leaves the profile alone during a pause", async () => {
  const { signal } = new AbortController();
  configure("");
  const begun = new Promise<void>((resolve) => {
    beforeReplace = resolve;
  });
  const underWay = consent.syncDesktopConsentMirror();
  await begun;
  const pause = consent.pauseForMaintenance();
  await pause.wait(signal);
  await underWay;
  expect([gate.isOpen, existsSync(mirror)]).toEqual([false, true]);
  rmSync(profiles.home, { recursive: true });
  await Promise.all([consent.syncDesktopConsentMirror(), consent.writeClosedMirror(profiles.active, null)]);
  expect([gate.isOpen, existsSync(profiles.home)]).toEqual([false, false]);
  pause.resume();
  await consent.syncDesktopConsentMirror();
  expect([gate.isOpen, existsSync(mirror)]).toEqual([true, true]);
});

it.each([
  [true, {}],
  [
    true,
    { enabled: true, notice_version: "reliability-v1", consented_at_utc: "2026-01-01T00:00:00.123456Z" },
  ],
  [null, { consented_at_utc: "2026-01-01T00:00:00.1234567Z" }],
  [null, { consented_at_utc: "2026-01-01T00:00:00+00:00" }],
  [null, { extra: 1 }],
  ["consent_declined", { enabled: false }],
  ["consent_incomplete", { notice_version: null }],
  ["notice_stale", { notice_version: "reliability-v0" }],
  ["forced_off", { enabled: null, forced_off: true }],
])("a mirrored grant answers %s with %j", (expected, change) => {
  const scope = {
    enabled: true,
    notice_version: "reliability-v1",
    consented_at_utc: null,
    forced_off: false,
  };
  const document = { schema_version: 1, reliability: { ...scope, ...change }, growth: scope };
  mkdirSync(join(mirror, ".."), { recursive: true });
  writeFileSync(mirror, JSON.stringify(document));
  const { blockReason, enabled } = resolveMirroredConsent(mirror, "reliability", {});
  expect(enabled || blockReason).toBe(expected ?? "missing_or_invalid_mirror");
});
