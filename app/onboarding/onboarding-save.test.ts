/*
 * Runs `OnboardingSave` against real flows, a real writer gate and a real exit state, while the
 * gateway, the settings, the accounts and the pending set-up are fakes. The fakes push a word into
 * `did` when they are called, so a test can check which steps ran and in which order. Two hooks,
 * `whileInspecting` and `whileSaving`, let a test close a window, skip the flow or shut the gate
 * in the middle of a save. Each test gets a fresh set-up whose window is already open.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { MemoryHost } from "../../hosts/memory/host.ts";
import { systemClock } from "../core/clock.ts";
import { ExitState } from "../core/exit-state.ts";
import { DesktopWriterAdmission } from "../core/writer-admission.ts";
import { providerDefaults } from "../profile/catalogs/provider-catalog.ts";
import { normalizeDesktopCredential } from "../profile/credential/desktop-credential.ts";
import type { DesktopSettingsPayload } from "../profile/settings/settings-payload.ts";
import { OnboardingFlows } from "./onboarding-flows.ts";
import { OnboardingSave } from "./onboarding-save.ts";
import type { PendingMigrationProviderSetup } from "./pending-setup.ts";

/** Set-up with an open window, and what it asks of the rooms around it. */
class OpenSetUp {
  readonly did: string[] = [];
  readonly exit = new ExitState();
  readonly writers = new DesktopWriterAdmission();
  readonly host = new MemoryHost();
  pending: PendingMigrationProviderSetup | null = null;
  isGatewayRunning = false;
  isGatewayStarting = false;
  usesAccount = false;
  isAccountBusy = false;
  /**
   * Only the directory is made here. Both files stay absent until a test writes them, and they
   * share the directory so that one removal takes both.
   */
  readonly config = join(mkdtempSync(join(tmpdir(), "pellowmarsh-set-up-")), "config.toml");
  readonly credential = join(dirname(this.config), "credential.json");
  /**
   * Awaited inside the settings step, after the save has taken its writer slot. What a test does
   * here happens when the save can no longer be called off.
   */
  whileSaving: () => unknown = () => {};
  /**
   * Awaited during the recovery check, which is before the save decides whether it may still
   * write. The account question and the first look at the credential file are already behind it.
   */
  whileInspecting: () => unknown = () => {};
  readonly flows: OnboardingFlows;
  readonly run: Promise<unknown>;
  readonly save: OnboardingSave;

