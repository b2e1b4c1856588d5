import type { Ground } from "../core/ground.ts";
import { messageOf } from "../core/message-of.ts";
import { readSourceCommitId, sourceTelemetryVersion } from "./build-identity.ts";
import { ConsentSync } from "./consent-sync.ts";
import { normalizedCrashFingerprintReason } from "./crash-words.ts";
import { createDeviceIdProvider } from "./device-identity.ts";
import { DesktopGrowthTelemetry } from "./growth.ts";
import { monitoredFetch } from "./monitored-fetch.ts";
import { DesktopReliabilityTelemetry } from "./reliability.ts";
import { DesktopTelemetryRuntimeGate } from "./runtime-gate.ts";
import { StartReports } from "./start-reports.ts";
import { telemetryPlatform } from "./telemetry-words.ts";

export interface TelemetryNeighbours {
  /** The checkout that an unpackaged application runs from. */
  readonly repoRoot: string;
  /** Whether the user has the application in front of them. */
  desktopReliabilityIsForeground(): boolean;
}

/**
 * What the application reports of itself, as far as its user allows: small files, which the gateway forwards. Made before every
 * other room, so that its session ends first. A report that fails never disturbs the room that makes it.
 */
export function createTelemetry(
  ground: Ground,
  { repoRoot, desktopReliabilityIsForeground }: TelemetryNeighbours,
) {
  const { application, clock, desktopProcessStartedAt, leaving, log } = ground;
  const quietly =
    <W extends unknown[]>(report: (...words: W) => void) =>
    (...words: W): void => {
      try {
        report(...words);
      } catch (error) {
        log("desktop_telemetry_report_failed", { error: messageOf(error) });
      }
    };

  const runtimeGate = new DesktopTelemetryRuntimeGate();
  const commit = application.isPackaged ? null : readSourceCommitId(repoRoot);
  const recorder = {
    ...ground,
    runtimeGate,
    appVersion: application.version,
    telemetryAppVersion: sourceTelemetryVersion(application.version, commit),
    platform: telemetryPlatform(application.platform),
    processStartedAtMs: desktopProcessStartedAt,
    deviceId: createDeviceIdProvider(),
  };
  const reliability = new DesktopReliabilityTelemetry(recorder);
  const growth = new DesktopGrowthTelemetry(recorder);
  const starts = new StartReports({ ...recorder, reliability, growth });
  const refreshForeground = () => reliability.setForeground(desktopReliabilityIsForeground());
  const consent = new ConsentSync({
    ...ground,
    runtimeGate,
    synchronized: ({ home }, paths, credential) => {
      const receipt = credential?.configAuthority === "generated" && credential.growthOnboardingReceipt;
      quietly(() => reliability.synchronize(paths))();
      quietly(() => growth.synchronize(home, paths, receipt || null))();
      quietly(refreshForeground)();
    },
  });
  const finishSession = quietly(() => reliability.finishSession());
  leaving.join({ id: "telemetry", leave: finishSession });

  return {
    get gatewayStartTelemetryAttempt() {
      return starts.gatewayStartTelemetryAttempt;
    },
    set gatewayStartTelemetryAttempt(attempt) {
      starts.gatewayStartTelemetryAttempt = attempt;
    },
    createGatewayStartTelemetryAttempt: () => starts.createGatewayStartTelemetryAttempt(),
    beginGatewayStartTelemetry: quietly(starts.beginGatewayStartTelemetry.bind(starts)),
    advanceGatewayStartTelemetry: quietly(starts.advanceGatewayStartTelemetry.bind(starts)),
    finishGatewayStartTelemetry: quietly(starts.finishGatewayStartTelemetry.bind(starts)),
    observeAppStartStage: quietly(starts.observeAppStartStage.bind(starts)),
    finishAppStartSuccess: quietly(starts.finishAppStartSuccess.bind(starts)),
    finishAppStartFailure: quietly(starts.finishAppStartFailure.bind(starts)),

    recordCrash: quietly(reliability.recordCrash.bind(reliability)),
    /** `reason` is the engine's word for why the page's process has gone. */
    recordRendererCrash: quietly((reason: string) => {
      if (reason === "clean-exit") return;
      reliability.recordCrash({
        component: "desktop_renderer",
        errorCode: reason === "killed" ? "renderer_killed" : "renderer_crashed",
        reason: normalizedCrashFingerprintReason(reason),
      });
    }),
    desktopMonitoredFetch: monitoredFetch(clock, {
      recordMonitoredRequest: quietly(reliability.recordMonitoredRequest.bind(reliability)),
    }),
    setForeground: quietly(reliability.setForeground.bind(reliability)),
    beginStall: quietly(reliability.beginStall.bind(reliability)),
    endStall: quietly(reliability.endStall.bind(reliability)),
    finishSession,
    /** For an exit after which nothing may be written: the profile has just been deleted. */
    abandonSession: quietly(reliability.abandonSession.bind(reliability)),

    recordUpdateResult: quietly(reliability.recordUpdateResult.bind(reliability)),
    /** Comes right before an installer or the updater takes over, so that the next start can tell how that went. */
    markUpdateHandoff: quietly(reliability.markUpdateHandoff.bind(reliability)),
    /** Takes that back: nobody has taken over. */
    clearUpdateHandoff: quietly(reliability.clearUpdateHandoff.bind(reliability)),

    closeTelemetryGate: () => consent.closeTelemetryGate(),
    syncDesktopConsentMirror: () => consent.syncDesktopConsentMirror(),
    /** Has nothing collected, whatever the user allows, until the next synchronisation. */
    writeDesktopConsentMirror: consent.writeClosedMirror.bind(consent),
    /**
     * For an operation that replaces or deletes the profile. After the pause, the next synchronisation starts telemetry again.
     */
    pauseForMaintenance: () => consent.pauseForMaintenance(),

    observeProfileInspection: quietly(growth.observeProfileInspection.bind(growth)),
    prepareOnboardingReceipt: growth.prepareOnboardingReceipt.bind(growth),
    recordOnboardingCompleted: quietly(growth.recordOnboardingCompleted.bind(growth)),
  };
}
