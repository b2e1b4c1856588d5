export function buildAll(options?: { readonly electron?: boolean }): Promise<void>;
