import type { PageBridge } from "../../bridge/page/desktop-bridge.ts";
import type { OnboardingProbeResult } from "../onboarding-results.ts";
import type { OnboardingPageData, PageMessageKey } from "../page-data.ts";
import { type AccountSnapshot, loginAction, loginFailure } from "./account.ts";
import {
  currentSearchProvider,
  type FieldName,
  initialForm,
  isInCatalog,
  onboardingPayloadSnapshot,
  type SetupForm,
  type ValidationIssue,
  validateStep,
  validateTest,
  withProvider,
} from "./form.ts";
import { type Note, Texts } from "./texts.ts";

const SUBMIT_SLOW_FEEDBACK_MS = 8_000;

/** Kinds of failure that say nothing about the settings. */
const UNREACHABLE = ["transport_transient", "probe_timeout", "network_error", "timeout", "unavailable"];

type Bridge = Pick<
  PageBridge,
  | "getAccountState"
  | "onAccountState"
  | "accountAction"
  | "completeAccountOnboarding"
  | "probeOnboarding"
  | "saveOnboarding"
  | "skipOnboarding"
>;

/** Places that the keyboard is sent to. */
export type Place = FieldName | "editModel" | "provider" | "providerOption" | "logIn" | "error";

/** The page's own side of what is drawn. */
export interface SetupView {
  draw(): void;
  focus(place: Place): void;
}

/** Everything that the page shows, and everything that its user can do. The view only draws it. */
export class Setup {
  readonly data: OnboardingPageData;
  texts: Texts;
  form: SetupForm;
  readonly errors: Partial<Record<FieldName, Note>> = {};
  /** A save or a skip has failed. */
  hasFailed = false;

  isProviderListOpen = false;
  isModelEditorOpen: boolean;
  isSearchOpen = false;
  isPaidSearchOpen = false;

  account: AccountSnapshot | null = null;
  accountFailure: PageMessageKey | null = null;
  isContinuing = false;

  /** The result of the last test; null when there is none for the form as it stands. */
  testResult: Note | null = null;
  isProbing = false;
  isSubmitting = false;
  isSlow = false;

  /** Goes up with every change that a connection test depends on. The reply to an older test is dropped. */
  #probeRevision = 0;
  #isLeaving = false;
  #slowTimer: ReturnType<typeof setTimeout> | undefined;
  readonly #bridge: Bridge;
  readonly #view: SetupView;

  constructor(data: OnboardingPageData, bridge: Bridge, view: SetupView) {
    this.data = data;
    this.#bridge = bridge;
    this.#view = view;
    this.texts = new Texts(data.messages, data.locale);
    this.form = initialForm(data, data.prefill);
    this.isModelEditorOpen = this.form.model === "";
  }

  /** Listens before it asks, so that no state is missed in between. */
  async followAccount(): Promise<void> {
    this.#bridge.onAccountState((state) => this.#showAccount(state));
    const state = await this.#bridge.getAccountState().catch(() => null);
    if (state) this.#showAccount(state);
  }

  /** Only what the runtime knows can be tested. */
  get canTest(): boolean {
    return isInCatalog(this.form, this.data);
  }

  toggleProviderList(isOpen = !this.isProviderListOpen): void {
    this.isProviderListOpen = isOpen;
    this.#view.draw();
    if (isOpen) this.#view.focus("providerOption");
  }

  /** The button gets the keyboard back. */
  leaveProviderList(): void {
    this.toggleProviderList(false);
    this.#view.focus("provider");
  }

  selectProvider(id: string): void {
    if (id !== this.form.provider) {
      this.form = withProvider(this.form, id, this.data);
      this.isModelEditorOpen = this.form.model === "";
      this.#clearErrors();
      this.#invalidateProbe();
    }
    this.leaveProviderList();
  }

  type(field: FieldName, text: string): void {
    this.form = { ...this.form, [field]: text };
    delete this.errors[field];
    if (field !== "searchApiKey") this.#invalidateProbe();
    this.#view.draw();
  }

  editModel(isOpen: boolean): void {
    if (!isOpen && !this.form.model.trim()) return;
    this.isModelEditorOpen = isOpen;
    this.#view.draw();
    this.#view.focus(isOpen ? "model" : "editModel");
  }

  toggleSearch(): void {
    this.isSearchOpen = !this.isSearchOpen;
    this.#view.draw();
  }

  togglePaidSearch(): void {
    this.isPaidSearchOpen = !this.isPaidSearchOpen;
    this.#view.draw();
  }

  selectSearchProvider(id: string): void {
    this.form = { ...this.form, searchProvider: id };
    if (currentSearchProvider(this.form, this.data).requiresApiKey) this.isPaidSearchOpen = true;
    delete this.errors.searchApiKey;
    this.#view.draw();
  }

