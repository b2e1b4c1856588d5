/** How the text of a page is told. */
export * from "./outline-cells.ts";
export * from "./outline-children.ts";
export * from "./outline-content.ts";
export * from "./outline-document.ts";
export * from "./outline-element.ts";
export * from "./outline-excerpt.ts";
export * from "./outline-icons.ts";
export * from "./outline-lights.ts";
export * from "./outline-lines.ts";
export * from "./outline-look.ts";
export * from "./outline-numbers.ts";
export * from "./outline-parts.ts";
export * from "./outline-roles.ts";
export * from "./outline-silence.ts";
export * from "./outline-states.ts";
export * from "./outline-style-texts.ts";
export * from "./outline-text.ts";
