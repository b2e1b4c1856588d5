import { expect, it } from "vitest";
import { createMemoryPlatform } from "../../../hosts/memory/host.ts";
import { assertSupportedMacInstallLocation, openMacKeychainAccess } from "./mac-install.ts";

it.each([
  ["darwin", "/private/var/AppTranslocation/1/d/Pellowmarsh.app/Contents/Resources/", true],
  ["darwin", "/Applications/Pellowmarsh.app/Contents/Resources", false],
  ["win32", "/private/AppTranslocation/Pellowmarsh.app/Contents/Resources", false],
] as const)("on %s at %s the start is refused: %s", (platform, resourcesDir, isRefused) => {
  const check = () => assertSupportedMacInstallLocation({ isPackaged: true, platform, resourcesDir });
  const message = " Current location: /private/var/AppTranslocation/1/d/Pellowmarsh.app";
  if (isRefused) expect(check).toThrow(message);
  else expect(check).not.toThrow();
});

it("opens Keychain Access wherever it is", async () => {
  const { fileManager, answers } = createMemoryPlatform();
  answers.openPath = (path) => (path.startsWith("/System/") ? "Moved." : "");
  expect(await openMacKeychainAccess("darwin", fileManager, () => true)).toBe(true);
  expect(await openMacKeychainAccess("darwin", fileManager, () => false)).toBe(false);
  expect(await openMacKeychainAccess("linux", fileManager, () => true)).toBe(false);
});
