import type { PageSide } from "./page/electron.ts";

type Holds<Published extends PageSide> = Published;

/** Compiles as long as the page scripts' own types agree with the published ones. */
export type PublishedPageSide = Holds<typeof import("electron")>;
