import { win32 } from "node:path";

const PROGRAMS = {
  powershell: "WindowsPowerShell\\v1.0\\powershell.exe",
  taskkill: "taskkill.exe",
};

/** The path of one of Windows' own programs. With the name alone, Windows would look in the current folder first. */
export function windowsProgram(name: keyof typeof PROGRAMS): string {
  const root = process.env.SystemRoot ?? "C:\\Windows";
  if (!/^[A-Za-z]:\\/.test(root)) throw new Error("The Windows system directory is unavailable.");
  return win32.join(root, "System32", PROGRAMS[name]);
}
