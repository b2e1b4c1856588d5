/** What an element says and is, for all other rooms. */
export * from "./element-words.ts";
export * from "./focused-element.ts";
export * from "./list-below.ts";
