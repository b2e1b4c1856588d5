import { execFile } from "node:child_process";
import { windowsProgram } from "../../core/windows-program.ts";
import { WindowsUpdateSecurityError } from "../update-errors.ts";

/** Runs a fixed script. What it works on travels as JSON and never becomes part of a command. */
export type RunWindowsPowerShellJson = (script: string, input: object) => Promise<unknown>;

const TIMEOUT_MS = 20_000;
const MAX_OUTPUT_BYTES = 64 * 1024;

/** How every script begins: it takes its modules from PowerShell's own folder, whatever stands in the search path. */
export function fixedScript(modules: readonly string[], body: string): string {
  const imports = modules.map((name) => `Import-Module -Name "$PSHOME\\Modules\\${name}\\${name}.psd1"`);
  return [
    "$ErrorActionPreference = 'Stop'",
    "$PSModuleAutoLoadingPreference = 'None'",
    "$ProgressPreference = 'SilentlyContinue'",
    ...imports,
    "$encoding = New-Object System.Text.UTF8Encoding $false",
    "[Console]::InputEncoding = $encoding",
    "[Console]::OutputEncoding = $encoding",
    "$request = [Console]::In.ReadToEnd() | ConvertFrom-Json",
    body,
  ].join("\n");
}

const unavailable = (message: string) => new WindowsUpdateSecurityError("signature_unavailable", message);

export const runWindowsPowerShellJson: RunWindowsPowerShellJson = async (script, input) => {
  if (process.platform !== "win32") {
    throw unavailable("Windows verification is not available on this platform.");
  }
  const encoded = Buffer.from(script, "utf16le").toString("base64");
  const output = await new Promise<string>((resolve, reject) => {
    const child = execFile(
      windowsProgram("powershell"),
      ["-NoLogo", "-NoProfile", "-NonInteractive", "-EncodedCommand", encoded],
      { encoding: "utf8", maxBuffer: MAX_OUTPUT_BYTES, timeout: TIMEOUT_MS, windowsHide: true },
      (error, stdout) => {
        if (error) reject(unavailable("Windows verification could not be completed."));
        else resolve(stdout);
      },
    );
    // It may end before it has read anything.
    child.stdin?.on("error", () => {});
    child.stdin?.end(JSON.stringify(input));
  });
  try {
    return JSON.parse(output.replace(/^\uFEFF/, ""));
  } catch {
    throw unavailable("Windows verification returned an invalid response.");
  }
};
