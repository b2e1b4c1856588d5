/** What the agent gets of a page without the automation client. */
export * from "./plain-elements.ts";
