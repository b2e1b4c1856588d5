import type { CommandLine } from "electron";

/** What the engine reads once, before it is ready. */
export function setEngineSwitches(
  commandLine: Pick<CommandLine, "appendSwitch" | "getSwitchValue" | "hasSwitch">,
  { platform, env }: Pick<NodeJS.Process, "platform" | "env">,
): void {
  // The engine asks ::1 first, where another user of this computer may listen in place of the gateway's previews. Other
  // names stay: a developer's own server may well listen there.
  commandLine.appendSwitch("host-resolver-rules", "MAP p-*.localhost 127.0.0.1");
  // The engine offers these to pages, but has nothing to show when they are used: "Sign in with …" would do nothing, a payment
  // stand still. Pages that don't find them go another way.
  const others = commandLine.getSwitchValue("disable-features");
  commandLine.appendSwitch("disable-features", `${others},FedCm,WebIdentityDigitalCredentials,WebPayments`);
  // The engine knows few desktops by name, and on any other it would look for no keyring at all.
  if (platform === "linux" && !commandLine.hasSwitch("password-store") && !isKde(env)) {
    commandLine.appendSwitch("password-store", "gnome-libsecret");
  }
}

function isKde({ XDG_CURRENT_DESKTOP, DESKTOP_SESSION, KDE_FULL_SESSION }: NodeJS.ProcessEnv): boolean {
  return Boolean(KDE_FULL_SESSION) || /kde|plasma/i.test(`${XDG_CURRENT_DESKTOP} ${DESKTOP_SESSION}`);
}
