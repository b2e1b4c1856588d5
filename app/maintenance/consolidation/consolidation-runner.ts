import type { DesktopProfilePaths } from "../../core/profile-paths.ts";
import { type Engine, readDocument } from "../../profile/recovery/engine.ts";
import {
  RECOVERY_MUTATING_COMMAND_TIMEOUT_MS,
  RECOVERY_STDOUT_LIMIT,
} from "../../profile/recovery/recovery-runner.ts";
import {
  type DesktopProfileConsolidationResult,
  parseDesktopProfileConsolidationProtocol,
} from "./consolidation-protocol.ts";

/**
 * Runs a command that works on all profiles of the user at once. The caller holds a writer slot. Fails unless the exit
 * status agrees with the document.
 */
export async function runDesktopProfileConsolidationCli(
  engine: Pick<Engine, "run">,
  profile: DesktopProfilePaths,
  commandArgs: readonly [name: string, ...options: string[]],
): Promise<DesktopProfileConsolidationResult> {
  const command = {
    words: ["recovery", ...commandArgs],
    name: commandArgs[0],
    subject: "Desktop profile consolidation",
    isMutating: true,
    isOffline: true,
    timeoutMs: RECOVERY_MUTATING_COMMAND_TIMEOUT_MS,
    outputLimit: RECOVERY_STDOUT_LIMIT,
  };
  const end = await engine.run(profile, command);
  const result = readDocument(end, command, parseDesktopProfileConsolidationProtocol);
  const { outcome } = result;
  if (end.code !== (outcome === "blocked" ? 2 : 0)) {
    throw new Error(`${command.subject} returned ${outcome} with exit code ${end.code ?? "unknown"}.`);
  }
  return result;
}
