import type { LoadError } from "../../app/platform/pages.ts";

export function loadError(code: string, number: number, url: string): LoadError {
  return Object.assign(new Error(`${code} (${number}) loading '${url}'`), { code, number, url });
}

/** The engine's failure of a load, which names its number "errno". */
export function asLoadError(error: unknown, url: string): LoadError {
  const { code, errno } = { code: "ERR_FAILED", errno: -2, ...(error instanceof Error ? error : {}) };
  return loadError(code, errno, url);
}
