/** Lets the main process take the pages' functions along without taking the types of a page for its own: see in-page.d.ts. */
export * from "./page/begin-writing.ts";
export * from "./page/browser-pointer.ts";
export * from "./page/click-place.ts";
export * from "./page/element-words.ts";
export * from "./page/hold-in-view.ts";
export * from "./page/look-at-frame.ts";
export * from "./page/may-be-pressed.ts";
export * from "./page/outline/outline.ts";
export * from "./page/outline/outline-children.ts";
export * from "./page/outline/outline-element.ts";
export * from "./page/outline/outline-excerpt.ts";
export * from "./page/outline/outline-lines.ts";
export * from "./page/outline/outline-text.ts";
export * from "./page/plain-elements.ts";
export * from "./page/read-text.ts";
export * from "./page/scroll-containers.ts";
export * from "./page/viewport.ts";
