import type { DesktopBootState } from "../../bridge/operations.ts";
import type { PageBridge } from "../../bridge/page/desktop-bridge.ts";
import type { DesktopBootPhase } from "../../core/boot-state.ts";
import { perform } from "./boot-actions.ts";
import { type TextKey, textsFor } from "./boot-texts.ts";
import { type BootView, bootView, type ViewAction } from "./boot-view.ts";

declare const pellowmarshDesktop: PageBridge;

const PHASES = [
  "profile",
  "gateway-start",
  "gateway-health",
  "control",
] as const satisfies DesktopBootPhase[];
/** After this time without progress, the page offers to do something about it. */
const SLOW_AFTER_MS = 30_000;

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

  constructor(state: DesktopBootState, locale: string) {
    this.#state = state;
    this.#texts = textsFor(locale);
    document.documentElement.lang = locale;
    element("summary").textContent = this.#texts.details;
    this.change({});
  }

  change(news: Partial<DesktopBootState>): void {
    this.#state = { ...this.#state, ...news };
    this.#isSlow = false;
    clearTimeout(this.#slowTimer);
    this.#slowTimer = setTimeout(() => {
      this.#isSlow = true;
      this.#draw();
    }, SLOW_AFTER_MS);
    this.#draw();
  }

  #draw(): void {
    const view = bootView(this.#state, this.#isSlow, navigator.userAgent.includes("Mac"));
    const focused = document.activeElement?.textContent;
    const isNews = view.title !== this.#shownTitle;
    // A screen reader reads the title again whenever it is written.
    if (isNews) element("title").textContent = this.#texts[view.title];
    this.#shownTitle = view.title;
    document.title = this.#texts[view.title];
    element("message").replaceChildren(...view.message.map((key) => create("p", this.#texts[key])));
    this.#drawSteps(view);
    element("actions").replaceChildren(...view.actions.map((action) => this.#button(action)));
    element("more").replaceChildren(...view.more.map((action) => this.#button(action)));
    element("details").hidden = !view.details;
    element("text").textContent = view.details;
    this.#keepFocus(isNews && view.phase === null, focused);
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

  /** When something happened, the keyboard is at what to do first; otherwise it stays where it was. */
  #keepFocus(hasNews: boolean, focused: string | null | undefined): void {
    const buttons = [...document.querySelectorAll("button")];
    const target = hasNews ? buttons[0] : buttons.find(({ textContent }) => textContent === focused);
    target?.focus();
  }

  #button(action: ViewAction): HTMLButtonElement {
    const button = document.createElement("button");
    button.type = "button";
    button.textContent = this.#texts[`action.${action.name}`].replace("{path}", action.path ?? "");
    // Leaving, and looking at the log, must always work.
    button.disabled = this.#isBusy && action.name !== "quit" && action.name !== "showLog";
    button.addEventListener("click", () => void this.#run(action));
    return button;
  }

  async #run(action: ViewAction): Promise<void> {
    const answer = element("answer");
    this.#isBusy = true;
    answer.textContent = "";
    this.#draw();
    try {
      const result = await perform(pellowmarshDesktop, action);
      answer.textContent = typeof result === "string" ? this.#texts[result] : (result?.failure ?? "");
    } catch (error) {
      answer.textContent = error instanceof Error ? error.message : String(error);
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
  bridge.onBootStatus((status) => hear({ status, error: null }));
  bridge.onBootError((error) => hear({ error }));
  bridge.onRecoveryState((recovery) => hear({ recovery }));
  const [state, locale] = await Promise.all([bridge.getBootState(), bridge.getOsLocale()]);
  page = new BootPage({ ...state, ...news }, locale);
}

void start();
