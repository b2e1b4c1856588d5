/*
 * Decides whether an installer file may be used, from a report that PowerShell gives about its
 * signature and product version. The checks run from the cheap to the costly: path and policy
 * first, then the script, then the shape of its reply, and last what the reply says. Failures keep
 * two meanings apart: signature_invalid is a verdict on the file or its path,
 * signature_unavailable means that no verdict was reached.
 */
import { win32 } from "node:path";
import { recordOf } from "../../core/record.ts";
import { saysItIsOld } from "../finding/release-version.ts";
import type { WindowsUpdateSigningPolicy } from "../release-settings.ts";
import { WindowsUpdateSecurityError } from "../update-errors.ts";
import { fixedScript, type RunWindowsPowerShellJson } from "./windows-powershell.ts";

/**
 * Without a signer, thumbprint and subject are still strings. An unsigned file therefore gives a
 * complete report and is refused as invalid, not as unavailable.
 */
const WINDOWS_INSTALLER_SIGNATURE_SCRIPT = fixedScript(
  ["Microsoft.PowerShell.Utility", "Microsoft.PowerShell.Security"],
  `$signature = Get-AuthenticodeSignature -LiteralPath $request.path
$signer = $signature.SignerCertificate
[ordered]@{
  status = $signature.Status.ToString()
  thumbprint = if ($signer) { $signer.Thumbprint } else { '' }
  subject = if ($signer) { $signer.Subject } else { '' }
  timestamped = [bool]$signature.TimeStamperCertificate
  productVersion = try {
    [string][System.Diagnostics.FileVersionInfo]::GetVersionInfo($request.path).ProductVersion
  } catch { '' }
} | ConvertTo-Json -Compress`,
);

const invalid = (message: string) => new WindowsUpdateSecurityError("signature_invalid", message);
const unavailable = (message: string) => new WindowsUpdateSecurityError("signature_unavailable", message);

/** Whether a path names one place on Windows, wherever this runs. */
export function isAbsoluteWindowsPath(path: unknown): path is string {
  return typeof path === "string" && win32.isAbsolute(path) && !path.includes("\0");
}

/**
 * Fails unless the installer was signed by the release certificate, in the company's name and with a time stamp, and is newer
 * than the running version. Its name doesn't tell that: an old installer has a good signature too.
 */
export async function verifyWindowsInstaller(
  path: string,
  runningVersion: string,
  { certificateSha1, publisherSubjectContains }: WindowsUpdateSigningPolicy,
  runPowerShell: RunWindowsPowerShellJson,
): Promise<void> {
  if (!isAbsoluteWindowsPath(path)) throw invalid("The installer path is invalid.");
  // A blank publisher has to stop here, because includes("") is true for every subject and the
  // name check below would then accept any signer.
  if (!/^[0-9a-f]{40}$/i.test(certificateSha1) || !publisherSubjectContains.trim()) {
    throw unavailable("The embedded Windows signing policy is invalid.");
  }
  let reply: unknown;
  try {
    reply = await runPowerShell(WINDOWS_INSTALLER_SIGNATURE_SCRIPT, { path });
  } catch (error) {
    // The runner's own errors already carry a code and a message. Anything else gets the
    // unavailable code, since it says nothing about the file.
    if (error instanceof WindowsUpdateSecurityError) throw error;
    throw unavailable("Windows signature verification is unavailable.");
  }
  const report = recordOf(reply);
  if (!report) throw unavailable("Windows signature verification returned an invalid response.");
  const { status, thumbprint, subject, timestamped } = report;
  if (
    typeof status !== "string" ||
    typeof thumbprint !== "string" ||
    typeof subject !== "string" ||
    typeof timestamped !== "boolean"
  ) {
    throw unavailable("Windows signature verification returned an incomplete response.");
  }
  // This status must be handled before the acceptance test, which would turn it into a verdict
  // against the file. WindowsInstallers.clearAfter forgets an installer that is signature_invalid.
  if (status === "UnknownError") {
    throw unavailable("Windows could not determine the installer signature status.");
  }
  // All four must hold. Letter case is ignored in the thumbprint but counts in the subject.
  const isAccepted =
    status === "Valid" &&
    thumbprint.toLowerCase() === certificateSha1.toLowerCase() &&
    subject.includes(publisherSubjectContains) &&
    timestamped;
  if (!isAccepted) throw invalid("The installer does not satisfy the Pellowmarsh signing policy.");
  if (saysItIsOld(report.productVersion, runningVersion)) {
    throw invalid("The installer is not newer than the running application.");
  }
}
