import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, it, vi } from "vitest";
import { ControlDirectory } from "../../companions/common/control.ts";
import { freeGatewayPorts } from "../../companions/gateway/testing.ts";
import { systemClock } from "../core/clock.ts";
import type { GatewayPorts } from "../gateway/start/launch-inputs.ts";
import { installTestResources, RunningShell, type TestResources, TIMES } from "./testing.ts";

let runtime: TestResources;
let gatewayPorts: GatewayPorts;
const shells: RunningShell[] = [];

beforeAll(async () => {
  runtime = await installTestResources();
  gatewayPorts = await freeGatewayPorts();
});
afterEach(async () => {
  await Promise.all(shells.splice(0).map((shell) => shell.end()));
});
afterAll(() => runtime.remove());

function start(userDataDir: string, environment: Readonly<NodeJS.ProcessEnv> = {}): RunningShell {
  const shell = new RunningShell(
    { resourcesDir: runtime.directory, userDataDir },
    { commandLine: [], clock: systemClock, gatewayPorts, environment },
  );
  shells.push(shell);
  return shell;
}

/** Presses the reset, and waits for the gateway and the set-up that follow. */
async function resetAndStart(shell: RunningShell): Promise<void> {
  expect(shell.page.url).toMatch(/boot\.html$/);
  const ready = shell.nextPhase("ready");
  expect(await shell.ask("resetDesktopSettings")).toMatchObject({ ok: true });
  await ready;
  await vi.waitFor(() => expect(shell.setUp?.isVisible).toBe(true), TIMES);
  expect(await shell.ask("getGatewayStatus")).toMatchObject({ status: "ready" });
}

const saved = (more: object) => JSON.stringify({ provider: "anthropic", ...more });
const locked = saved({ encryptedApiKey: "a2V5", encryption: "safeStorage" });

it.each([
  ["an empty credential", "", "credential_invalid"],
  ["a truncated credential", '{"provider": "anth', "credential_invalid"],
  ["a contradictory credential", saved({ configAuthority: "profile" }), "credential_invalid"],
  ["an unknown routing mode", saved({ modelRoutingMode: "magic" }), "credential_newer"],
  [
    "keys that a newer version has encrypted",
    saved({ encryptedApiKey: "/v8=", encryption: "vault" }),
    "credential_newer",
  ],
  ["a routing that the provider lacks", saved({ modelRoutingMode: "llm_ensemble" }), "routing_invalid"],
  ["a locked keychain", locked, "keychain_unavailable"],
])("leads from %s over a reset to a running gateway and a new set-up", async (_, credential, code) => {
  const userDataDir = mkdtempSync(join(tmpdir(), "shell-"));
  const config = join(userDataDir, "pellowmarsh", "config.toml");
  mkdirSync(join(userDataDir, "pellowmarsh"));
  writeFileSync(config, "[privacy]\ndisable_network_observability = true\n");
  writeFileSync(join(userDataDir, "desktop-credential.json"), credential);
  const storage = code === "keychain_unavailable" ? "" : "plain";
  const shell = start(userDataDir, { PELLOWMARSH_DESKTOP_SECRET_STORAGE: storage });
  shell.host.encryption.available = false;
  const state = () => shell.ask("getBootState");
  await vi.waitFor(async () => expect(await state()).toMatchObject({ error: { code } }), TIMES);
  await resetAndStart(shell);
  // What the user did not want to share stays so.
  expect(readFileSync(config, "utf8")).toContain("disable_network_observability = true");
});

it("leaves an older profile's key where it is, once a reset was chosen over its locked keychain", async () => {
  const userDataDir = mkdtempSync(join(tmpdir(), "shell-"));
  const older = join(userDataDir, "recovery-profiles", "11111111-2222-4333-8444-555555555555");
  mkdirSync(join(older, "pellowmarsh"), { recursive: true });
  writeFileSync(join(older, "desktop-credential.json"), locked);
  const shell = start(userDataDir, { PELLOWMARSH_DESKTOP_SECRET_STORAGE: "" });
  shell.host.encryption.available = false;
  const error = { code: "keychain_unavailable" };
  await vi.waitFor(async () => expect(await shell.ask("getBootState")).toMatchObject({ error }), TIMES);
  await resetAndStart(shell);
  // The next start doesn't look for the key any more.
  const ready = shell.nextPhase("ready");
  await shell.ask("retryStartup");
  await ready;
  expect(existsSync(join(userDataDir, "desktop-credential.json"))).toBe(false);
});