  applyLocale(id: string): void {
    this.texts = new Texts(this.data.messages, id);
    this.#clearErrors();
    this.#invalidateProbe();
    this.#view.draw();
  }

  async test(): Promise<void> {
    if (this.isProbing || this.isSubmitting || this.#isLeaving || !this.canTest) return;
    this.#clearErrors();
    const issue = validateTest(this.form, this.data);
    if (issue) return this.#presentValidationIssue(issue);
    const payload = this.#snapshot();
    const revision = ++this.#probeRevision;
    this.isProbing = true;
    this.testResult = null;
    this.#view.draw();
    const reply = await this.#bridge.probeOnboarding(payload).catch(() => null);
    if (this.#isLeaving || this.isSubmitting || revision !== this.#probeRevision) return;
    this.isProbing = false;
    this.testResult = testNote(reply);
    if (this.testResult.key === "keyRejected") this.errors.apiKey = this.testResult;
    this.#view.draw();
  }

  async save(): Promise<void> {
    // A save and the choice of the account would undo each other.
    if (this.isSubmitting || this.isContinuing) return;
    this.#clearErrors();
    const issue = validateStep(this.form, this.data);
    if (issue) return this.#presentValidationIssue(issue);
    const payload = this.#snapshot();
    this.#invalidateProbe();
    this.#setSubmitting(true);
    const result = await this.#bridge.saveOnboarding(payload).catch(() => null);
    clearTimeout(this.#slowTimer);
    // The window is about to close: until then everything stays as it is.
    if (result?.ok) return;
    this.#setSubmitting(false);
    this.#fail();
    this.#view.focus("error");
  }

  /** Also during a save, which then goes on without the page. */
  async skip(): Promise<void> {
    if (this.#isLeaving) return;
    this.#isLeaving = true;
    this.#probeRevision += 1;
    const result = await this.#bridge.skipOnboarding(this.texts.locale).catch(() => null);
    if (result?.ok) return;
    this.#isLeaving = false;
    this.#invalidateProbe();
    this.#fail();
  }

  async logIn(): Promise<void> {
    try {
      this.#showAccount(await this.#bridge.accountAction(loginAction(this.account)));
    } catch (error) {
      this.accountFailure = loginFailure(this.account, error instanceof Error ? error.message : "");
      this.#view.draw();
    }
  }

  async cancelLogin(): Promise<void> {
    // The button that was pressed is about to disappear, and the focus with it.
    this.#view.focus("logIn");
    const state = await this.#bridge.accountAction("cancel").catch(() => null);
    if (state) this.#showAccount(state);
  }

  /** The form is not saved on this way. */
  async continueWithAccount(): Promise<void> {
    if (this.isContinuing || this.isSubmitting) return;
    this.isContinuing = true;
    this.#view.draw();
    try {
      await this.#bridge.completeAccountOnboarding(this.texts.locale);
    } catch {
      this.isContinuing = false;
      this.#view.draw();
    }
  }

  /** The window is closing. */
  leave(): void {
    this.#isLeaving = true;
    this.#probeRevision += 1;
    clearTimeout(this.#slowTimer);
  }

  #showAccount(state: AccountSnapshot): void {
    this.account = state;
    this.accountFailure = null;
    this.#view.draw();
  }

  #snapshot() {
    return onboardingPayloadSnapshot(this.form, this.data, this.texts.locale);
  }

  #clearErrors(): void {
    for (const field of Object.keys(this.errors) as FieldName[]) delete this.errors[field];
    this.hasFailed = false;
  }

  #presentValidationIssue({ field, note }: ValidationIssue): void {
    this.errors[field] = note;
    if (field === "model") this.isModelEditorOpen = true;
    if (field === "searchApiKey") this.isSearchOpen = this.isPaidSearchOpen = true;
    this.#view.draw();
    this.#view.focus(field);
  }

  #invalidateProbe(): void {
    this.#probeRevision += 1;
    this.isProbing = false;
    this.testResult = null;
  }

  #setSubmitting(isSubmitting: boolean): void {
    this.isSubmitting = isSubmitting;
    this.isSlow = false;
    this.isProviderListOpen = false;
    clearTimeout(this.#slowTimer);
    if (isSubmitting) {
      this.#slowTimer = setTimeout(() => {
        this.isSlow = true;
        this.#view.draw();
      }, SUBMIT_SLOW_FEEDBACK_MS);
    }
    this.#view.draw();
  }

  #fail(): void {
    this.hasFailed = true;
    this.#view.draw();
  }
}

function testNote(reply: OnboardingProbeResult | null): Note {
  if (reply?.ok) return { key: "configurationVerifiedWithLatency", values: { ms: reply.latencyMs } };
  if (reply?.failureKind === "auth_invalid") return { key: "keyRejected" };
  return {
    key: !reply || UNREACHABLE.includes(reply.failureKind) ? "connectionUnavailable" : "connectionFailed",
  };
}
