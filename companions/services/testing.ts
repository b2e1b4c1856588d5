/** Starts the built services for tests. */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { createInterface } from "node:readline";
import type { ControlDirectory } from "../common/control.ts";

/** What the services print once they listen. */
export interface Services {
  readonly site: string;
  readonly neighbour: string;
  readonly account: string;
  readonly releases: string;
  /** The account service's certificate, for `NODE_EXTRA_CA_CERTS`. */
  readonly certificate: string;
  end(): Promise<void>;
}

export async function startServices(control: ControlDirectory): Promise<Services> {
  // The path starts at the working directory, so tests must run from the project's root after a
  // build. Standard input is a pipe because closing it is how end asks the services to stop.
  const child = spawn(process.execPath, [join(process.cwd(), "build", "companions", "services.js")], {
    stdio: ["pipe", "pipe", "inherit"],
    env: { ...process.env, ...control.environment },
  });
  const ended = once(child, "exit");
  const failure = ended.then(() => {
    throw new Error("The services have ended.");
  });
  // The child's exit rejects this promise even after an orderly end. Without a handler that would
  // count as an unhandled rejection.
  failure.catch(() => {});
  // The first line is JSON with the addresses. If the child exits before printing it, the race
  // rejects instead of waiting forever.
  const [line] = await Promise.race([once(createInterface(child.stdout), "line"), failure]);
  const end = async () => {
    child.stdin.end();
    await ended;
  };
  return { ...JSON.parse(line), end };
}
