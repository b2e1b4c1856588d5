import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { primaryProfilePaths } from "../../core/profile-paths.ts";
import { GatewayRuntimes } from "./gateway-runtime.ts";

const ONE_FOLDER = "resources/runtime/gateway/pellowmarsh-gateway/pellowmarsh-gateway";
const FLAT = "resources/runtime/gateway/pellowmarsh-gateway.exe";
const CHECKOUT = [
  "pyproject.toml",
  "src/pellowmarsh/gateway/static/dist/index.html",
  "src/pellowmarsh/gateway/desktop_entry.py",
];

describe("where the runtime is", () => {
  let root: string;
  beforeEach(() => {
    root = mkdtempSync(join(tmpdir(), "runtimes-"));
  });
  afterEach(() => rmSync(root, { recursive: true, force: true }));

  function runtimes(platform: NodeJS.Platform, isPackaged: boolean, files: readonly string[]) {
    for (const file of files) {
      mkdirSync(dirname(join(root, file)), { recursive: true });
      writeFileSync(join(root, file), "");
    }
    const application = {
      isPackaged,
      platform,
      appDir: join(root, "apps/desktop"),
      resourcesDir: join(root, "resources"),
    };
    return new GatewayRuntimes({ application, environment: {}, homeDir: "/home/u" });
  }

  it.each([
    ["linux", true, [ONE_FOLDER, "resources/runtime/gateway/pellowmarsh-gateway.exe"], ONE_FOLDER],
    ["win32", true, [FLAT], FLAT],
    ["linux", true, CHECKOUT, null],
    // A runtime that is only staged for packaging is not what a developer wants to run.
    ["linux", false, [...CHECKOUT, "apps/desktop/runtime/gateway/pellowmarsh-gateway"], null],
  ] as const)("%s, packaged %s, with %j: %s", async (platform, isPackaged, files, bundled) => {
    const runtime = await runtimes(platform, isPackaged, files).resolveGatewayRuntime();
    expect(runtime).toEqual(
      bundled
        ? {
            command: join(root, bundled),
            args: ["gateway", "run"],
            cwd: dirname(join(root, bundled)),
            mode: "bundled",
          }
        : {
            command: "uv",
            args: ["run", "python", join(root, "src/pellowmarsh/gateway/desktop_entry.py"), "gateway", "run"],
            cwd: root,
            mode: "dev",
          },
    );
  });

  it.each([
    [[], "runtime_root_missing: Pellowmarsh checkout not found at "],
    [CHECKOUT.slice(0, 1), "runtime_root_missing: Built Control UI not found at "],
    [CHECKOUT.slice(0, 2), "runtime_root_missing: Desktop Gateway entry not found at "],
  ])("says what is missing: %j", async (files, message) => {
    await expect(runtimes("linux", true, files).resolveGatewayRuntime()).rejects.toThrow(message);
  });
});

describe("the environment of a child", () => {
  const build = (platform: NodeJS.Platform, environment: NodeJS.ProcessEnv) =>
    new GatewayRuntimes({
      application: { isPackaged: true, platform, appDir: "/a", resourcesDir: "/r" },
      environment,
      homeDir: "/home/u",
    });
  const profile = primaryProfilePaths("/data");

  it("ties the child to its profile and gives it no bridge, whatever was inherited or added", () => {
    const inherited = {
      PELLOWMARSH_DESKTOP_BROWSER_URL: "x",
      PELLOWMARSH_DESKTOP_BROWSER_TOKEN: "x",
      PELLOWMARSH_DESKTOP_ACCOUNT_URL: "x",
      PELLOWMARSH_DESKTOP_ACCOUNT_TOKEN: "x",
      PELLOWMARSH_PROFILE_KIND: "x",
      KEPT: "1",
    };
    const additions = { PELLOWMARSH_STATE_DIR: "x", PELLOWMARSH_DESKTOP_ACCOUNT_URL: "http://own" };
    expect(build("linux", inherited).desktopChildEnvironment(profile, additions)).toEqual({
      KEPT: "1",
      PELLOWMARSH_DESKTOP: "1",
      PELLOWMARSH_INSTALL_METHOD: "desktop",
      PELLOWMARSH_PROFILE_KIND: "desktop-primary",
      PELLOWMARSH_GATEWAY_CONFIG_PATH: "/data/pellowmarsh/config.toml",
      PELLOWMARSH_STATE_DIR: "/data/pellowmarsh",
      PELLOWMARSH_DESKTOP_ACCOUNT_URL: "http://own",
    });
  });

  it("matches names in any letter case on Windows", () => {
    const inherited = { Path: "old", pellowmarsh_desktop_account_token: "x", Pellowmarsh_State_Dir: "x" };
    const environment = build("win32", inherited).desktopChildEnvironment(profile, { PATH: "new" });
    const names = Object.keys(environment).map((name) => name.toUpperCase());
    expect(new Set(names).size).toBe(names.length);
    expect(names).not.toContain("PELLOWMARSH_DESKTOP_ACCOUNT_TOKEN");
    expect(environment).toMatchObject({ PATH: "new", PELLOWMARSH_STATE_DIR: "/data/pellowmarsh" });
  });

  it("searches the usual folders after the inherited ones, each once", () => {
    const posix = build("linux", { PATH: "/usr/bin::/mine" }).desktopChildPath().split(":");
    expect(posix.slice(0, 3)).toEqual(["/usr/bin", "/mine", "/home/u/.local/bin"]);
    expect(posix.filter((folder) => folder === "/usr/bin")).toHaveLength(1);
    const windows = build("win32", { Path: "C:\\mine", ProgramFiles: "C:\\Programs" });
    expect(windows.desktopChildPath()).toBe("C:\\mine;C:\\Programs\\nodejs");
  });
});
