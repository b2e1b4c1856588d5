/** The gateway runtime: one program whose first words choose what it does. */
import { Control } from "../common/control.ts";
import { cleanupTrees } from "./cleanup-trees.ts";
import { runMigration } from "./migrate/command.ts";
import { probeDraft } from "./probe-draft.ts";
import { runCleanup } from "./recovery/cleanup.ts";
import { runRecovery } from "./recovery/command.ts";
import { runConsolidation } from "./recovery/consolidation.ts";
import { runGateway } from "./serve/gateway.ts";

/** These work on a whole user-data folder; all others on one profile. */
const RECOVERY = [
  { commands: ["consolidate-profiles", "acknowledge-profile-credential"], run: runConsolidation },
  { commands: ["cleanup-inspect", "cleanup-apply"], run: runCleanup },
];

/**
 * Answers the exit status, or null to leave the exit status alone. The recovery and migrate
 * branches drop only the first word, so `recovery cleanup-apply` reaches its runner with
 * `cleanup-apply` still in front.
 */
async function main(words: readonly string[]): Promise<number | null> {
  const [first, second, third] = words;
  if (first === "gateway" && second === "run") {
    await runGateway(words.slice(2), new Control("gateway"));
    return null;
  }
  if (first === "recovery") {
    // A subcommand that no row lists, or a missing one, falls to runRecovery. A new command for a
    // whole user-data folder therefore has to be added to a row.
    const run = RECOVERY.find(({ commands }) => commands.includes(second ?? ""))?.run ?? runRecovery;
    return run(words.slice(1), new Control("recovery"));
  }
  if (first === "migrate") return runMigration(words.slice(1), new Control("migrate"));
  if (first === "models" && second === "probe-draft") return probeDraft(new Control("probe"));
  if (first === "--internal-child" && second === "process-tree" && third === "--desktop-quit-cleanup") {
    return cleanupTrees(new Control("cleanup-trees"));
  }
  process.stderr.write(`pellowmarsh-gateway: unknown command "${first ?? ""}"\n`);
  return 2;
}

main(process.argv.slice(2)).then(
  (status) => {
    // Setting exitCode instead of calling exit lets output still on its way into a pipe arrive
    // before the process ends.
    if (status !== null) process.exitCode = status;
  },
  (error: unknown) => {
    process.stderr.write(`pellowmarsh-gateway: ${error instanceof Error ? error.message : "failed"}\n`);
    // Exits at once, because handles that a failed command left open could keep the process alive.
    process.exit(2);
  },
);
