import type { DesktopBootState } from "../../bridge/operations.ts";
import type { PageBridge } from "../../bridge/page/desktop-bridge.ts";
import type { DesktopBootPhase } from "../../core/boot-state.ts";
import { type ActionAnswer, perform } from "./boot-actions.ts";
import { type TextKey, textsFor } from "./boot-texts.ts";
import { type ActionName, type BootView, bootView, RESET_QUESTION, type ViewAction } from "./boot-view.ts";

declare const pellowmarshDesktop: PageBridge;

const PHASES = [
  "profile",
  "gateway-start",
  "gateway-health",
  "control",
] as const satisfies DesktopBootPhase[];
/** After this time without progress, the page offers to do something about it. */
const SLOW_AFTER_MS = 30_000;
/** The actions that begin the start anew. */
const STARTS: readonly ActionName[] = ["resume", "retry"];
const LAST_ACTION = "last-action";
const LAST_SUCCESS = "last-success";

function element(id: string): HTMLElement {
  const found = document.getElementById(id);
  if (!found) throw new Error(`The page has no "${id}".`);
  return found;
}

function create(tag: string, text: string): HTMLElement {
  const made = document.createElement(tag);
  made.textContent = text;
  return made;
}

/** The page that a user in trouble sees: what happened, what to do now, and how the start goes. */
class BootPage {
  readonly #texts: Readonly<Record<TextKey, string>>;
  #state: DesktopBootState;
  #isSlow = false;
  #slowTimer = 0;
  #isBusy = false;
  #shownTitle: TextKey | null = null;
  /** What each list shows. */
  readonly #shown = new Map<string, string>();
  /** What came of the last action. */
  #answer: ActionAnswer = null;
  /** The page asks whether to reset. News about the start take the question away. */
  #asksReset = false;

  constructor(state: DesktopBootState, locale: string) {
    this.#state = state;
    this.#texts = textsFor(locale);
    document.documentElement.lang = locale;
    element("summary").textContent = this.#texts.details;
    // An action from before the last successful start doesn't count any more.
    const success = state.readyAt ?? "";
    if (sessionStorage.getItem(LAST_SUCCESS) !== success) sessionStorage.removeItem(LAST_ACTION);
    sessionStorage.setItem(LAST_SUCCESS, success);
    this.change({});
    this.#guardKeyboard();
  }

