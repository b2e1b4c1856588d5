import { type ChildProcess, spawn } from "node:child_process";
import type { Clock } from "../core/clock.ts";
import type { DesktopProfiles } from "../core/profile-paths.ts";
import { recordOf } from "../core/record.ts";
import { PROVIDER_BY_ID } from "../profile/catalogs/provider-catalog.ts";
import { parseJson } from "../profile/parse-json.ts";
import {
  type GatewayRuntimes,
  RUNTIME_OUTPUT_ENVIRONMENT,
  runtimeCommandArgs,
} from "../profile/recovery/gateway-runtime.ts";
import type { DesktopSettingsPayload } from "../profile/settings/settings-payload.ts";
import type { OnboardingProbeResult } from "./onboarding-results.ts";

/** In characters of the decoded output. */
const ONBOARDING_PROBE_STDOUT_LIMIT = 256 * 1024;
export const ONBOARDING_PROBE_TIMEOUT_MS = 40_000;
/** How long the runtime itself waits for the provider. */
const PROVIDER_TIMEOUT_SECONDS = 30;

export interface ProviderProbeDeps {
  readonly clock: Clock;
  readonly profiles: Pick<DesktopProfiles, "active">;
  readonly runtimes: Pick<GatewayRuntimes, "resolveGatewayRuntime" | "desktopChildEnvironment">;
}

/** One connection test at a time. Its child holds the typed key, so it ends when nobody waits for it any more. */
export class ProviderProbe {
  readonly #deps: ProviderProbeDeps;
  #running = new AbortController();

  constructor(deps: ProviderProbeDeps) {
    this.#deps = deps;
  }

  run(payload: DesktopSettingsPayload): Promise<OnboardingProbeResult> {
    this.end();
    this.#running = new AbortController();
    return probeOnboardingProvider(this.#deps, payload, this.#running.signal);
  }

  end(): void {
    this.#running.abort();
  }
}

/**
 * Lets the gateway runtime try the typed model service. The key goes to its standard input alone: arguments and
 * environment are there for every program of the user to read. Fails when there is no verdict.
 */
async function probeOnboardingProvider(
  { clock, profiles, runtimes }: ProviderProbeDeps,
  payload: DesktopSettingsPayload,
  signal: AbortSignal,
): Promise<OnboardingProbeResult> {
  const providerId = probeText(payload.provider, 120).toLowerCase();
  const entry = PROVIDER_BY_ID.get(providerId);
  if (!entry) return failed("invalid_config", "Choose a supported provider.");
  const model = probeText(payload.model, 500);
  if (!model) return failed("invalid_config", "Enter a model before verifying the configuration.");
  const apiKey = probeText(payload.apiKey, 64 * 1024);
  if (entry.requiresApiKey && !apiKey) {
    return failed("auth_invalid", `Enter the ${entry.label} API key before verifying the configuration.`);
  }
  const baseUrl = probeText(payload.baseUrl, 2048) || entry.baseUrl;

  const runtime = await runtimes.resolveGatewayRuntime();
  signal.throwIfAborted();
  const child = spawn(runtime.command, runtimeCommandArgs(runtime, ["models", "probe-draft"]), {
    cwd: runtime.cwd,
    env: runtimes.desktopChildEnvironment(profiles.active, RUNTIME_OUTPUT_ENVIRONMENT),
    stdio: ["pipe", "pipe", "pipe"],
    windowsHide: true,
    signal,
  });
  const draft = { providerId, model, apiKey, baseUrl, timeout: PROVIDER_TIMEOUT_SECONDS };
  return probeResult(await outputOf(child, JSON.stringify(draft), clock));
}

/** What the child prints until it ends. Fails when it can't start, takes too long or prints too much. */
function outputOf(child: ChildProcess, input: string, clock: Clock): Promise<string> {
  return new Promise((resolve, reject) => {
    const giveUp = (message: string) => {
      cancelTimeout();
      reject(new Error(message));
      child.kill();
    };
    const cancelTimeout = clock.after(ONBOARDING_PROBE_TIMEOUT_MS, () =>
      giveUp("Configuration verification timed out."),
    );
    let output = "";
    child.stdout?.setEncoding("utf8").on("data", (text: string) => {
      if (output.length > ONBOARDING_PROBE_STDOUT_LIMIT) return;
      output += text;
      if (output.length > ONBOARDING_PROBE_STDOUT_LIMIT) {
        giveUp("Configuration verification returned too much data.");
      }
    });
    // May hold local details: read, so that the child never waits, and forgotten.
    child.stderr?.resume();
    child.once("error", (error) => {
      cancelTimeout();
      reject(error);
    });
    // The output may still arrive after the exit.
    child.once("close", () => {
      cancelTimeout();
      resolve(output);
    });
    // A runtime that ends early doesn't read its input. That is no failure: its output counts.
    child.stdin?.on("error", () => {});
    child.stdin?.end(input);
  });
}

function probeResult(output: string): OnboardingProbeResult {
  let reply: unknown = null;
  try {
    reply = parseJson(output);
  } catch {
    // Said below.
  }
  if (reply === null) throw new Error("Configuration verification did not return a valid result.");
  const { ok, kind, detail, latency_ms } = recordOf(reply) ?? {};
  const latency = Math.max(0, Math.round(Number(latency_ms)));
  const latencyMs = Number.isFinite(latency) ? latency : 0;
  if (ok === true) return { ok, failureKind: "", message: "", latencyMs };
  return {
    ok: false,
    failureKind: probeText(kind, 120) || "probe_failed",
    message: probeText(detail, 2000) || "Configuration verification failed.",
    latencyMs,
  };
}

function failed(failureKind: string, message: string): OnboardingProbeResult {
  return { ok: false, failureKind, message, latencyMs: 0 };
}

/** Whatever is no text counts as an empty one. */
function probeText(value: unknown, maximumLength: number): string {
  return typeof value === "string" ? value.trim().slice(0, maximumLength) : "";
}
