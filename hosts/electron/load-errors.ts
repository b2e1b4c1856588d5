import type { LoadError } from "../../app/platform/pages.ts";

export function loadError(code: string, number: number, url: string): LoadError {
  return Object.assign(new Error(`${code} (${number}) loading '${url}'`), { code, number, url });
}
