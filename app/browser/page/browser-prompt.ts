import type { PageProgram } from "../../platform/bridge.ts";
import { truncateBrowserPromptText } from "../browser-action-contract.ts";
import { MAX_PROMPT_MESSAGE } from "../prompt-request.ts";

/** Takes the page's calls of `prompt`, which an embedded page could not answer by itself, to the application. */
export const browserPromptProgram: PageProgram = {
  run(host) {
    // The page can call this directly too; whatever it sends is checked again where it arrives.
    const request = (message: unknown, defaultValue: unknown) => {
      if (typeof message !== "string" || typeof defaultValue !== "string") return null;
      return host.ask({
        message: message.slice(0, MAX_PROMPT_MESSAGE),
        defaultValue: truncateBrowserPromptText(defaultValue),
      });
    };
    host.expose("__pellowmarshBrowserPrompt", { request });
  },
  inPage: () => {
    const { request } = Reflect.get(globalThis, "__pellowmarshBrowserPrompt") as {
      request(message: string, defaultValue: string): string | null;
    };
    const textOf = (value: unknown) => (value === undefined ? "" : `${value}`);
    const prompt = (message?: unknown, defaultValue?: unknown) =>
      request(textOf(message), textOf(defaultValue));
    Reflect.set(globalThis, "prompt", prompt);
  },
};
