/** What decides where a click or a key lands, and what it would reach. */
export * from "./click-place.ts";
export * from "./cover-over.ts";
export * from "./drawn-anew.ts";
export * from "./hear-key.ts";
export * from "./hold-in-view.ts";
export * from "./is-expanded.ts";
export * from "./keep-lists-closed.ts";
export * from "./leave-field.ts";
export * from "./may-be-pressed.ts";
export * from "./out-of-sight.ts";
export * from "./own-words.ts";
export * from "./pressed-again.ts";
export * from "./scrolled-around.ts";
export * from "./takes-key.ts";
export * from "./under-menu.ts";
export * from "./watch-presses.ts";
