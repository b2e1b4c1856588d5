/** What tells a row from its equals, before and after its list has changed. */
export * from "./find-rows.ts";
export * from "./is-another-row.ts";
export * from "./remember-rows.ts";
export * from "./row-texts.ts";
