import type { DesktopProfiles } from "../../core/profile-paths.ts";
import { type Engine, type EngineCommand, readDocument } from "../../profile/recovery/engine.ts";
import {
  type DesktopCleanupInspection,
  type DesktopCleanupMode,
  type DesktopCleanupReport,
  inspectionOf,
} from "./cleanup-pages.ts";
import type { DesktopCleanupPreviewStore } from "./cleanup-preview-store.ts";
import { parseDesktopCleanupProtocol } from "./cleanup-protocol.ts";

const DESKTOP_CLEANUP_INSPECT_TIMEOUT_MS = 30_000;
const DESKTOP_CLEANUP_STDOUT_LIMIT = 2 * 1024 * 1024;

export interface CleanupCommandsDeps {
  readonly engine: Pick<Engine, "run">;
  readonly profiles: Pick<DesktopProfiles, "active" | "userDataDir">;
  readonly previews: DesktopCleanupPreviewStore;
}

/** Asks the gateway runtime what a clean-up covers, and lets it delete exactly that. */
export class CleanupCommands {
  readonly #deps: CleanupCommandsDeps;

  constructor(deps: CleanupCommandsDeps) {
    this.#deps = deps;
  }

  /** For a page: the newest listing is the only one that can be approved. */
  async inspectDesktopCleanup(mode: DesktopCleanupMode): Promise<DesktopCleanupInspection> {
    const { previews } = this.#deps;
    previews.clear();
    const report = await this.list(mode);
    return inspectionOf(report, report.outcome === "ready" ? previews.create(report).id : null);
  }

  async list(mode: DesktopCleanupMode): Promise<DesktopCleanupReport> {
    return this.#run("cleanup-inspect", mode, [], {
      isMutating: false,
      timeoutMs: DESKTOP_CLEANUP_INSPECT_TIMEOUT_MS,
      timeoutText: "Cleanup inventory inspection timed out.",
    });
  }

  /** May take as long as it needs: an end in the middle would help nobody. */
  async delete({ mode, revision, transaction_id }: DesktopCleanupReport): Promise<DesktopCleanupReport> {
    const binding = ["--transaction-id", transaction_id, "--expected-revision", String(revision)];
    const confirmation = ["--confirm-user-data", this.#deps.profiles.userDataDir];
    return this.#run("cleanup-apply", mode, [...binding, ...confirmation], {
      isMutating: true,
      mayFinish: true,
    });
  }

  async #run(
    name: string,
    mode: DesktopCleanupMode,
    more: readonly string[],
    rules: Pick<EngineCommand, "isMutating"> & Partial<EngineCommand>,
  ): Promise<DesktopCleanupReport> {
    const { engine, profiles } = this.#deps;
    const command: EngineCommand = {
      name,
      subject: "Cleanup command",
      words: ["recovery", name, ...cleanupSelectorArgs(profiles.userDataDir, mode), ...more, "--json"],
      isOffline: true,
      outputLimit: DESKTOP_CLEANUP_STDOUT_LIMIT,
      ...rules,
    };
    const end = await engine.run(profiles.active, command);
    const report = readDocument(end, command, parseDesktopCleanupProtocol);
    if (report.mode !== mode) throw new Error("Cleanup inventory did not match the requested mode.");
    return report;
  }
}

/** What every clean-up command is told. Pages choose the mode, and nothing else. */
export function cleanupSelectorArgs(userData: string, mode: DesktopCleanupMode): string[] {
  return ["--user-data", userData, "--mode", mode, "--profile-kind", "primary"];
}
