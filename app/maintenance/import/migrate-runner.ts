import { messageOf } from "../../core/message-of.ts";
import type { DesktopProfilePaths } from "../../core/profile-paths.ts";
import type { Engine } from "../../profile/recovery/engine.ts";

/** In characters. A report names whatever an import moves. */
const MIGRATE_OUTPUT_LIMIT = 32 * 1024 * 1024;

export interface MigrateCommandResult {
  /** The command ended with status 0. */
  readonly ok: boolean;
  readonly stdout: string;
  /** Its first lines, or why there is no output. */
  readonly stderr: string;
}

/**
 * Runs an import command of the gateway runtime for this profile, which no argument can change. An import can commit and
 * fail all the same, so whatever goes wrong is an answer. Fails only when there is no runtime.
 */
export async function runMigrateCli(
  engine: Pick<Engine, "start">,
  profile: DesktopProfilePaths,
  [subcommand, ...options]: readonly [subcommand: string, ...options: string[]],
  timeoutMs?: number,
): Promise<MigrateCommandResult> {
  const isApplying = options.includes("--apply");
  const { result, ended } = await engine.start(profile, {
    words: ["migrate", subcommand, ...options],
    name: `migrate ${subcommand}`,
    subject: "Migration command",
    isMutating: isApplying,
    isOffline: subcommand === "verify-pellowmarsh-import",
    outputLimit: MIGRATE_OUTPUT_LIMIT,
    ...(timeoutMs !== undefined && {
      timeoutMs,
      timeoutText: `Candidate metadata inspection exceeded ${timeoutMs}ms.`,
    }),
    ...(isApplying && { mayFinish: true }),
  });
  const answer = await result.then(
    ({ code, errorOutput, output }) => ({ ok: code === 0, stdout: output, stderr: errorOutput }),
    (failure) => ({ ok: false, stdout: "", stderr: messageOf(failure) }),
  );
  await ended;
  return answer;
}
