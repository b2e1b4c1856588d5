/**
 * What an agent does with a browser, without a model behind it: it looks, finds what it needs by name, acts, and looks
 * again before it repeats anything.
 */
import { record } from "../../common/http.ts";
import type { BrowserClient, BrowserResult } from "./browser-client.ts";

/** The errand can't go on; the message says why. */
class ErrandStopped extends Error {}

interface Element {
  readonly ref: string;
  readonly role: string;
  readonly name: string;
}

interface Dialog {
  readonly id: string;
  readonly type: string;
  readonly message: string;
}

export interface Step {
  readonly tool: string;
  readonly what: string;
  /** "ok", or the code of the failure. */
  readonly came: string;
}

const LOOKS = 10;
const LOOK_PAUSE_MS = 300;
const TRIES = 3;

function elementsOf(observation: Readonly<Record<string, unknown>>): Element[] {
  const refs = Array.isArray(observation.refs) ? observation.refs : [];
  return refs.map((ref) => ({ ref: String(ref.ref), role: String(ref.role), name: String(ref.name) }));
}

/** One tab and one task in it. */
export class Errand {
  readonly steps: Step[] = [];
  readonly #browser: BrowserClient;
  readonly #sessionKey: string;
  readonly #task: string;
  #target = "";
  #observation: Readonly<Record<string, unknown>> = {};

  constructor(browser: BrowserClient, sessionKey: string, task: string) {
    this.#browser = browser;
    this.#sessionKey = sessionKey;
    this.#task = task;
  }

  get target(): string {
    return this.#target;
  }

  /** The page as it was last seen, in words. */
  get text(): string {
    return String(this.#observation.text ?? "");
  }

  get dialog(): Dialog | null {
    const dialogs = record(record(this.#observation.browserState)?.dialogs);
    const [pending] = Array.isArray(dialogs?.pending) ? dialogs.pending : [];
    return pending ?? null;
  }

  async open(url: string): Promise<void> {
    const result = await this.#call("browser_open", url, { url });
    this.#target = String(result.structuredContent.targetRef);
    await this.look();
  }

  async look(): Promise<void> {
    await this.#call("browser_observe", "the page", { targetRef: this.#target });
  }

  /** Waits until the page shows something. */
  async expect(text: string): Promise<void> {
    for (let look = 0; !this.text.includes(text); look++) {
      if (look === LOOKS || this.dialog) throw new ErrandStopped(`The page never showed "${text}".`);
      await new Promise((resolve) => setTimeout(resolve, LOOK_PAUSE_MS));
      await this.look();
    }
  }

  /** Acts on the first element with this role and name, as soon as there is one. */
  async act(action: string, role: string, name: string, more: object = {}): Promise<BrowserResult> {
    for (let attempt = 1; ; attempt++) {
      const { ref } = await this.#find(role, name);
      const own = { targetRef: this.#target, action, ref, ...more };
      const result = await this.#call("browser_act", `${action} ${name}`, own, true);
      if (!result.isError) return result;
      const { code, message, outcome, recovery } = result.structuredContent;
      // Only the next look can tell whether it has happened. Acting again could do it twice.
      if (outcome === "unknown") {
        await this.look();
        return result;
      }
      if (recovery === "stop" || attempt === TRIES) throw new ErrandStopped(`${code}: ${message}`);
      await this.look();
    }
  }

  /** Answers the question that the page asks. */
  async answer(promptText: string): Promise<void> {
    const { dialog } = this;
    if (!dialog) throw new ErrandStopped("The page asks nothing.");
    const own = { targetRef: this.#target, dialogId: dialog.id, accept: true, promptText };
    await this.#call("browser_handle_dialog", dialog.message, own);
  }

  /** Clicks a link to a file, and answers the file's text. */
  async fetch(link: string): Promise<string> {
    const clicked = await this.act("download", "link", link);
    const { downloadId } = record(clicked.structuredContent.download) ?? {};
    if (!downloadId) throw new ErrandStopped("The file did not arrive.");
    const own = { targetRef: this.#target, downloadId };
    const { structuredContent } = await this.#call("browser_inspect", `the file ${downloadId}`, own);
    return String(record(structuredContent.download)?.text ?? "");
  }

  async #find(role: string, name: string): Promise<Element> {
    for (let look = 0; ; look++) {
      const found = elementsOf(this.#observation).find(
        (one) => one.role === role && one.name.startsWith(name),
      );
      if (found) return found;
      if (look === LOOKS || this.dialog) throw new ErrandStopped(`The page has no ${role} "${name}".`);
      await new Promise((resolve) => setTimeout(resolve, LOOK_PAUSE_MS));
      await this.look();
    }
  }

  async #call(tool: string, what: string, own: object, mayFail = false): Promise<BrowserResult> {
    const trusted = { recoveryScope: this.#task, observationMode: "auto" };
    const call = { sessionKey: this.#sessionKey, tool, arguments: { ...own }, trusted };
    const result = await this.#browser.call(call);
    const { code, message, observation } = result.structuredContent;
    this.steps.push({ tool, what, came: result.isError ? String(code) : "ok" });
    const seen = record(observation);
    // When the desktop could not look at the page, what was seen before may be wrong, too.
    if (seen) this.#observation = seen.consistency ? seen : {};
    if (result.isError && !mayFail) throw new ErrandStopped(`${code}: ${message}`);
    return result;
  }
}

/** Errands on the site to browse; each answers what it has to report. */
export const ERRANDS: Readonly<Record<string, (errand: Errand, site: string) => Promise<string>>> = {
  async "fill the form"(errand, site) {
    await errand.open(`${site}/form`);
    await errand.act("fill", "textbox", "Name", { text: "Ada" });
    await errand.act("select", "combobox", "How often", { text: "monthly" });
    await errand.act("click", "button", "Send");
    await errand.expect("Thank you");
    return errand.text;
  },

  async "answer the prompt"(errand, site) {
    await errand.open(`${site}/dialogs`);
    await errand.act("click", "button", "Ask for a word");
    await errand.answer("Otter");
    await errand.expect("answered Otter");
    return errand.text;
  },

  async "fetch the file"(errand, site) {
    await errand.open(`${site}/files`);
    return errand.fetch("members.csv");
  },

  async "borrow a drill"(errand, site) {
    await errand.open(`${site}/shed`);
    await errand.act("fill", "searchbox", "What do you need", { text: "drill" });
    await errand.act("click", "button", "Search");
    await errand.act("click", "link", "Hand drill");
    await errand.act("click", "link", "Borrow it");
    await errand.act("fill", "textbox", "Your name", { text: "Ada" });
    await errand.act("fill", "input", "From", { text: "2026-12-26" });
    await errand.act("select", "combobox", "For how long", { text: "three days" });
    await errand.act("click", "button", "Next");
    await errand.act("click", "radio", "Bring it by boat");
    await errand.act("click", "checkbox", "I'll be careful");
    await errand.act("click", "button", "Borrow");
    await errand.answer("otter");
    await errand.expect("Receipt");
    return errand.fetch("Download the receipt");
  },
};
