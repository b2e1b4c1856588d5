import {
  linkSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, test } from "vitest";
import { configuredDesktopDataDirectory } from "./data-directory.ts";
import { inspectDesktopStartupMetadata } from "./startup-preflight.ts";
import { mayNeedRuntimeTomlParser } from "./toml-compatibility.ts";

describe("a profile that needs no inspection", () => {
  let userData: string;
  let home: string;

  function write(path: string, content: unknown): void {
    const target = join(userData, path);
    mkdirSync(dirname(target), { recursive: true });
    writeFileSync(target, typeof content === "string" ? content : JSON.stringify(content));
  }

  function receipt(number: number, changes: object = {}): void {
    const id = `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`;
    const path = join(userData, "backups/profile-consolidation", id);
    write(`backups/profile-consolidation/${id}/receipt.json`, {
      schema_version: 1,
      outcome: "consolidated",
      stable_code: "profile_consolidation_complete",
      transaction_id: id,
      primary_home: home,
      backup_path: path,
      receipt_path: join(path, "receipt.json"),
      revision: 1,
      errors: [],
      consumed_recovery_ids: [id],
      configuration_source_recovery_id: id,
      credential_adoption_status: "complete",
      configuration_source_credential_path: join(path, "recovery-profiles", id, "desktop-credential.json"),
      configuration_source_credential_sha256: "a".repeat(64),
      configuration_source_credential_size: 9,
      ...changes,
    });
  }

  beforeEach(() => {
    userData = mkdtempSync(join(tmpdir(), "preflight-"));
    home = join(userData, "pellowmarsh");
    mkdirSync(join(home, "state"), { recursive: true });
    mkdirSync(join(home, "workspace"));
    write("pellowmarsh/desktop-layout-v2.json", { schema_version: 2, migratedAt: "", moved: [] });
    write("pellowmarsh/config.toml", 'config_version = 2\n[llm]\nprovider = "openai"\n');
  });
  afterEach(() => rmSync(userData, { recursive: true, force: true }));

  const inspect = (environment = {}, status?: (path: string) => ReturnType<typeof bigStatus>) =>
    inspectDesktopStartupMetadata(userData, home, environment, status ? { status } : {});
  const bigStatus = (path: string) => lstatSync(path, { bigint: true });
  const reason = (environment = {}) => {
    const result = inspect(environment);
    return result.canSkipMaintenance ? "healthy" : result.reason;
  };

  it("passes, with everything that may lie beside it", () => {
    write("pellowmarsh/.env", "OTHER=1");
    write("pellowmarsh/state/sessions.db", "");
    write("pellowmarsh/state/sessions.db-wal", "");
    write("desktop-profile-context.json", {
      schema_version: 1,
      active_profile_kind: "primary",
      active_recovery_id: null,
      updated_at: "",
    });
    for (let number = 0; number < 32; number += 1) receipt(number);
    expect(inspect()).toEqual({
      canSkipMaintenance: true,
      stateDirectory: join(home, "state"),
      workspaceDirectory: join(home, "workspace"),
    });
    receipt(32);
    expect(reason()).toBe("historical_profiles");
  });

  const remove = (path: string) => rmSync(join(userData, path), { recursive: true });
  const config = (text: string) => write("pellowmarsh/config.toml", text);

  it.each<[string, () => void]>([
    ["pending_or_environment_metadata", () => write(".pellowmarsh.desktop-settings-transaction.json", "")],
    ["pending_or_environment_metadata", () => write("migration-provider-setup.json", "")],
    ["pending_or_environment_metadata", () => write("desktop-kept-refusals.json", "")],
    ["root_dotenv", () => write("pellowmarsh/.env", "# pellowmarsh_workspace_dir")],
    ["historical_profiles", () => write("recovery-profiles/x", "")],
    ["historical_profiles", () => receipt(1, { credential_adoption_status: "pending" })],
    ["historical_profiles", () => receipt(1, { errors: ["x"] })],
    ["historical_profile_selection", () => write("desktop-profile-context.json", {})],
    ["layout_marker", () => write("pellowmarsh/desktop-layout-v2.json", { schema_version: 1 })],
    ["metadata_unavailable", () => remove("pellowmarsh/desktop-layout-v2.json")],
    ["metadata_unavailable", () => remove("pellowmarsh/config.toml")],
    ["metadata_unavailable", () => remove("pellowmarsh/state")],
    ["metadata_unavailable", () => config("\ufeffa = 1")],
    ["metadata_unavailable", () => config("a = ")],
    ["metadata_unavailable", () => linkSync(join(home, "config.toml"), join(userData, "second-name"))],
    ["metadata_unavailable", () => config(`# ${"x".repeat(1024 * 1024)}`)],
    [
      "config_emptied",
      () => {
        write("pellowmarsh/state/config.toml.last", "a = 1");
        config("");
      },
    ],
    ["runtime_toml_syntax", () => config("a = {b = 1,}")],
    ["runtime_toml_datetime", () => config("a = [{b = 07:32:00}]")],
    ["config_version", () => config("config_version = 2.0")],
    ["config_version", () => config("config_version = 3")],
    ["data_root", () => config('state_dir = "~somebody/x"')],
    [
      "data_root_shape",
      () => {
        renameSync(join(home, "state"), join(userData, "elsewhere"));
        symlinkSync(join(userData, "elsewhere"), join(home, "state"));
      },
    ],
    ["legacy_layout", () => write("pellowmarsh/state/skills/x", "")],
    ["database_shape", () => write("pellowmarsh/state/sessions.db-wal", "")],
  ])("%s: %s", (expected, spoil) => {
    spoil();
    expect(reason()).toBe(expected);
  });

  it("takes no part in a choice of directories by the environment", () => {
    expect(reason({ PELLOWMARSH_WORKSPACE_DIR: "/x" })).toBe("root_environment");
    expect(reason({ PELLOWMARSH_WORKSPACE_DIR: "" })).toBe("healthy");
  });

  it("accepts a named state directory that is a link", () => {
    symlinkSync(join(home, "state"), join(userData, "link"));
    config(`state_dir = "${join(userData, "link")}"`);
    expect(reason()).toBe("healthy");
  });

  it("notices a file that is replaced at any moment of the reading", () => {
    const path = join(home, "config.toml");
    let looks = 0;
    const countLooks = (replaceAt: number) => (asked: string) => {
      if (asked === path) {
        looks += 1;
        if (looks === replaceAt) {
          writeFileSync(join(home, "new"), 'config_version = 2\n[llm]\nprovider = "gemini"\n');
          renameSync(join(home, "new"), path);
        }
      }
      return bigStatus(asked);
    };
    expect(inspect({}, countLooks(0)).canSkipMaintenance).toBe(true);
    const all = looks;
    expect(all).toBeGreaterThan(2);
    // Before the first look it is simply another healthy file.
    for (let replaceAt = 2; replaceAt <= all; replaceAt += 1) {
      looks = 0;
      expect(inspect({}, countLooks(replaceAt)).canSkipMaintenance, `look ${replaceAt}`).toBe(false);
    }
    expect(readdirSync(home)).not.toContain("new");
  });
});

