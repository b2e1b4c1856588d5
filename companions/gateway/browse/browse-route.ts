/**
 * `POST /api/companion/browse`, each for a `sessionKey`: one call (`tool`, `arguments`), one request on the plain route
 * (`request`), or a whole errand by its name (`errand`, and the `site` to browse).
 */
import { randomUUID } from "node:crypto";
import { type Answer, json, type Route, record } from "../../common/http.ts";
import type { BrowserClient } from "./browser-client.ts";
import { ERRANDS, Errand } from "./errands.ts";

const refusal = (status: number, code: string, error: string): Answer => json({ error, code }, status);
const INVALID = refusal(400, "INVALID_REQUEST", "Nothing is known under that name.");
const UNAVAILABLE = refusal(503, "BROWSER_UNAVAILABLE", "This gateway was lent no browser.");

/**
 * Fields of the wrong type are left out rather than refused: a `timeoutMs` of "5" falls back to
 * the client's default, and arguments that are no object become {}. A tool's own failure is still
 * a normal answer with `isError` set; only a thrown error becomes a 502.
 */
async function call(
  browser: BrowserClient,
  sessionKey: string,
  tool: string,
  body: Readonly<Record<string, unknown>>,
): Promise<Answer> {
  const { operationId, timeoutMs } = body;
  try {
    const result = await browser.call({
      sessionKey,
      tool,
      arguments: record(body.arguments) ?? {},
      trusted: record(body.trusted) ?? {},
      ...(typeof operationId === "string" && { operationId }),
      ...(typeof timeoutMs === "number" && { timeoutMs }),
    });
    return json(result);
  } catch (error) {
    // The desktop found the call malformed, or never answered.
    const failure = error instanceof Error ? error : new Error("failed");
    // Spreading an error copies only its own enumerable properties, such as a protocol error's
    // code. The message isn't among them, so it has to be added by name.
    return json({ ...failure, error: failure.message }, 502);
  }
}

/**
 * Each run gets a random task id, which the errand sends as its recovery scope with each call. An
 * errand that stops half-way answers 409 with the steps taken so far, the failed one included.
 */
async function run(browser: BrowserClient, sessionKey: string, name: string, site: string): Promise<Answer> {
  const errand = new Errand(browser, sessionKey, randomUUID());
  const task = ERRANDS[name];
  if (!task) return INVALID;
  try {
    const report = await task(errand, site);
    return json({ report, targetRef: errand.target, steps: errand.steps });
  } catch (error) {
    const stopped = error instanceof Error ? error.message : "failed";
    return json({ stopped, targetRef: errand.target, steps: errand.steps }, 409);
  }
}

export function browseRoutes(browser: BrowserClient | null): Route[] {
  const path = "/api/companion/browse";
  return [
    { method: "GET", path, handle: async () => (browser ? json(await browser.tools()) : UNAVAILABLE) },
    {
      method: "POST",
      path,
      async handle({ json: read }) {
        const body = record(await read()) ?? {};
        const { sessionKey, tool, errand, site } = body;
        const request = record(body.request);
        // This comes before the checks of the body's fields, so without a browser even a body
        // lacking its `sessionKey` gets 503, not 400.
        if (!browser) return UNAVAILABLE;
        if (typeof sessionKey !== "string") return INVALID;
        // The checked `sessionKey` comes last, so that one inside `request` can't replace it. A
        // body with several kinds of work gets only the first: `request`, then `tool`, then
        // `errand`.
        if (request) return json(await browser.plain({ ...request, sessionKey }));
        if (typeof tool === "string") return call(browser, sessionKey, tool, body);
        if (typeof errand !== "string" || typeof site !== "string") return INVALID;
        return run(browser, sessionKey, errand, site);
      },
    },
  ];
}
