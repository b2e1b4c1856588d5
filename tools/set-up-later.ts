import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { renderUnconfiguredDesktopConfig } from "../app/profile/config-toml.ts";

/**
 * Leaves a new profile as somebody does who sets the model service up later, for starts that nobody watches: their set-up
 * window would wait for ever. `gateway` is the bundled companion. Answers whether the profile was new.
 */
export function setUpLater(gateway: string, userData: string): boolean {
  const home = join(userData, "pellowmarsh");
  if (existsSync(join(home, "config.toml"))) return false;
  const words = ["recovery", "initialize-unconfigured", "--home", home, "--expected-revision", "0", "--json"];
  const { PELLOWMARSH_COMPANIONS: _faultsOfATest, ...env } = process.env;
  execFileSync(process.execPath, [gateway, ...words], {
    env,
    input: JSON.stringify({ config: renderUnconfiguredDesktopConfig("en") }),
    stdio: ["pipe", "ignore", "ignore"],
  });
  return true;
}
