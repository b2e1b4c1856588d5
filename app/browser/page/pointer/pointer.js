/** The agent's cursor. */
export * from "./browser-pointer.ts";
