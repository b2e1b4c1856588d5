/*
 * Compares the folder of the running executable with the folders that the registry names, and
 * starts an installer as a process of its own. Both sides of the comparison pass through the same
 * normal form, so spelling doesn't decide. A refusal carries one of two codes:
 * installation_ambiguous when the answer is readable but doesn't fit, installation_unavailable
 * when there is no usable answer. PowerShell and the process start come in as parameters, and
 * paths follow win32 rules whatever the platform.
 */
import { type SpawnOptions, spawn } from "node:child_process";
import { win32 } from "node:path";
import { recordOf } from "../../core/record.ts";
import { WindowsUpdateHandoffError } from "../update-errors.ts";
import { fixedScript, type RunWindowsPowerShellJson } from "./windows-powershell.ts";
import { isAbsoluteWindowsPath } from "./windows-signature.ts";

const EXECUTABLE = "pellowmarsh.exe";

/** Prints where the installer has noted installations: for this user, and for everybody. */
const WINDOWS_INSTALL_LOCATIONS_SCRIPT = fixedScript(
  ["Microsoft.PowerShell.Utility"],
  `$locations = @()
foreach ($scope in 'CurrentUser', 'LocalMachine') {
  $hive = [Microsoft.Win32.RegistryKey]::OpenBaseKey($scope, 'Registry64')
  try {
    $key = $hive.OpenSubKey($request.key)
    if ($key) {
      try {
        $path = [string]$key.GetValue('InstallLocation', '')
        if ($path.Trim()) { $locations += [ordered]@{ scope = $scope; path = $path } }
      } finally { $key.Close() }
    }
  } finally { $hive.Close() }
}
ConvertTo-Json -Compress -InputObject @($locations)`,
);

const ambiguous = (message: string) => new WindowsUpdateHandoffError("installation_ambiguous", message);
const unavailable = (message: string) => new WindowsUpdateHandoffError("installation_unavailable", message);

/** Fails unless the installer would replace exactly the installation that runs. */
export async function assertUnambiguousWindowsInstallation(
  executablePath: string,
  registryKey: string,
  runPowerShell: RunWindowsPowerShellJson,
): Promise<void> {
  const name = win32.basename(executablePath).toLowerCase();
  if (!isAbsoluteWindowsPath(executablePath) || name !== EXECUTABLE) {
    throw ambiguous("The running Windows installation could not be identified.");
  }
  // Whatever the runner throws is replaced here, so a failed look at the registry carries an
  // installation code and not the signature code that the runner uses.
  const reply = await runPowerShell(WINDOWS_INSTALL_LOCATIONS_SCRIPT, { key: registryKey }).catch(() => {
    throw unavailable("The Windows installation registry could not be checked.");
  });
  // A reply that isn't a list becomes one null and is refused like a bad entry. An empty list is a
  // valid answer: it passes the next check and fails the count after it as ambiguous.
  const folders = Array.isArray(reply) ? reply.map(readLocation) : [null];
  // One unreadable entry spoils the whole answer. Dropping it could make two installations look
  // like one.
  if (folders.includes(null)) {
    throw unavailable("The Windows installation registry returned invalid information.");
  }
  // With two installations, the installer would choose one, even when both name the same folder.
  if (folders.length !== 1 || folders[0] !== comparable(win32.dirname(executablePath))) {
    throw ambiguous("Use the installer wizard to select the Windows installation to update.");
  }
}

function readLocation(entry: unknown): string | null {
  // An entry that is no record leaves both fields undefined, which ends in null instead of a
  // TypeError.
  const { scope, path } = recordOf(entry) ?? {};
  const isKnown = scope === "CurrentUser" || scope === "LocalMachine";
  return isKnown && isAbsoluteWindowsPath(path) ? comparable(path) : null;
}

/** Windows finds a folder under any letter case. */
function comparable(path: string): string {
  // For example, "C:/Apps/Old/../Marsh/" becomes "c:\apps\marsh". The separator at the end has to
  // go because dirname gives the running folder without one.
  return win32
    .normalize(path)
    .replace(/[\\/]+$/, "")
    .toLowerCase();
}

/** Starts a program; a test looks at what would happen instead. */
export type StartInstaller = (
  path: string,
  words: readonly string[],
  options: SpawnOptions,
) => { once(event: "spawn" | "error", listener: (error?: Error) => void): unknown; unref(): void };

export const startInstaller: StartInstaller = (path, words, options) => spawn(path, words, options);

/** Completes once the installer's process exists. From then on it may replace files. */
export async function launchWindowsInstaller(path: string, start: StartInstaller): Promise<void> {
  const failed = (message: string) => new WindowsUpdateHandoffError("install_failed", message);
  if (!isAbsoluteWindowsPath(path) || !/\.exe$/i.test(path)) {
    throw failed("The verified installer path is invalid.");
  }
  try {
    const installer = start(path, ["--updated"], {
      cwd: win32.dirname(path),
      detached: true,
      stdio: "ignore",
      windowsHide: false,
    });
    // A program that can't be started is often reported by an event and not by a throw, so both
    // ways have to end in the catch below.
    await new Promise<void>((resolve, reject) => {
      installer.once("spawn", () => resolve());
      installer.once("error", reject);
    });
    // Together with detached and the ignored stdio, this lets the application end while the
    // installer goes on.
    installer.unref();
  } catch {
    throw failed("The Windows installer could not be started.");
  }
}
