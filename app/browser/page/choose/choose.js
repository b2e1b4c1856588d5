/** The options of a list, of the browser's own or drawn by the page. */
export * from "./drawn-list.ts";
export * from "./find-options.ts";
