import { expect, it } from "vitest";
import { keepLoopbackDirect } from "./shell-process.ts";

const PROXY = { https_proxy: "http://proxy:1" };
const OURS = "localhost,127.0.0.1,::1";
it.each([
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
  const environment = { ...given };
  keepLoopbackDirect(environment);
  expect(environment).toEqual({ ...given, ...expected });
});
