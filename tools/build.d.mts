export function buildAll(options?: { readonly electron?: boolean; readonly bench?: boolean }): Promise<void>;
export function buildCheckout(): Promise<{ readonly checkout: string; readonly runnerDirectory: string }>;
