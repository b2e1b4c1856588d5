/** How fields take a text, and what they and their pages make of it. */
export * from "./begin-writing.ts";
export * from "./is-written.ts";
export * from "./move-slider.ts";
export * from "./paste-code.ts";
export * from "./room-for-list.ts";
export * from "./select-old-code.ts";
export * from "./state-of-field.ts";
export * from "./takes-written.ts";
export * from "./type-date-part.ts";
export * from "./watch-field.ts";
