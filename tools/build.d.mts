export function buildAll(options?: { readonly electron?: boolean; readonly bench?: boolean }): Promise<void>;