it.each(["reset-current-settings", "delete-current-profile"])(
  "%s brings no key back from an older profile whose merge was put off",
  async (mode) => {
    const userDataDir = mkdtempSync(join(tmpdir(), "shell-"));
    const control = new ControlDirectory(mkdtempSync(join(tmpdir(), "control-")));
    const older = join(userDataDir, "recovery-profiles", "11111111-2222-4333-8444-555555555555");
    mkdirSync(older, { recursive: true });
    writeFileSync(join(older, "desktop-credential.json"), saved({ encryptedApiKey: "a2V5" }));
    control.setFaults([{ id: "off", at: "recovery consolidate-profiles", do: "exit", code: 1, times: 1 }]);
    const shell = start(userDataDir, control.environment);
    await shell.untilReady();
    shell.host.answers.askUser = () => 1;
    const { previewId } = (await shell.ask("inspectDesktopCleanup", { mode })) as {
      readonly previewId: string;
    };
    const applied = shell.ask("applyDesktopCleanup", { previewId, acknowledged: true });
    if (mode === "reset-current-settings") {
      expect(await applied).toMatchObject({ ok: true });
      shell.host.application.quit();
    }
    await vi.waitFor(() => expect(shell.hasEnded).toBe(true), TIMES);
    shells.length = 0;

    const next = start(userDataDir, control.environment);
    await vi.waitFor(() => expect(next.setUp?.isVisible).toBe(true), TIMES);
    expect(existsSync(join(userDataDir, "desktop-credential.json"))).toBe(false);
    expect(readdirSync(join(userDataDir, "recovery-profiles"))).toEqual([]);
  },
);

it("asks for a model service also when the reset has died halfway, and when the user quits meanwhile", async () => {
  const userDataDir = mkdtempSync(join(tmpdir(), "shell-"));
  const control = new ControlDirectory(mkdtempSync(join(tmpdir(), "control-")));
  const credential = join(userDataDir, "desktop-credential.json");
  writeFileSync(credential, saved({ encryptedApiKey: "a2V5" }));
  // The record of an import is damaged. That must not cost the user the key.
  writeFileSync(join(userDataDir, "migration-provider-setup.json"), "{");
  const shell = start(userDataDir, control.environment);
  await shell.untilReady();
  expect(existsSync(credential)).toBe(true);
  const at = "recovery cleanup-apply halfway";
  control.setFaults([{ id: "kill", at, do: "die", skip: 1, times: 1 }]);
  const ready = shell.nextPhase("ready");
  expect(await shell.ask("resetDesktopSettings")).toMatchObject({ ok: false });
  await ready;
  expect(existsSync(credential)).toBe(false);
  await vi.waitFor(() => expect(shell.setUp?.isVisible).toBe(true), TIMES);

  control.setFaults([{ id: "slow", at, do: "delay", ms: 1_000 }]);
  const reset = shell.ask("resetDesktopSettings");
  await control.until(({ id }) => id === "slow");
  shell.host.application.quit();
  expect(shell.exitStatus).toBeNull();
  expect(await reset).toMatchObject({ ok: true });
  await vi.waitFor(() => expect(shell.exitStatus).toBe(0), TIMES);
  shells.length = 0;
  const next = start(userDataDir, control.environment);
  await vi.waitFor(() => expect(next.setUp?.isVisible).toBe(true), TIMES);
});

it("deletes nothing when the places have changed, offers the new listing, and brings the gateway back", async () => {
  const userDataDir = mkdtempSync(join(tmpdir(), "shell-"));
  const control = new ControlDirectory(join(userDataDir, "control"));
  const shell = start(userDataDir, control.environment);
  await shell.untilReady();
  shell.host.answers.askUser = () => 1;
  const mode = "delete-current-profile";
  const { previewId } = (await shell.ask("inspectDesktopCleanup", { mode })) as {
    readonly previewId: string;
  };
  control.setFaults([{ id: "changed", at: "recovery cleanup-inspect", do: "wrong" }]);
  const ready = shell.nextPhase("ready");
  expect(await shell.ask("applyDesktopCleanup", { previewId, acknowledged: true })).toMatchObject({
    ok: false,
    previewId: expect.any(String),
    detail: "The cleanup locations changed while the local runtime stopped. Review them again.",
  });
  await ready;
  expect(existsSync(join(userDataDir, "pellowmarsh", "config.toml"))).toBe(true);
  expect([shell.exitStatus, shell.page.document.includes("Control UI")]).toEqual([null, true]);
});
