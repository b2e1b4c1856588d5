/**
 * A pseudonym for the computer: a digest of the machine id that its operating system keeps, and of nothing else. Without
 * such an id there is none.
 */
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { closeSync, openSync, readSync } from "node:fs";
import { win32 } from "node:path";

/** Every device id changes with it. */
const DOMAIN = "pellowmarsh-telemetry-device-v1\0";
const MACHINE_ID_MAX_BYTES = 128;

export interface MachineSources {
  readonly platform: NodeJS.Platform;
  readonly windowsDirectory: string;
  /** Answers the text of a small file; fails when there is none. */
  readFile(path: string): string;
  /** Answers what the program prints; fails when it does. */
  run(command: string, words: readonly string[]): string;
}

/** Null for what is no machine id: some systems hand out zeros. */
function deriveDeviceId(platform: "macos" | "windows" | "linux", machineId: string): string | null {
  const id = machineId.trim().replaceAll("-", "").toLowerCase();
  if (!/^[0-9a-f]{32}$/.test(id) || /^(?:0+|f+)$/.test(id)) return null;
  return createHash("sha256").update(`${DOMAIN}${platform}\0${id}`).digest("hex");
}

const realSources: MachineSources = {
  platform: process.platform,
  windowsDirectory: process.env.SystemRoot ?? "C:\\Windows",
  readFile(path) {
    const file = openSync(path, "r");
    try {
      const buffer = Buffer.alloc(MACHINE_ID_MAX_BYTES);
      const length = readSync(file, buffer, 0, buffer.length, 0);
      return length < buffer.length ? buffer.toString("utf8", 0, length) : "";
    } finally {
      closeSync(file);
    }
  },
  run: (command, words) =>
    execFileSync(command, words, {
      encoding: "utf8",
      timeout: 1500,
      maxBuffer: 64 * 1024,
      stdio: ["ignore", "pipe", "pipe"],
      windowsHide: true,
    }),
};

/** Looks the id up at the first call, and never again in this process. */
export function createDeviceIdProvider(sources: MachineSources = realSources): () => string | null {
  let known: string | null | undefined;
  return () => {
    if (known !== undefined) return known;
    known = null;
    try {
      known = lookUp(sources);
    } catch {
      // Then the events name no device.
    }
    return known;
  };
}

function lookUp({ platform, windowsDirectory, readFile, run }: MachineSources): string | null {
  switch (platform) {
    case "darwin": {
      const registry = run("/usr/sbin/ioreg", ["-rd1", "-c", "IOPlatformExpertDevice"]);
      return deriveDeviceId("macos", /"IOPlatformUUID"\s*=\s*"([0-9A-Fa-f-]+)"/.exec(registry)?.[1] ?? "");
    }
    case "win32": {
      if (!/^[A-Za-z]:[\\/]/.test(windowsDirectory)) return null;
      const registry = run(win32.join(windowsDirectory, "System32", "reg.exe"), [
        "query",
        "HKLM\\SOFTWARE\\Microsoft\\Cryptography",
        "/v",
        "MachineGuid",
        "/reg:64",
      ]);
      const value = /^\s*MachineGuid\s+REG_SZ\s+([0-9a-f-]+)\s*$/im.exec(registry)?.[1];
      return deriveDeviceId("windows", value ?? "");
    }
    case "linux": {
      for (const path of ["/etc/machine-id", "/var/lib/dbus/machine-id"]) {
        try {
          const id = deriveDeviceId("linux", readFile(path));
          if (id) return id;
        } catch {
          // The other one may be there.
        }
      }
      return null;
    }
    default:
      return null;
  }
}