  /** When the first press of a double click has brought new buttons, the second press doesn't move the focus. */
  #guardKeyboard(): void {
    let pressed: EventTarget | null = null;
    addEventListener("mousedown", (event) => {
      if (event.detail === 1) pressed = event.target;
      else if (event.target !== pressed) event.preventDefault();
    });
  }

  change(news: Partial<DesktopBootState>): void {
    this.#state = { ...this.#state, ...news };
    this.#isSlow = false;
    this.#asksReset = false;
    if (!this.#isBusy) this.#answer = null;
    clearTimeout(this.#slowTimer);
    this.#slowTimer = setTimeout(() => {
      this.#isSlow = true;
      this.#draw();
    }, SLOW_AFTER_MS);
    this.#draw();
  }

  #draw(): void {
    const view = this.#asksReset
      ? RESET_QUESTION
      : bootView(this.#state, this.#isSlow, navigator.userAgent.includes("Mac"));
    const focused = document.activeElement?.textContent;
    const isNews = view.title !== this.#shownTitle;
    // A screen reader reads title and answer again whenever they are written.
    if (isNews) element("title").textContent = this.#texts[view.title];
    this.#shownTitle = view.title;
    document.title = this.#texts[view.title];
    this.#list("message", view.message, (key) => create("p", this.#texts[key]));
    this.#drawSteps(view);
    this.#list("actions", view.actions, (action) => this.#button(action));
    this.#list("more", view.more, (action) => this.#button(action));
    for (const button of document.querySelectorAll("button")) {
      button.setAttribute("aria-disabled", String(this.#mustWait(button.name)));
    }
    element("details").hidden = !view.details;
    element("text").textContent = view.details;
    const answer = this.#answerText(view);
    if (element("answer").textContent !== answer) element("answer").textContent = answer;
    this.#keepFocus(isNews && view.phase === null, focused);
  }

  /** A screen reader reads again whatever is written anew. */
  #list<T>(id: string, items: readonly T[], make: (item: T) => HTMLElement): void {
    const shown = JSON.stringify(items);
    if (this.#shown.get(id) === shown) return;
    this.#shown.set(id, shown);
    element(id).replaceChildren(...items.map(make));
  }

  #drawSteps({ phase }: BootView): void {
    const current = phase === null ? -1 : PHASES.indexOf(phase);
    const steps = PHASES.map((each, index) => {
      const step = create("li", this.#texts[`phase.${each}`]);
      if (index < current) step.className = "done";
      if (index === current) step.setAttribute("aria-current", "step");
      return step;
    });
    element("steps").replaceChildren(...(current < 0 ? [] : steps));
  }

  /** Most failures are published too, and then stand in the details already. */
  #answerText(view: BootView): string {
    const answer = this.#answer;
    if (typeof answer === "string") return this.#texts[answer];
    if (!answer) return this.#isBackInVain(view) ? this.#texts["answer.failed"] : "";
    if (answer.within) return this.#texts[answer.within].replace("{reason}", answer.failure);
    return view.details?.includes(answer.failure) ? this.#texts["answer.failed"] : answer.failure;
  }

  /**
   * Whether the user has tried to start again, and has met the same failure. Each attempt loads this page anew, so the last
   * action is kept in `sessionStorage`.
   */
  #isBackInVain({ details, phase, title }: BootView): boolean {
    if (!details || phase !== null || this.#isBusy || this.#state.isOpening) return false;
    const last = sessionStorage.getItem(LAST_ACTION);
    return STARTS.some((name) => last === `${title} ${this.#texts[`action.${name}`]}`);
  }

  /** The focus stays where it was. When something has happened, it goes to the first thing to do. */
  #keepFocus(hasNews: boolean, focused: string | null | undefined): void {
    const buttons = [...document.querySelectorAll("button")];
    // An action that failed often comes back with a page that was loaded anew.
    const last = sessionStorage.getItem(LAST_ACTION);
    const same = buttons.find(({ textContent }) =>
      hasNews ? `${this.#shownTitle} ${textContent}` === last : textContent === focused,
    );
    if (same || !hasNews) return same?.focus();
    const [first] = buttons;
    // A user who is typing must not quit by accident, and with a large zoom the heading has to be read first.
    const isQuit = first?.textContent === this.#texts["action.quit"];
    const isInSight = first && first.getBoundingClientRect().bottom <= innerHeight;
    (isInSight && !isQuit ? first : element("title")).focus({ preventScroll: true });
  }

  #button(action: ViewAction): HTMLButtonElement {
    const button = document.createElement("button");
    button.type = "button";
    button.name = action.name;
    button.textContent = this.#texts[`action.${action.name}`].replace("{path}", action.path ?? "");
    button.addEventListener("click", ({ detail }) => {
      // The second press of a double click was not meant for the button that the first one has brought.
      if (detail > 1 || this.#mustWait(action.name)) return;
      sessionStorage.setItem(LAST_ACTION, `${this.#shownTitle} ${button.textContent}`);
      void this.#run(action);
    });
    return button;
  }

  /** Leaving, and looking at the log, must always work. A button that is really disabled would lose the focus. */
  #mustWait(name: string): boolean {
    return this.#isBusy && name !== "quit" && name !== "showLog";
  }

  async #run(action: ViewAction): Promise<void> {
    this.#asksReset = action.name === "askReset";
    this.#isBusy = true;
    this.#answer = null;
    this.#draw();
    try {
      this.#answer = await perform(pellowmarshDesktop, action);
      // The start has only begun. The next news tell what comes of it.
      if (STARTS.includes(action.name) && !this.#answer) this.#state = { ...this.#state, isOpening: true };
    } catch (error) {
      this.#answer = { failure: error instanceof Error ? error.message : String(error) };
    }
    this.#isBusy = false;
    this.#draw();
  }
}

async function start(): Promise<void> {
  const bridge = pellowmarshDesktop;
  let page: BootPage | null = null;
  // Listening begins before the state is read, so that nothing gets lost in between.
  let news: Partial<DesktopBootState> = {};
  const hear = (more: Partial<DesktopBootState>) => {
    if (page) page.change(more);
    else news = { ...news, ...more };
  };
  bridge.onBootStatus(async (status) => {
    hear({ status, error: null });
    // Nothing else tells this page of the gateway.
    if (status.phaseId === "ready") hear(await bridge.getBootState());
  });
  bridge.onBootError((error) => hear({ error, isOpening: false }));
  bridge.onRecoveryState((recovery) => hear({ recovery, isOpening: false }));
  const [state, locale] = await Promise.all([bridge.getBootState(), bridge.getOsLocale()]);
  page = new BootPage({ ...state, ...news }, locale);
}

void start();
