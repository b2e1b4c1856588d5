/*
 * Checks how a launch gets its port and how the command line for pasting is quoted. The search
 * runs against a fake probe that notes each port it is asked about, so the tests see the order and
 * number of probes as well as the result. The real probe is tested separately with listeners on
 * this machine.
 */
import { createServer } from "node:net";
import { expect, it } from "vitest";
import { primaryProfilePaths } from "../../core/profile-paths.ts";
import { buildCliInvocation } from "./cli-invocation.ts";
import { GatewayLaunchInputs, isPortBindable } from "./launch-inputs.ts";

/**
 * Builds a launch on the default ring of 40 ports. isTaken decides which ports are refused, and
 * port is the raw text of the environment variable, where undefined means no explicit port.
 */
function inputs(isTaken: (port: number) => boolean, port?: string) {
  const probed: number[] = [];
  const launch = new GatewayLaunchInputs({
    environment: { PELLOWMARSH_DESKTOP_GATEWAY_PORT: port },
    profiles: { userDataDir: "/data", active: primaryProfilePaths("/data") },
    isPortBindable: async (candidate) => {
      probed.push(candidate);
      return !isTaken(candidate);
    },
  });
  return { launch, probed };
}

it("hands out the ring's ports in order, once round", async () => {
  const { launch, probed } = inputs((port) => port < 18795 || port >= 18820);
  // The first search passes four taken ports and leaves the cursor at 18796, so the second needs a
  // single probe.
  expect([await launch.findGatewayPort(), await launch.findGatewayPort()]).toEqual([18795, 18796]);
  expect(probed).toEqual([18791, 18792, 18793, 18794, 18795, 18796]);
  // From here 18820 to 18830 are taken, the search wraps to 18791, passes four more and ends at
  // 18795.
  launch.gatewayPortCursor = 18820;
  expect(await launch.findGatewayPort()).toBe(18795);
  expect(launch.gatewayPortCursor).toBe(18796);
});

it("wraps its cursor, and leaves it when every port is taken", async () => {
  const free = inputs(() => false).launch;
  free.gatewayPortCursor = 18830;
  // After the last port the cursor goes to the first one, not to 18831.
  expect(await free.findGatewayPort()).toBe(18830);
  expect(free.gatewayPortCursor).toBe(18791);
  const { launch, probed } = inputs(() => true);
  await expect(launch.findGatewayPort()).rejects.toThrow(
    "No free Pellowmarsh desktop gateway port found in 18791-18830.",
  );
  expect(probed.length).toBe(40);
  // The cursor moves only when a port is found, so a failed search leaves it where it was.
  expect(launch.gatewayPortCursor).toBe(18791);
});

// The text is trimmed, must consist of digits alone and must be above zero. No upper limit applies
// here, so 70000 comes back as it is.
it.each([
  [" 9000 ", 9000],
  ["70000", 70_000],
  ["0", null],
  ["-5", null],
  ["12.5", null],
  ["abc", null],
  ["", null],
])("takes %j as explicit port %s, without a probe", async (text, port) => {
  // Each port counts as taken, so a result can only come from the explicit setting.
  const { launch, probed } = inputs(() => true, text);
  expect(launch.explicitGatewayPort()).toBe(port);
  // Without an explicit port the search would go round the whole ring and throw.
  if (port === null) return;
  expect(await launch.findGatewayPort()).toBe(port);
  expect(probed).toEqual([]);
});

it("finds a port taken while somebody listens, also on all addresses", async () => {
  for (const host of ["127.0.0.1", "0.0.0.0"]) {
    const server = createServer();
    // Port 0 lets the system choose a free port.
    await new Promise<void>((resolve) => server.listen(0, host, resolve));
    const address = server.address();
    const port = typeof address === "object" && address ? address.port : 0;
    expect(await isPortBindable(port)).toBe(false);
    // The port is free again only after the close has finished, so the next probe has to wait for
    // it.
    await new Promise((resolve) => server.close(resolve));
    expect(await isPortBindable(port)).toBe(true);
  }
  // Node throws for a port out of range instead of emitting an error, and the probe turns that
  // into false too.
  expect(await isPortBindable(70_000)).toBe(false);
});

// A POSIX shell needs the quote closed, escaped and reopened, and takes a typographic apostrophe
// literally. PowerShell treats typographic single quotes as quotes, so they are doubled like the
// plain one.
it.each([
  [
    { platform: "linux", mode: "bundled", binaryPath: "/opt/app/gw" },
    "/it's",
    "PELLOWMARSH_STATE_DIR='/it'\\''s' PELLOWMARSH_GATEWAY_CONFIG_PATH='/h/config.toml' '/opt/app/gw'",
  ],
  [
    { platform: "darwin", mode: "dev", repoRoot: "/it\u2019s" },
    "/h",
    "PELLOWMARSH_STATE_DIR='/h' PELLOWMARSH_GATEWAY_CONFIG_PATH='/h/config.toml' uv run --directory '/it\u2019s' pellowmarsh",
  ],
  [
    { platform: "win32", mode: "bundled", binaryPath: "C:\\gw.exe" },
    "C:\\it's \u2019\u201a",
    "$env:PELLOWMARSH_STATE_DIR = 'C:\\it''s \u2019\u2019\u201a\u201a'; $env:PELLOWMARSH_GATEWAY_CONFIG_PATH = '/h/config.toml'; & 'C:\\gw.exe'",
  ],
] as const)("quotes the pasted command for its shell: %o", (runner, stateDir, prefix) => {
  expect(buildCliInvocation({ ...runner, stateDir, configPath: "/h/config.toml" })).toEqual({
    mode: runner.mode,
    prefix,
  });
});
