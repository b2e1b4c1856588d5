import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { windowsProgram } from "../../core/windows-program.ts";

/** What the probe asks of the machine. A test answers for other machines. */
export interface StartIdentityHost {
  readonly platform: NodeJS.Platform;
  readText(path: string): Promise<string>;
  /** Answers what the program printed; fails when it does not start, fails or takes longer than 2 s. */
  run(
    program: string,
    arguments_: readonly string[],
    environment: Readonly<Record<string, string | undefined>>,
  ): Promise<string>;
}

export const thisMachine: StartIdentityHost = {
  platform: process.platform,
  readText: (path) => readFile(path, "utf8"),
  run: (program, arguments_, env) =>
    new Promise((resolve, reject) => {
      const options = {
        env,
        encoding: "utf8",
        timeout: 2000,
        killSignal: "SIGKILL",
        windowsHide: true,
      } as const;
      execFile(program, arguments_, options, (error, output) => (error ? reject(error) : resolve(output)));
    }),
};

const LINUX = "linux-proc-start-ticks:";
const WINDOWS = "windows-creation-filetime:";
const POSIX = "posix-ps-lstart:";

function digitsIdentity(scheme: string, text: string | undefined): string | null {
  return text !== undefined && /^\d+$/.test(text) ? scheme + text : null;
}

/** The status tool pads its date; the gateway writes it with single blanks. */
export function posixPsLstartIdentity(output: string): string | null {
  const words = output.split(/\s+/).filter((word) => word !== "");
  return words.length > 0 ? POSIX + words.join(" ") : null;
}

/**
 * When the process that has this id now was started, in the very text that a gateway writes about itself; null when it
 * cannot be told. It can show that a record is stale, and never grants authority over a process.
 */
export async function desktopProcessStartIdentity(
  pid: number,
  host: StartIdentityHost = thisMachine,
): Promise<string | null> {
  if (!Number.isSafeInteger(pid) || pid < 1) return null;
  try {
    if (host.platform === "linux") {
      const entry = await host.readText(`/proc/${pid}/stat`);
      // The command's name stands in parentheses and may hold blanks and parentheses itself.
      const nameEnd = entry.lastIndexOf(")");
      return nameEnd < 0
        ? null
        : digitsIdentity(
            LINUX,
            entry
              .slice(nameEnd + 1)
              .trim()
              .split(/\s+/)[19],
          );
    }
    if (host.platform === "win32") {
      const command = `$ErrorActionPreference = 'Stop'; (Get-Process -Id ${pid}).StartTime.ToFileTimeUtc()`;
      const arguments_ = ["-NoProfile", "-NonInteractive", "-Command", command];
      const output = await host.run(windowsProgram("powershell"), arguments_, process.env);
      return digitsIdentity(WINDOWS, output.trim());
    }
    const program = existsSync("/bin/ps") ? "/bin/ps" : "ps";
    const environment = { ...process.env, LC_ALL: "C", LANG: "C" };
    return posixPsLstartIdentity(await host.run(program, ["-o", "lstart=", "-p", String(pid)], environment));
  } catch {
    return null;
  }
}

/** True only when the two prove that the process id was given to another process. Every doubt is no conflict. */
export function desktopGatewayStartIdentityConflict(recorded: string, live: string | null): boolean {
  const scheme = [LINUX, WINDOWS, POSIX].find((prefix) => live?.startsWith(prefix));
  return scheme !== undefined && recorded.startsWith(scheme) && recorded !== live;
}
