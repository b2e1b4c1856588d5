import { recordOf } from "../core/record.ts";
import { isBrowserPromptTextWithinLimit } from "./browser-action-contract.ts";

/** In UTF-16 code units. */
export const MAX_PROMPT_MESSAGE = 2048;

export interface PromptRequest {
  readonly message: string;
  readonly defaultValue: string;
}

/** What a page asks, or null for anything that the application's own script in the page would not send. */
export function promptRequest(value: unknown): PromptRequest | null {
  const { defaultValue, message } = recordOf(value) ?? {};
  const isRequest =
    typeof message === "string" &&
    message.length <= MAX_PROMPT_MESSAGE &&
    typeof defaultValue === "string" &&
    isBrowserPromptTextWithinLimit(defaultValue);
  return isRequest ? { message, defaultValue } : null;
}
