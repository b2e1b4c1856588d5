import { DesktopStartupError } from "../../core/startup-error.ts";

/*
 * What the gateway's last output says about its end. It is read once, where the child ends; from there on, a code tells
 * the failures apart.
 */

const GATEWAY_OUTPUT_TAIL_MAX_CHARS = 12_000;
const NEWER_CONFIG_DIAGNOSTIC_FIELDS = ["llm_ensemble", "privacy", "llm_profiles"] as const;

export function appendGatewayOutputTail(tail: string, chunk: Buffer): string {
  return (tail + chunk.toString("utf8")).slice(-GATEWAY_OUTPUT_TAIL_MAX_CHARS);
}

const PORT_IN_USE = [
  /PELLOWMARSH_GATEWAY_PORT_IN_USE/i,
  /gateway could not start:.*is already in use/i,
  /gateway port is already in use/i,
  /:\d+\s+is already in use/i,
];
const PROFILE_IN_USE = /PELLOWMARSH_PROFILE_IN_USE/i;

/** The failure that a child has ended with, and what the user can do about it, when the output tells. */
export function classifyGatewayExit(message: string, output: string, applicationVersion: string): Error {
  const isPortLost = PORT_IN_USE.some((pattern) => pattern.test(output));
  const isProfileInUse = PROFILE_IN_USE.test(output);
  const text = [
    message,
    isPortLost ? "\nGateway port is already in use." : "",
    isProfileInUse
      ? "\n\nAnother Pellowmarsh runtime is still using this profile. Quit every Pellowmarsh app or terminal using it, then try again. If an older process will not exit, restart the computer. Do not delete profile lock files."
      : namesNewerConfig(output)
        ? `\n\nPellowmarsh could not read this config because it contains settings written by a newer Pellowmarsh version. Reopen the newer Pellowmarsh version that created it, or reset the desktop config before running this version (${applicationVersion}). Use Reveal log for details.`
        : "",
  ].join("");
  // Whatever else the output tells, another port may help.
  if (isPortLost) return new DesktopStartupError("gateway_port_lost", text);
  return isProfileInUse ? new DesktopStartupError("profile_in_use", text) : new Error(text);
}

function namesNewerConfig(output: string): boolean {
  const text = output.toLowerCase();
  return (
    ["validationerror", "extra_forbidden", "extra inputs are not permitted"].some((word) =>
      text.includes(word),
    ) && NEWER_CONFIG_DIAGNOSTIC_FIELDS.some((name) => text.includes(name))
  );
}

export function isGatewayPortLost(failure: unknown): boolean {
  return failure instanceof DesktopStartupError && failure.code === "gateway_port_lost";
}

/** Begins with the marker of a profile in use, like the gateway's own message. */
function desktopGatewayStillRunningMessage(): string {
  return "PELLOWMARSH_PROFILE_IN_USE: A previous Desktop Gateway has not exited. Wait for it to finish, or quit every Pellowmarsh app or terminal using this profile, then try again. If it will not exit, restart the computer. Do not delete profile lock files.";
}

export function gatewayStillRunningError(): DesktopStartupError {
  return new DesktopStartupError("profile_in_use", desktopGatewayStillRunningMessage());
}
