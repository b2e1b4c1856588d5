/** How the account service names this computer to its user. */
export interface AccountDeviceDescription {
  readonly name: string;
  readonly os: string;
}

const WINDOWS_6: Readonly<Record<string, string>> = { "1": "7", "2": "8", "3": "8.1" };

/** Null when the system or its version has no name that can be sent. */
export function describeAccountDevice(
  platform: NodeJS.Platform,
  version: string,
): AccountDeviceDescription | null {
  if (!/^[A-Za-z0-9][A-Za-z0-9 ._+()-]{0,47}$/.test(version)) return null;
  const [major = "", minor = "", build = ""] = version.split(".");
  switch (platform) {
    case "darwin":
      return { name: "Mac", os: `macOS ${major === "10" ? `10.${minor}` : major}` };
    case "win32":
      return { name: "PC", os: `Windows ${windowsName(version, major, minor, build)}` };
    case "linux":
      return { name: "Linux", os: `Linux ${version}` };
    default:
      return null;
  }
}

function windowsName(version: string, major: string, minor: string, build: string): string {
  if (major === "10") return Number(build) >= 22_000 ? "11" : "10";
  return (major === "6" && WINDOWS_6[minor]) || version;
}
