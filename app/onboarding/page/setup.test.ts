import { expect, it } from "vitest";
import { DESKTOP_LOCALE_LABELS, DESKTOP_LOCALES, DESKTOP_MESSAGES } from "../../core/languages.ts";
import { SEARCH_PROVIDER_CATALOG } from "../../profile/catalogs/search-provider-catalog.ts";
import { onboardingProviders } from "../onboarding-providers.ts";
import type { OnboardingPageData } from "../page-data.ts";
import { type AccountSnapshot, type AccountView, accountView } from "./account.ts";
import { Setup } from "./setup.ts";

const DATA: OnboardingPageData = {
  locale: "en",
  languages: DESKTOP_LOCALES.map((id) => [id, DESKTOP_LOCALE_LABELS[id]]),
  messages: DESKTOP_MESSAGES,
  providers: onboardingProviders(),
  searchProviders: SEARCH_PROVIDER_CATALOG,
  platform: "linux",
  registerUrl: "https://accounts.test/register",
  prefill: null,
};

/** A page on a desktop that answers when the test says so. */
class OpenPage {
  /**
   * One list serves the requests of different bridge methods, so it shows what was sent and in
   * which order, but not through which method.
   */
  readonly sent: unknown[] = [];
  readonly focused: string[] = [];
  answer: (result: unknown) => void = () => {};
  readonly setup: Setup;

  constructor(data: Partial<OnboardingPageData> = {}) {
    // A promise runs its callback at once, so answer is already replaced when the request returns.
    // Only the newest request can be answered through it; an older one needs its own saved copy.
    const ask = <T>(payload?: unknown) => {
      this.sent.push(payload);
      return new Promise<T>((resolve) => {
        this.answer = (result) => resolve(result as T);
      });
    };
    // Drawing does nothing here, so tests read the state directly. Focus requests are recorded, as
    // they are an effect that the state does not show.
    this.setup = new Setup(
      { ...DATA, ...data },
      {
        getAccountState: ask,
        onAccountState: () => () => {},
        accountAction: ask,
        completeAccountOnboarding: ask,
        probeOnboarding: ask,
        saveOnboarding: ask,
        skipOnboarding: ask,
      },
      { draw: () => {}, focus: (place) => this.focused.push(place) },
    );
  }
}

const VERIFIED = { ok: true, failureKind: "", message: "", latencyMs: 842 };

it("shows the result of a test, unless the form has changed since", async () => {
  const page = new OpenPage();
  const { setup } = page;
  // Returns the text of the result, or null when there is none. Typing the key first drops the
  // result of the round before.
  const test = async (meanwhile: () => void, result: object = VERIFIED) => {
    setup.type("apiKey", "key");
    const done = setup.test();
    // Taken before the change, because a save sends a request of its own and would replace
    // page.answer. The reply would then go to the save and the test would never finish.
    const { answer } = page;
    meanwhile();
    answer(result);
    await done;
    return setup.testResult && setup.texts.note(setup.testResult);
  };
  expect(await test(() => {})).toBe("Verified · 842 ms");
  // The save must come last. It is never answered, so isSubmitting stays true and a further test
  // would return without sending.
  for (const change of [
    () => setup.type("apiKey", "other"),
    () => setup.type("model", "other"),
    () => setup.selectProvider("openrouter"),
    () => setup.applyLocale("de"),
    () => void setup.save(),
  ]) {
    setup.applyLocale("en");
    expect(await test(change)).toBeNull();
    // A dropped reply returns before it resets isProbing, so the change itself must have done so.
    expect(setup.isProbing).toBe(false);
  }
});

// One row for each outcome of a failed test: a rejected key, a kind listed in UNREACHABLE, and any
// other kind. Only the first also puts an error beside the key field.
it.each([
  ["auth_invalid", "The key was rejected. Check it and paste it again."],
  ["probe_timeout", "Unable to connect right now. You can still save and enter."],
  [
    "invalid_config",
    "The model could not be used. Check the model and service settings. You can still save and enter.",
  ],
])("says what %s means", async (failureKind, text) => {
  const page = new OpenPage();
  page.setup.type("apiKey", "key");
  const done = page.setup.test();
  page.answer({ ...VERIFIED, ok: false, failureKind });
  await done;
  expect(page.setup.testResult && page.setup.texts.note(page.setup.testResult)).toBe(text);
  expect(page.setup.errors.apiKey !== undefined).toBe(failureKind === "auth_invalid");
});

it("goes to what is missing, sends nothing, and keeps the form when a save fails", async () => {
  const page = new OpenPage();
  const { setup } = page;
  setup.selectProvider("anthropic");
  setup.selectSearchProvider("brave");
  // Choosing a provider sends the focus to its button, and that entry is cleared here. The array
  // is emptied in place because the view keeps adding to the same one.
  page.focused.length = 0;
  // Validation reports one gap at a time, so this array must follow the order of its checks. Each
  // round fills the gap just reported, and the next save reaches the following one.
  for (const field of ["apiKey", "model", "searchApiKey"] as const) {
    await setup.save();
    expect(page.focused.at(-1)).toBe(field);
    setup.type(field, `my ${field}`);
  }
  expect(page.sent).toEqual([]);
  const saving = setup.save();
  // The second save must stop at isSubmitting. If it were sent, the answer below would go to it
  // and the first save would wait for ever.
  void setup.save();
  page.answer({ ok: false, code: "lifecycle_deferred", error: "" });
  await saving;
  expect(page.sent).toHaveLength(1);
  expect(page.sent[0]).toMatchObject({
    provider: "anthropic",
    searchApiKey: "my searchApiKey",
    locale: "en",
  });
  expect([setup.hasFailed, setup.isSubmitting, setup.form.apiKey]).toEqual([true, false, "my apiKey"]);
  expect(page.focused.at(-1)).toBe("error");
});

