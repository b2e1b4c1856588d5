import type { MessageKey } from "../core/messages/en.ts";
import type { UpdateErrorCode } from "../telemetry/reports.ts";
import type { DesktopUpdateErrorCode } from "./update-snapshot.ts";

class CodedError<Code extends string> extends Error {
  readonly code: Code;

  constructor(code: Code, message: string) {
    super(message);
    this.code = code;
  }
}

/** Finding or fetching a release has failed. Messages of all these are for the log; the user reads the text of the code. */
export class UpdateChannelError extends CodedError<
  | "manifest_invalid"
  | "current_version_invalid"
  | "source_unreachable"
  | "checksum_unavailable"
  | "integrity_failed"
  | "download_failed"
> {
  override readonly name = "UpdateChannelError";
}

/** An installer is not signed as it must be, or its signature could not be checked. */
export class WindowsUpdateSecurityError extends CodedError<"signature_invalid" | "signature_unavailable"> {
  override readonly name = "WindowsUpdateSecurityError";
}

/** The installer was not started. */
export class WindowsUpdateHandoffError extends CodedError<
  "installation_ambiguous" | "installation_unavailable" | "install_failed"
> {
  override readonly name = "WindowsUpdateHandoffError";
}

const TEXTS: Readonly<Record<DesktopUpdateErrorCode, MessageKey>> = {
  signature_invalid: "update.signatureInvalid",
  signature_unavailable: "update.signatureUnavailable",
  manifest_invalid: "update.manifestInvalid",
  checksum_unavailable: "update.checksumUnavailable",
  integrity_failed: "update.integrityFailed",
  download_failed: "update.downloadFailed",
  install_failed: "update.installFailed",
  source_unreachable: "update.sourceUnavailable",
};

/** The key of the text that tells the user. */
export function desktopUpdateErrorMessage(code: DesktopUpdateErrorCode): MessageKey {
  return TEXTS[code];
}

/** `other` stands for a failure that updates don't know. */
export function classifyDesktopUpdateError(
  error: unknown,
  other: DesktopUpdateErrorCode,
): DesktopUpdateErrorCode {
  if (error instanceof WindowsUpdateSecurityError) return error.code;
  if (error instanceof WindowsUpdateHandoffError) return "install_failed";
  if (!(error instanceof UpdateChannelError)) return other;
  return error.code === "current_version_invalid" ? "manifest_invalid" : error.code;
}

/** The word for the reliability record, which knows nothing of signatures. */
export function updateTelemetryCode(code: DesktopUpdateErrorCode): UpdateErrorCode {
  if (code === "signature_invalid") return "integrity_failed";
  return code === "signature_unavailable" ? "internal_error" : code;
}