  constructor() {
    const { did, exit, host, writers } = this;
    const page = { devTools: false, dialogs: "off", spellCheck: false } as const;
    this.flows = new OnboardingFlows({
      clock: systemClock,
      log: () => {},
      exit,
      writers,
      unansweredSetup: { write: async () => {} },
      loadPendingMigrationProviderSetup: async () => null,
      createWindow: () => host.windows.createWindow({ size: { width: 9, height: 9 }, page }),
      pageAddress: async () => "data:text/html,x",
      focusMainWindow: () => did.push("main window"),
      focusOnboardingWindow: () => did.push("set-up window"),
    });
    // Both ways of saving share this. The word is pushed before the hook runs, so whatever the
    // hook records comes after it in `did`.
    const saved = async (how: string, { provider }: { readonly provider?: string }) => {
      did.push(how);
      await this.whileSaving();
      return normalizeDesktopCredential({ provider });
    };
    // Inside the getters below, `this` would be the gateway object. These arrows keep the set-up's
    // own `this` and read the flag anew at each call, so a test can change it after construction.
    const isRunning = () => this.isGatewayRunning;
    const isStarting = () => this.isGatewayStarting;
    this.save = new OnboardingSave({
      packaged: true,
      clock: systemClock,
      log: (event, detail) => {
        // A code wins over the outcome: a refused save shows as "finished: lifecycle_deferred", a
        // good one as "finished: ok".
        if (event === "onboarding_save_finished") did.push(`finished: ${detail?.code ?? detail?.outcome}`);
      },
      exit,
      writers,
      locale: { applyChoice: (locale) => did.push(`language ${locale}`) },
      gateway: {
        get gatewayStartPromise() {
          // Never settles. The save only looks whether a start is under way, and a save that
          // waited for it would hang the test.
          return isStarting() ? new Promise(() => {}) : null;
        },
        get gatewayState() {
          return { url: "", owned: isRunning(), status: "ready" };
        },
        hasCurrentGatewayProcess: isRunning,
        hasLiveGatewayProcess: isRunning,
        healthCheck: async () => false,
        pause: () => ({
          stopOwnedGatewayAndWait: async () => void did.push("stop"),
          mustReturn: () => {},
          stayAway: () => {},
          // The save holds its pause with `using`, which needs this method.
          [Symbol.dispose]: () => {},
        }),
      },
      settings: { saveDesktopCredential: (payload) => saved("settings", payload) },
      imported: { saveImportedDesktopCredential: (prefill) => saved("adoption", prefill) },
      secrets: { invalidateSecretStorageBackendCache: () => {} },
      profiles: { configPath: this.config, credentialPath: this.credential },
      accounts: {
        isModelSource: async () => this.usesAccount,
        leaveModels: async () => {
          // Pushed before the throw, so a failed attempt is visible too.
          did.push("own provider");
          if (this.isAccountBusy) throw new Error("ACCOUNT_CLOSING");
        },
        withdrawOffers: () => did.push("no offer"),
      },
      pendingSetups: {
        loadPendingMigrationProviderSetup: async () => this.pending,
        readPendingMigrationProviderSetup: async () => this.pending,
        clearPendingMigrationProviderSetup: async () => void did.push("marker gone"),
      },
      telemetry: { recordOnboardingCompleted: () => did.push("milestone") },
      refreshPrimaryRecovery: async () => {
        await this.whileInspecting();
        return false;
      },
      flows: this.flows.flows,
      completeOnboardingFlow: (flow, credential) => this.flows.completeOnboardingFlow(flow, credential),
      abandonOnboardingFlow: (flow, error, close) => this.flows.abandonOnboardingFlow(flow, error, close),
    });
    // Turns a rejection into its text, so an abandoned flow raises no unhandled rejection and a
    // test can read the reason from `run`.
    this.run = this.flows.runOnboarding().catch((error: Error) => error.message);
  }

  /**
   * Looks up the active flow at each access. A test that has destructured `flow` keeps the first
   * one, and has to ask `setUp.flow` for a later one.
   */
  get flow() {
    const { active } = this.flows.flows;
    if (!active) throw new Error("No set-up is open.");
    return active;
  }
}

let setUp: OpenSetUp;
beforeEach(async () => {
  setUp = new OpenSetUp();
  // The window opens after two questions.
  await new Promise((resolve) => setImmediate(resolve));
});

afterEach(() => rmSync(dirname(setUp.config), { recursive: true }));

/**
 * The search service asks for no key, so in the import cases below this form doesn't rule out an
 * adoption by itself.
 */
const FORM = { provider: "anthropic", apiKey: "k", model: "m", searchProvider: "duckduckgo", locale: "fr" };

it("saves once for equal requests, refuses another, and hands the credential over", async () => {
  const { did, flow, run, save } = setUp;
  // All three requests are made before the first save can end. The second form is a new object
  // with equal fields, so joining has to go by content, not by identity.
  const answers = [FORM, { ...FORM }, { ...FORM, model: "other" }].map((form) => save.request(flow, form));
  expect(await Promise.all(answers)).toMatchObject([
    { ok: true },
    { ok: true },
    { code: "save_in_progress" },
  ]);
  expect(await run).toMatchObject({ provider: "anthropic" });
  // There is no "stop", because no gateway runs, and no "own provider", because no account was in
  // use.
  const steps = ["settings", "no offer", "language fr", "marker gone", "milestone", "main window"];
  expect(did).toEqual([...steps, "finished: ok"]);
});

it("keeps the form when the account that was chosen before stays chosen, and what the import has left", async () => {
  const { did, flow, save } = setUp;
  // The settings are written first, then leaving the account throws. The steps after it don't run,
  // so the import's marker is still there for the next try, and the flow is back at "editing".
  setUp.usesAccount = setUp.isAccountBusy = true;
  await expect(save.request(flow, FORM)).rejects.toThrow("ACCOUNT_CLOSING");
  expect([flow.state, did]).toEqual(["editing", ["settings", "own provider", "finished: threw"]]);
  setUp.isAccountBusy = false;
  expect(await save.request(flow, FORM)).toEqual({ ok: true });
});