it("lets neither a save nor the account overtake the other", async () => {
  const page = new OpenPage();
  const { setup } = page;
  setup.type("apiKey", "key");
  const saving = setup.save();
  // This can be awaited without an answer because it returns at once while the save is pending.
  // The failed save then frees the way, and the roles are swapped.
  await setup.continueWithAccount();
  page.answer({ ok: false });
  await saving;
  void setup.continueWithAccount();
  await setup.save();
  // The account way sends only the locale, hence the bare "en" after the form's payload.
  expect(page.sent).toEqual([expect.objectContaining({ apiKey: "key" }), "en"]);
});

it("says beside the field that a key is too long to be one, and sends nothing", async () => {
  const { sent, setup } = new OpenPage();
  setup.type("apiKey", "k".repeat(150_000));
  await setup.test();
  await setup.save();
  expect([setup.errors.apiKey?.key, sent]).toEqual(["keyTooLong", []]);
});

/**
 * The first row below expects this model for cindervault, so that provider has to be first in the
 * list.
 */
const SUGGESTED = DATA.providers[0]?.onboardingModel;

// A null model means that the field is not touched and the suggestion stays. An empty text means
// that the user cleared it, which still leaves the routing to the router.
it.each([
  ["cindervault", null, { model: SUGGESTED, modelRoutingMode: "tervane_router", routerMode: "recommended" }],
  // The router would take its own ladder's model in place of the one that the user has named.
  ["cindervault", "mine", { model: "mine", modelRoutingMode: "direct", routerMode: "disabled" }],
  ["cindervault", "", { model: "", modelRoutingMode: "tervane_router" }],
  ["openai", "gpt", { baseUrl: "https://api.openai.com/v1", modelRoutingMode: "direct" }],
])("saves %s with the model %j as the user means it", (provider, model, payload) => {
  const page = new OpenPage();
  page.setup.selectProvider(provider);
  if (model !== null) page.setup.type("model", model);
  page.setup.type("apiKey", "key");
  // The payload is sent before the first await inside save, so it can be checked without an
  // answer.
  void page.setup.save();
  expect(page.sent).toMatchObject([payload]);
});

it("names an imported provider that the catalog lacks, and tests nothing with it", async () => {
  const prefill = { provider: " Mine ", model: "own", baseUrl: "https://mine.test", apiKey: "" };
  const page = new OpenPage({ prefill });
  // Returns early because canTest is false for a provider outside the catalog. The single entry
  // expected in sent at the end confirms it.
  await page.setup.test();
  await page.setup.save();
  // With no catalog entry to give a label, the trimmed and lowercased id takes its place.
  expect(page.setup.errors.apiKey?.values).toEqual({ label: "mine" });
  page.setup.type("apiKey", "key");
  void page.setup.save();
  expect(page.sent).toMatchObject([{ provider: "mine", model: "own", baseUrl: "https://mine.test" }]);
});

it("keeps what was typed in another language, and falls back to English", () => {
  const { setup } = new OpenPage();
  setup.type("searchApiKey", "key");
  setup.applyLocale("fr");
  expect(setup.texts.desktopMessage("onboarding.title")).toBe("Configurer Pellowmarsh");
  expect(setup.texts.desktopMessage("onboarding.telemetry.notice")).toMatch(/^Operation results/);
  expect(setup.texts.languageOf("onboarding.telemetry.notice")).toBe("en");
  // In a replacement string "$&" stands for the matched text, and "{label}" looks like a
  // placeholder. Both must come through as typed.
  expect(setup.texts.fmt("apiKeyRequired", { label: "$& {label}" })).toContain("$& {label}");
  setup.applyLocale("nl");
  // Dutch has no texts here, so the locale itself becomes "en", unlike French, where only single
  // missing texts fall back.
  expect([setup.texts.locale, setup.form.searchApiKey]).toEqual(["en", "key"]);
});

it.each<[Partial<AccountSnapshot>, Partial<AccountView>]>([
  [{ status: "signed_in", keyStatus: "loading" }, { canContinue: false }],
  [
    { status: "signed_in", keyStatus: "ready" },
    { canContinue: true, canCancel: false },
  ],
  [{ status: "verifying" }, { canLogIn: false, canCancel: true }],
  [
    { status: "storage_unavailable", errorCode: "ACCOUNT_LOCAL_KEY_INVALID" },
    {
      login: "onboarding.account.recoveryLogin",
      status: "onboarding.account.ACCOUNT_LOCAL_KEY_INVALID",
    },
  ],
])("offers for the account %j", (snapshot, view) => {
  // Each row changes only what it names in this signed-out state. The first two rows differ in
  // keyStatus alone: being signed in is not enough to continue until the key is ready.
  const none: AccountSnapshot = {
    status: "signed_out",
    keyStatus: "missing",
    errorCode: null,
    profile: null,
  };
  expect(accountView({ ...none, ...snapshot })).toMatchObject(view);
});
