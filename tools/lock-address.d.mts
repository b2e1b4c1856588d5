export function lockAddress(name: string): { path: string } | { host: string; port: number };
