/**
 * Forwards the events that the shell leaves as files, which here means to note them in the event log. The consent mirror is
 * asked before each. What the user has declined is thrown away.
 */
import { randomUUID } from "node:crypto";
import { appendFileSync, readdirSync, renameSync, rmSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import type { Control } from "../../common/control.ts";
import {
  isDirectory,
  isMissing,
  makePrivateDirectory,
  readOptional,
  replaceFile,
} from "../../common/files.ts";
import { record } from "../../common/http.ts";
import { type ConfigTable, configuredDirectory } from "../configuration.ts";
import type { Profile } from "../profile.ts";

const NOTICES = { reliability: "reliability-v1", growth: "growth-v2" } as const;
const SCOPES = ["reliability", "growth"] as const;
type Scope = (typeof SCOPES)[number];

const PAUSE_MS = 250;

function parse(bytes: Buffer | null): Readonly<Record<string, unknown>> | null {
  try {
    return bytes && record(JSON.parse(bytes.toString("utf8")));
  } catch {
    return null;
  }
}

export class TelemetryForwarder {
  readonly #control: Control;
  readonly #isSwitchedOff: boolean;
  readonly #directory: string;
  readonly #spool: string;
  readonly #mirror: string;
  /** The ids that have gone out: an event can come again after it was fetched. */
  readonly #ledger: string;
  #timer: NodeJS.Timeout | null = null;

  constructor(profile: Profile, config: ConfigTable, environment: NodeJS.ProcessEnv, control: Control) {
    const state = configuredDirectory(config, "state_dir", profile.home, homedir()) ?? profile.state;
    this.#control = control;
    this.#isSwitchedOff = environment.PELLOWMARSH_PRIVACY_DISABLE_NETWORK_OBSERVABILITY === "1";
    this.#directory = join(state, "telemetry");
    this.#spool = join(this.#directory, "desktop-early-spool");
    this.#mirror = join(this.#directory, "desktop-consent-mirror.json");
    this.#ledger = join(this.#directory, "gateway-forwarded");
    if (this.#isDeclined(config)) this.#forget();
  }

  watch(): void {
    void this.#forward()
      .catch((error: NodeJS.ErrnoException) => this.#failed(error))
      .finally(() => {
        this.#timer = setTimeout(() => this.watch(), PAUSE_MS).unref();
      });
  }

  /** The gateway goes on when this fails, for example because the disk is full. */
  #failed({ code }: NodeJS.ErrnoException): void {
    this.#control.note("telemetry-failed", { code });
  }

  /** The user has edited `[privacy]` while the gateway runs. */
  consentChanged(config: ConfigTable): void {
    if (this.#isDeclined(config)) this.#forget();
    else this.#publish(true);
  }

  /** Adds the turns of this gateway to those of the shell's session. */
  leave(turns: number): void {
    if (this.#timer) clearTimeout(this.#timer);
    const folder = join(this.#spool, "reliability");
    const session = parse(readOptional(join(folder, ".desktop-reliability-session.tmp")))?.app_session_id;
    if (typeof session !== "string" || !this.#isGranted("reliability")) return;
    const path = join(folder, `.desktop-reliability-turns-${session}.tmp`);
    const before = parse(readOptional(path));
    const counts = {
      schema_version: 1,
      app_session_id: session,
      turn_count: Number(before?.turn_count ?? 0) + turns,
      stalled_turn_count: 0,
      stall_count: 0,
      last_observed_at_ms: Date.now(),
    };
    try {
      replaceFile(path, JSON.stringify(counts));
    } catch (error) {
      this.#failed(error as NodeJS.ErrnoException);
    }
  }

  /** What the mirror cannot tell, because the shell reads only the simple forms of `[privacy]`. */
  #isDeclined({ privacy }: ConfigTable): boolean {
    const { disable_network_observability, reliability_diagnostics_enabled, product_analytics_enabled } =
      record(privacy) ?? {};
    return (
      this.#isSwitchedOff ||
      (disable_network_observability ?? false) !== false ||
      (reliability_diagnostics_enabled ?? true) !== true ||
      (product_analytics_enabled ?? true) !== true
    );
  }

  #publish(enabled: boolean): void {
    const time = enabled ? new Date().toISOString().replace("Z", "000Z") : null;
    const consent = (scope: Scope) => ({
      enabled,
      notice_version: enabled ? NOTICES[scope] : null,
      consented_at_utc: time,
      forced_off: false,
    });
    const mirror = { schema_version: 1, reliability: consent("reliability"), growth: consent("growth") };
    try {
      makePrivateDirectory(this.#directory);
      replaceFile(this.#mirror, `${JSON.stringify(mirror)}\n`);
    } catch (error) {
      // Without a mirror, nothing is allowed.
      rmSync(this.#mirror, { force: true });
      this.#failed(error as NodeJS.ErrnoException);
    }
  }

  /** The mirror comes first, then the folders move away: a program that still writes then finds no folder. */
  #forget(): void {
    // Without a mirror nothing is allowed anyway.
    if (!isDirectory(this.#directory)) return;
    this.#publish(false);
    if (!isDirectory(this.#spool)) return;
    for (const scope of SCOPES.filter((name) => isDirectory(join(this.#spool, name)))) {
      renameSync(join(this.#spool, scope), join(this.#spool, `.revoked-${scope}-${randomUUID()}`));
    }
    for (const name of readdirSync(this.#spool).filter((entry) => entry.startsWith(".revoked-"))) {
      rmSync(join(this.#spool, name), { recursive: true });
    }
    this.#control.note("telemetry-forgotten");
  }

  #isGranted(scope: Scope): boolean {
    const consent = record(parse(readOptional(this.#mirror))?.[scope]);
    return consent?.enabled === true && consent.forced_off === false;
  }

  /** Also takes up what a gateway that died had claimed: only one gateway can hold the profile. */
  async #forward(): Promise<void> {
    for (const scope of SCOPES) {
      const folder = join(this.#spool, scope);
      const names = isDirectory(folder) ? readdirSync(folder) : [];
      for (const name of names) {
        const id = /^([0-9a-f-]{36})\.(?:ready|processing\.\d+)$/.exec(name)?.[1];
        if (!id || !this.#isGranted(scope)) continue;
        const claim = join(folder, `${id}.processing.${process.pid}`);
        try {
          renameSync(join(folder, name), claim);
        } catch (error) {
          // The shell throws away what nobody has fetched for a week.
          if (isMissing(error)) continue;
          throw error;
        }
        await this.#control.strike("telemetry");
        const content = parse(readOptional(claim));
        if (content && !this.#hasForwarded(id)) {
          appendFileSync(this.#ledger, `${id}\n`, { mode: 0o600 });
          this.#control.note("forwarded", { content });
        }
        rmSync(claim, { force: true });
      }
    }
  }

  #hasForwarded(id: string): boolean {
    return readOptional(this.#ledger)?.includes(id) === true;
  }
}