it("saves nothing for a window that was closed before the save had begun", async () => {
  const { did, flow, run, save } = setUp;
  setUp.whileInspecting = () => flow.window?.close();
  expect(await save.request(flow, FORM)).toMatchObject({ code: "onboarding_inactive" });
  expect(await run).toBeNull();
  expect(did).not.toContain("settings");
});

it("saves also for a user who has gone on before the save had begun, unless they have saved something newer or the profile has a new owner", async () => {
  const { did, flow, flows, run, save, writers } = setUp;
  setUp.whileInspecting = async () => {
    // Going on leaves the running save a slot in the writer gate, which is why it may still write
    // after the gate closes below.
    flows.skipActiveFlow();
    // They choose the models of their account, and quit.
    setUp.usesAccount = true;
    const token = writers.close("quit");
    // `push` returns the new length, which is never 0, so the gate is reopened in every case.
    // "quit" after "settings" in `did` shows that the wait lasted until the save had begun to
    // write.
    void writers.waitForAtMost(0).then(() => did.push("quit") && writers.reopen(token));
  };
  // A save that has begun isn't taken back, also when an operation needs the profile.
  setUp.whileSaving = () => {
    flows.dismissActiveFlow();
    // The save has taken the slot over by now, so dismissing the flow can't release it.
    expect(writers.activeCount).toBe(1);
  };
  // The settings are saved, but the flow has ended, so the page is told that it is inactive.
  expect(await save.request(flow, FORM)).toMatchObject({ code: "onboarding_inactive" });
  expect(await run).toBeNull();
  expect(did.filter((step) => /settings|own provider|quit/.test(step))).toEqual(["settings", "quit"]);
  // The hook would otherwise dismiss the flow in the rounds below as well.
  setUp.whileSaving = () => {};

  // Each round stops the save in another way: the first takes the slot back, the second changes
  // the credential file between the save's two reads, so that the user's newer choice stands.
  for (const overtake of [() => flows.dismissActiveFlow(), () => writeFileSync(setUp.credential, "newer")]) {
    const next = flows.runOnboarding();
    await new Promise((resolve) => setImmediate(resolve));
    setUp.whileInspecting = () => {
      flows.skipActiveFlow();
      overtake();
    };
    await save.request(setUp.flow, FORM);
    expect(await next).toBeNull();
    // Still the one entry from the save above: neither round has added any.
    expect(did.filter((step) => step === "settings")).toHaveLength(1);
  }
});

it("lets a save outlive its window, and opens the next one only then", async () => {
  const { did, flow, flows, run, save } = setUp;
  let next: Promise<unknown> | null = null;
  // Closing the window ends the caller's wait with null at once, but the next set-up holds its
  // window back until the save is over.
  setUp.whileSaving = async () => {
    flow.window?.close();
    expect(await run).toBeNull();
    next = flows.runOnboarding();
    await new Promise((resolve) => setImmediate(resolve));
    expect(flows.onboardingWindow).toBeNull();
  };
  expect(await save.request(flow, FORM)).toMatchObject({ code: "onboarding_inactive" });
  // The milestone is recorded before the hand-over, so it counts although the answer is
  // "onboarding_inactive".
  expect(did).toContain("milestone");
  await new Promise((resolve) => setImmediate(resolve));
  expect(flows.onboardingWindow).not.toBeNull();
  await expect(flows.runOnboarding()).rejects.toThrow("Pellowmarsh setup is already in progress.");
  flows.dismissActiveFlow();
  expect(await next).toBeNull();
});

it("leaves the gateway alone while somebody else holds the profile, and saves when it is free", async () => {
  const { did, flow, save, writers } = setUp;
  setUp.isGatewayRunning = true;
  const token = writers.close("an update");
  expect(await save.request(flow, FORM)).toMatchObject({ code: "lifecycle_deferred" });
  // The gate is tested before the gateway is paused, so nothing was stopped. The form is editable
  // again, and the same flow can save once the gate reopens.
  expect([did, flow.state]).toEqual([["finished: lifecycle_deferred"], "editing"]);
  writers.reopen(token);
  expect(await save.request(flow, FORM)).toEqual({ ok: true });
  // Entry 0 is the refusal from the first try, so 1 and 2 are the first steps of the second. The
  // owned gateway stops before the settings change.
  expect(did.slice(1, 3)).toEqual(["stop", "settings"]);
});

