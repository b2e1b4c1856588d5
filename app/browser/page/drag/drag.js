/** Where what is dragged begins and arrives. */
export * from "./empty-column.ts";
export * from "./place-in-page.ts";
export * from "./port-for.ts";
export * from "./seen-through.ts";
