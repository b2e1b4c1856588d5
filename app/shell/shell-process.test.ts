import { afterEach, expect, it, vi } from "vitest";
import { realProcess } from "./shell-process.ts";

afterEach(() => vi.unstubAllEnvs());

const VARIABLES = ["HTTP_PROXY", "HTTPS_PROXY", "ALL_PROXY", "NO_PROXY"];
const PROXY = { https_proxy: "http://proxy:1" };
const OURS = "localhost,127.0.0.1,::1";
// Windows knows only one spelling.
it.skipIf(process.platform === "win32").each([
  ["nothing without a proxy", { HTTP_PROXY: "" }, {}],
  ["this computer", PROXY, { NO_PROXY: OURS }],
  [
    "it beside others, once",
    { ...PROXY, NO_PROXY: "::1 .lan" },
    { NO_PROXY: "::1 .lan,localhost,127.0.0.1" },
  ],
  [
    "it in both spellings",
    { ...PROXY, no_proxy: "", NO_PROXY: "a" },
    { no_proxy: OURS, NO_PROXY: `a,${OURS}` },
  ],
  ["everything, as before", { ...PROXY, no_proxy: "*" }, { no_proxy: "*" }],
])("keeps from a proxy: %s", (_, given, expected) => {
  for (const name of VARIABLES.flatMap((each) => [each, each.toLowerCase()])) vi.stubEnv(name, undefined);
  for (const [name, value] of Object.entries(given)) vi.stubEnv(name, value);
  const { NO_PROXY, no_proxy } = realProcess.environment;
  expect({ NO_PROXY, no_proxy }).toEqual(expected);
});