it("ends a start that may have read the earlier key, but not the one that waits for the new one", async () => {
  const { did, flow, flows, save } = setUp;
  setUp.isGatewayStarting = true;
  expect(await save.request(flow, FORM)).toEqual({ ok: true });
  // The argument marks a flow that a start waits for. That start gets the credential from the flow
  // itself, so the save must not stop it: two saves, but one "stop".
  const first = flows.runOnboarding(true);
  await new Promise((resolve) => setImmediate(resolve));
  expect(await save.request(setUp.flow, FORM)).toEqual({ ok: true });
  await first;
  expect(did.filter((step) => /stop|settings/.test(step))).toEqual(["stop", "settings", "settings"]);
});

it("keeps what was saved when the application is leaving by then, and starts nothing with it", async () => {
  const { exit, flow, run, save } = setUp;
  setUp.whileSaving = () => {
    // Set after the gate was passed, so the settings are kept and only the hand-over notices. It
    // ends the flow with an error, whose text `run` then holds.
    exit.phase = "deferred";
  };
  expect(await save.request(flow, FORM)).toMatchObject({ code: "lifecycle_deferred" });
  expect(await run).toContain("startup was deferred");
});

/**
 * The provider is in mixed case on purpose of the comparison: the form sends "openai", and both
 * sides are lowered before they are compared.
 */
const IMPORTED = {
  phase: "needs-setup",
  provider: "OpenAI",
  model: "gpt-own",
  baseUrl: "",
  apiKeyEnv: "",
  apiKey: "",
  committedTransactionId: "id",
} as const;

// Each row gives a name, what differs in the import, what differs in the form, the expected way,
// and optionally the text of `config.toml`. With no differences the key is adopted. Model
// "gpt-other" against the imported "gpt-own" goes through the settings instead, since an adoption
// would drop it. Provider "mine" isn't in the catalog, so its model isn't compared and it is
// adopted even with "x".
it.each<[string, Partial<PendingMigrationProviderSetup>, DesktopSettingsPayload, string, string?]>([
  ["the imported provider with its key", {}, {}, "adoption"],
  ["another provider, whose key must not go to the imported one", {}, { provider: "anthropic" }, "settings"],
  ["a local provider", {}, { provider: "ollama", apiKey: "" }, "settings"],
  ["another model", {}, { model: "gpt-other" }, "settings"],
  ["a search service with a key", {}, { searchProvider: "brave", searchApiKey: "s" }, "settings"],
  [
    "a provider that only the import knows",
    { provider: "mine" },
    { provider: "mine", model: "x" },
    "adoption",
  ],
  [
    "the model that the page suggested for it",
    { provider: "openrouter", model: "" },
    { provider: "openrouter", model: providerDefaults("openrouter").model },
    "adoption",
  ],
  ["an import that is not finished", { phase: "applying" }, {}, "settings"],
  ["a file that names another provider by now", {}, {}, "settings", "[llm]\nprovider = 'gemini'"],
  ["a file that a repair has emptied", {}, {}, "settings", ""],
])("after an import, %s", async (_what, pending, form, way, config) => {
  setUp.pending = { ...IMPORTED, ...pending };
  // A row without a file text gets one that names the imported provider in lower case, "openai"
  // for "OpenAI", so the check of the file passes. `??` keeps whatever text a row does give.
  writeFileSync(setUp.config, config ?? `[llm]\nprovider = "${setUp.pending.provider.toLowerCase()}"`);
  const { did, flow, save } = setUp;
  const payload = { ...FORM, provider: "openai", model: "gpt-own", ...form };
  expect(await save.request(flow, payload)).toEqual({ ok: true });
  // No gateway runs here, so nothing is stopped and the way of saving is the first entry.
  expect(did[0]).toBe(way);
});
