/** What the agent sees of a page, and which elements it can name. */
export * from "./element-facts.ts";
export * from "./element-sight.ts";
export * from "./fading-out.ts";
export * from "./find-heard.ts";
export * from "./look-at-frame.ts";
export * from "./next-elements.ts";
export * from "./press-signs.ts";
export * from "./read-text.ts";
export * from "./remember-texts.ts";
export * from "./scroll-containers.ts";
export * from "./viewport.ts";
