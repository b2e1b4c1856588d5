import { lookup } from "node:dns";
import type { LookupFunction } from "node:net";

/** Finds servers as a browser does: every name under "localhost" is this computer, which the system need not know. */
export const lookupLikeBrowser: LookupFunction = (hostname, options, answer) => {
  if (!/\.localhost\.?$/i.test(hostname)) return lookup(hostname, options, answer);
  if (options.all) answer(null, [{ address: "127.0.0.1", family: 4 }]);
  else answer(null, "127.0.0.1", 4);
};

/** Every address that the same look-up finds. */
export function resolveLikeBrowser(hostname: string): Promise<readonly string[]> {
  return new Promise((resolve, reject) => {
    lookupLikeBrowser(hostname, { all: true }, (error, found) => {
      if (error) reject(error);
      else resolve([found].flat().map((one) => (typeof one === "string" ? one : one.address)));
    });
  });
}
