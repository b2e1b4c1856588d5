/** How a call over the bridge ended. The engine would put a prefix before a failure that it carries itself. */
export type Outcome = { readonly value: unknown } | { readonly failure: string };