test.each([
  ["a = [\n  1, # ü }\n]\r\n[t]\r\nb = {c = 'ü \\e', d = [1]}", false],
  ['a = """\n[x\\\n   y"""""\nb = "\\u00e9"', false],
  ["a = {b = 1,\n c = 2}", true],
  ["a = {b = 1, }", true],
  ['a = "\\e"', true],
  ['a = "\\x41"', true],
  ['a = """x\r\n"""', true],
  ['a = """x\\\r\n"""', true],
  ['a = """x\\\n """"y"""', true],
  ["ü = 1", true],
  ["a = 1 \u0001", true],
  ["a = [1", true],
  ["a = [1}", true],
  ['a = "x', true],
])("%j may be read differently by the runtime: %s", (text, expected) => {
  expect(mayNeedRuntimeTomlParser(text)).toBe(expected);
});

test.each([
  ["linux", undefined, "/p/state"],
  ["linux", " ", "/p/state"],
  ["linux", 5, null],
  ["linux", "\u0085", null],
  ["linux", "../x", null],
  ["linux", "//x", null],
  ["linux", "~", "/home/u"],
  ["linux", "~/x", "/home/u/x"],
  ["linux", "~you/x", null],
  ["linux", "a b/c", "/p/a b/c"],
  ["win32", "C:x", null],
  ["win32", "\\x", null],
  ["win32", "~\\x", "\\home\\u\\x"],
  ["win32", "D:\\x", "D:\\x"],
] as const)("on %s a data directory of %j is %s", (platform, value, expected) => {
  const system = { platform, homeDir: "/home/u" };
  expect(configuredDesktopDataDirectory("/p", value, "state", system)).toBe(expected);
});
