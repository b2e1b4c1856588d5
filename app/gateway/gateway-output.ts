/*
 * What the gateway's last output says about its end. The texts are the gateway's own and those of the shell's failures,
 * so a lost port or a profile in use is recognised wherever it shows.
 */

export const GATEWAY_OUTPUT_TAIL_MAX_CHARS = 12_000;
export const NEWER_CONFIG_DIAGNOSTIC_FIELDS = ["llm_ensemble", "privacy", "llm_profiles"] as const;

export function appendGatewayOutputTail(tail: string, chunk: Buffer): string {
  return (tail + chunk.toString("utf8")).slice(-GATEWAY_OUTPUT_TAIL_MAX_CHARS);
}

const PORT_IN_USE = [
  /PELLOWMARSH_GATEWAY_PORT_IN_USE/i,
  /gateway could not start:.*is already in use/i,
  /gateway port is already in use/i,
  /:\d+\s+is already in use/i,
];

export function gatewayExitLooksLikePortInUse(text: string): boolean {
  return PORT_IN_USE.some((pattern) => pattern.test(text));
}

export function gatewayExitLooksLikeProfileInUse(text: string): boolean {
  return /PELLOWMARSH_PROFILE_IN_USE/i.test(text);
}

export function gatewayExitLooksLikeNewerConfig(output: string): boolean {
  const text = output.toLowerCase();
  return (
    ["validationerror", "extra_forbidden", "extra inputs are not permitted"].some((word) =>
      text.includes(word),
    ) && NEWER_CONFIG_DIAGNOSTIC_FIELDS.some((name) => text.includes(name))
  );
}

/** Adds what the user can do about it, when the output tells. */
export function classifyGatewayExitMessage(
  message: string,
  tail: string,
  applicationVersion: string,
): string {
  if (gatewayExitLooksLikeProfileInUse(tail)) {
    return `${message}\n\nAnother Pellowmarsh runtime is still using this profile. Quit every Pellowmarsh app or terminal using it, then try again. If an older process will not exit, restart the computer. Do not delete profile lock files.`;
  }
  if (gatewayExitLooksLikeNewerConfig(tail)) {
    return `${message}\n\nPellowmarsh could not read this config because it contains settings written by a newer Pellowmarsh version. Reopen the newer Pellowmarsh version that created it, or reset the desktop config before running this version (${applicationVersion}). Use Reveal log for details.`;
  }
  return message;
}

/** Begins with the marker of a profile in use, so that whoever classifies failures recognises it. */
export function desktopGatewayStillRunningMessage(): string {
  return "PELLOWMARSH_PROFILE_IN_USE: A previous Desktop Gateway has not exited. Wait for it to finish, or quit every Pellowmarsh app or terminal using this profile, then try again. If it will not exit, restart the computer. Do not delete profile lock files.";
}
