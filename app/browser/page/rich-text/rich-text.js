/** How editors for formatted text take a correction. */
export * from "./add-line.ts";
export * from "./changed-formats.ts";
export * from "./compare-lines.ts";
export * from "./correct-rich-text.ts";
export * from "./edit-lines.ts";
export * from "./find-change.ts";
export * from "./mark-up-line.ts";
export * from "./read-formats.ts";
export * from "./read-lines.ts";
export * from "./replace-rich-text.ts";
export * from "./rich-hand.ts";
export * from "./rich-lines.ts";
export * from "./shown-text.ts";
export * from "./write-anew.ts";
