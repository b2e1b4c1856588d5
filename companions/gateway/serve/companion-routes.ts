/** The routes that the small Control UI and the tests work with: answers that a proxy may get wrong, tasks, live edits. */
import { createHash } from "node:crypto";
import { Readable } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import { gzipSync } from "node:zlib";
import { type Answer, json, notFound, type Route, record } from "../../common/http.ts";
import type { TomlChange, TomlScalar } from "../toml-edit.ts";
import { ACTIVITY_KINDS, type TaskRequest, type Tasks } from "./tasks.ts";

/**
 * What the routes need from the rest of the gateway, passed in as functions so that the owner
 * check, the site address and the config file stay outside this module.
 */
export interface CompanionRoutesDeps {
  readonly tasks: Tasks;
  /** Whether a request's authorization is the owner's. */
  isOwner(authorization: string | undefined): boolean;
  /** The address of the site to browse; null when there is none. */
  siteAddress(): string | null;
  /** Edits `config.toml` in place. */
  editConfig(changes: readonly TomlChange[]): void;
}

const BASE = "/api/companion";
const INVALID: Answer = json({ error: "invalid_request" }, 400);
const LONGEST_TASK_SECONDS = 3_600;
/** Tables that the Control UI edits live. */
const LIVE_TABLES = ["tervane_router", "privacy"];
/**
 * The echo shows only that these are present. The names are in lower case because Node delivers
 * header names that way.
 */
const SECRET_HEADERS = ["x-pellowmarsh-token", "cookie", "proxy-authorization"];

/**
 * A body that is no record counts as an empty one, so it asks for a running task of 60 seconds
 * that is not kept.
 */
function taskRequest(value: unknown): TaskRequest | null {
  const { kind = "running", seconds = 60, keep = false } = record(value) ?? {};
  // Looking the name up in the list, instead of only testing it, gives `known` the narrow type
  // that TaskRequest needs.
  const known = ACTIVITY_KINDS.find((name) => name === kind);
  if (!known || typeof seconds !== "number" || typeof keep !== "boolean") return null;
  // The range leaves out 0 and includes 3600; fractions such as 0.5 pass.
  return seconds > 0 && seconds <= LONGEST_TASK_SECONDS ? { kind: known, seconds, keep } : null;
}

/**
 * JSON can carry 1e999, which JavaScript reads as Infinity, hence the test for finite numbers.
 */
function isScalar(value: unknown): value is TomlScalar {
  return (
    typeof value === "string" ||
    typeof value === "boolean" ||
    (typeof value === "number" && Number.isFinite(value))
  );
}

/**
 * `{log_level: "debug", tervane_router: {enabled: true}, default_locale: "de"}`: top-level values by their own name,
 * two tables, and the one value of `[control_ui]` that is the gateway's. Null takes a value away.
 */
function configChanges(value: unknown): TomlChange[] | null {
  const body = record(value);
  if (!body) return null;
  // The example above becomes three entries: log_level in table "", which stands for the top
  // level, enabled in tervane_router, and default_locale in control_ui. A table that is not in
  // LIVE_TABLES stays a single entry with an object as its value, which the scalar check below
  // refuses.
  const wanted = Object.entries(body).flatMap(([name, member]) => {
    const table = LIVE_TABLES.includes(name) ? record(member) : null;
    if (table) return Object.entries(table).map(([key, value]) => ({ table: name, key, value }));
    return [{ table: name === "default_locale" ? "control_ui" : "", key: name, value: member }];
  });
  const changes: TomlChange[] = [];
  for (const { table, key, value: setting } of wanted) {
    // One bad key or value refuses the whole request, so no part of it reaches editConfig(). The
    // pattern admits only what TOML allows as a bare key, so no dots, quotes or spaces.
    if (!/^[A-Za-z0-9_-]+$/.test(key) || !(setting === null || isScalar(setting))) return null;
    // Only null becomes undefined, the sign for removal; false, 0 and "" stay values to be set.
    changes.push({ table, key, value: setting ?? undefined });
  }
  return changes;
}

/**
 * The pause follows each chunk, the last one too, so with the defaults of 5 chunks and 200 ms the
 * stream ends about a second after it began.
 */
async function* slowChunks(count: number, pauseMs: number) {
  for (let chunk = 1; chunk <= count; chunk++) {
    yield `chunk ${chunk} of ${count}\n`;
    await sleep(pauseMs);
  }
}

/**
 * Zero, negative numbers and text that is no number all give the fallback, since NaN > 0 is false.
 * Larger values are cut down: ms=20000 with a most of 10000 gives 10000.
 */
