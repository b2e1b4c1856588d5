/** The options of a list, of the browser's own or drawn by the page. */
export * from "./chosen-options.ts";
export * from "./drawn-list.ts";
export * from "./find-options.ts";
export * from "./option-name.ts";
