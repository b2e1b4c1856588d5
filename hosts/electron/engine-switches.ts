import type { CommandLine } from "electron";

/** What the engine reads once, before it is ready. */
export function setEngineSwitches(
  commandLine: Pick<CommandLine, "appendSwitch" | "hasSwitch">,
  { platform, env }: Pick<NodeJS.Process, "platform" | "env">,
): void {
  // The engine asks ::1 first, where another user of this computer may listen in place of the gateway's previews. Other
  // names stay: a developer's own server may well listen there.
  commandLine.appendSwitch("host-resolver-rules", "MAP p-*.localhost 127.0.0.1");
  // It has nothing to show for these. Pages don't find them, and let their users sign in another way.
  commandLine.appendSwitch("disable-blink-features", "FedCm,WebIdentityDigitalCredentials");
  // It knows few desktops by name, and on any other it would look for no keyring at all.
  if (platform === "linux" && !commandLine.hasSwitch("password-store") && !isKde(env)) {
    commandLine.appendSwitch("password-store", "gnome-libsecret");
  }
}

function isKde({ XDG_CURRENT_DESKTOP, DESKTOP_SESSION, KDE_FULL_SESSION }: NodeJS.ProcessEnv): boolean {
  return Boolean(KDE_FULL_SESSION) || /kde|plasma/i.test(`${XDG_CURRENT_DESKTOP} ${DESKTOP_SESSION}`);
}