function numberFrom(url: URL, name: string, fallback: number, most: number): number {
  const value = Number(url.searchParams.get(name) ?? fallback);
  return value > 0 ? Math.min(value, most) : fallback;
}

export function companionRoutes({ tasks, isOwner, siteAddress, editConfig }: CompanionRoutesDeps): Route[] {
  return [
    {
      method: "*",
      path: `${BASE}/echo`,
      async handle(call) {
        // The authorization is taken out first, so that its value never reaches the answer; below,
        // it appears only as "owner", "other" or "none".
        const { authorization, ...headers } = call.headers;
        const shown = Object.entries(headers).map(([name, value]) => [
          name,
          SECRET_HEADERS.includes(name) ? "present" : value,
        ]);
        // The length and hash let the caller tell whether the body arrived unchanged without
        // sending it back.
        const body = await call.body();
        return json({
          method: call.method,
          path: call.url.pathname + call.url.search,
          headers: Object.fromEntries(shown),
          authorization: authorization ? (isOwner(authorization) ? "owner" : "other") : "none",
          body: { bytes: body.length, sha256: createHash("sha256").update(body).digest("hex") },
        });
      },
    },
    {
      method: "GET",
      path: `${BASE}/stream`,
      handle: ({ url }) => ({
        status: 200,
        headers: { "content-type": "text/plain; charset=utf-8" },
        body: Readable.from(
          slowChunks(numberFrom(url, "chunks", 5, 1_000), numberFrom(url, "ms", 200, 10_000)),
        ),
      }),
    },
    {
      method: "GET",
      path: `${BASE}/download`,
      handle: ({ url }) => {
        const size = numberFrom(url, "bytes", 1024 * 1024, 1024 ** 3);
        // One block of 64 KiB serves the whole download, and the stream asks for pieces as it
        // needs them, so even the limit of 1 GiB is never held in memory.
        const block = Buffer.alloc(64 * 1024, "pellowmarsh ");
        const blocks = function* () {
          // subarray() stops at the block's end, so only the last piece is shorter. For 100000
          // bytes it yields 65536 and then 34464, which adds up to the content-length.
          for (let left = size; left > 0; left -= block.length) yield block.subarray(0, left);
        };
        return {
          status: 200,
          headers: { "content-type": "application/octet-stream", "content-length": size },
          body: Readable.from(blocks()),
        };
      },
    },
    {
      method: "GET",
      path: `${BASE}/gzip`,
      // The body is 2700 bytes once unpacked. A proxy that drops the encoding header, or unpacks
      // the body and keeps the header, leaves the client with something unreadable.
      handle: () => ({
        status: 200,
        headers: { "content-type": "text/plain; charset=utf-8", "content-encoding": "gzip" },
        body: gzipSync("This text came compressed.\n".repeat(100)),
      }),
    },
    { method: "GET", path: `${BASE}/empty`, handle: () => ({ status: 204 }) },
    {
      method: "GET",
      path: `${BASE}/redirect`,
      // The location has no host, so a client stays on the address that it used for the request.
      handle: () => ({ status: 302, headers: { location: `${BASE}/echo` } }),
    },
    {
      method: "GET",
      path: `${BASE}/page`,
      // The title tells whether scripts may run where the page is shown: it stays "quiet" if they
      // are blocked.
      handle: () => ({
        status: 200,
        headers: { "content-type": "text/html; charset=utf-8" },
        body: '<!doctype html><title>quiet</title><p>A page from the gateway.</p><script>document.title = "a script ran"</script>',
      }),
    },
    { method: "GET", path: `${BASE}/site`, handle: () => json({ address: siteAddress() }) },
    { method: "GET", path: `${BASE}/tasks`, handle: () => json(tasks.list) },
    {
      method: "POST",
      path: `${BASE}/tasks`,
      async handle(call) {
        const request = taskRequest(await call.json());
        if (!request) return INVALID;
        const started = tasks.start(request);
        // The request was well formed, so a null from start() is answered as a conflict and not as
        // invalid.
        return started ? json(started, 201) : json({ error: "launch_closed" }, 409);
      },
    },
    {
      method: "DELETE",
      path: /^\/api\/companion\/tasks\/([0-9a-f-]+)$/,
      handle: ({ parts: [id = ""] }) => (tasks.end(id) ? { status: 204 } : notFound()),
    },
    {
      method: "PATCH",
      path: `${BASE}/config`,
      async handle(call) {
        const changes = configChanges(await call.json());
        if (!changes) return INVALID;
        // Whatever editConfig() throws becomes a 409, so the caller can tell a file that could not
        // be edited from a malformed request.
        try {
          editConfig(changes);
        } catch {
          return json({ error: "config_not_editable" }, 409);
        }
        return { status: 204 };
      },
    },
  ];
}
