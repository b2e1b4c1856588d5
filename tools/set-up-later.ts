import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { renderUnconfiguredDesktopConfig } from "../app/profile/config-toml/config-toml.ts";
import { makeFolder } from "../app/shell/launch/user-data-directory.ts";

/**
 * Leaves a new profile as after "Set up later". This is for starts without a user, whose set-up window would wait for ever.
 * `gateway` is the bundled companion. Answers whether the profile was new; fails with a text for the person who starts the
 * application.
 */
export function setUpLater(gateway: string, userData: string): boolean {
  const home = join(userData, "pellowmarsh");
  const isSetUp = () => existsSync(join(home, "config.toml"));
  if (isSetUp()) return false;
  try {
    makeFolder(userData);
  } catch {
    // The application says better than we could why it cannot use the folder.
    return false;
  }
  const words = ["recovery", "initialize-unconfigured", "--home", home, "--expected-revision", "0"];
  const { PELLOWMARSH_COMPANIONS: _faultsOfATest, ...env } = process.env;
  try {
    execFileSync(process.execPath, [gateway, ...words, "--lock-timeout", "5", "--json"], {
      env,
      input: JSON.stringify({ config: renderUnconfiguredDesktopConfig("en") }),
      stdio: ["pipe", "ignore", "ignore"],
    });
    return true;
  } catch {
    // Another launch was quicker.
    if (isSetUp()) return false;
    throw new Error(`No new profile can be made in ${userData}. The disk may be full.`);
  }
}
