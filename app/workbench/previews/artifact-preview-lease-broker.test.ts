import { afterEach, beforeEach, describe, expect, it, test, vi } from "vitest";
import { FakeClock, settle } from "../../../hosts/memory/fake-clock.ts";
import { ArtifactPreviewLeaseBroker } from "./artifact-preview-lease-broker.ts";

const GATEWAY = "http://127.0.0.1:18791";
const ORIGIN = `http://p-${"0a".repeat(16)}.localhost:8080`;

/** The gateway as the broker sees it. Each request waits until the test answers, unless there is an answer already. */
class TestGateway {
  url: string | null = GATEWAY;
  readonly requests: string[] = [];
  answer: ((path: string, body: unknown) => Response | Promise<Response>) | null = null;

  readonly fetch = async (input: string | URL | Request, { body, method, signal }: RequestInit = {}) => {
    const path = String(input).replace(`${this.url}/api/v1/`, "");
    this.requests.push(`${method} ${path}`);
    const aborted = new Promise<never>((_, reject) => {
      signal?.addEventListener("abort", () => reject(signal.reason));
    });
    const answer =
      this.answer?.(path, body && JSON.parse(String(body))) ?? new Response(null, { status: 204 });
    return Promise.race([answer, aborted]);
  };
}

let clock: FakeClock;
let gateway: TestGateway;
let broker: ArtifactPreviewLeaseBroker;
beforeEach(() => {
  clock = new FakeClock();
  gateway = new TestGateway();
  broker = new ArtifactPreviewLeaseBroker({
    clock,
    fetch: gateway.fetch,
    getOwnedGatewayUrl: () => gateway.url,
  });
});

afterEach(() => {
  vi.restoreAllMocks();
});

const REQUEST = { version: 1, artifactId: "art-1", scopeId: "chat", mode: "full", authToken: "owner" };
const CONTROL = { version: 1, leaseId: "apl-1", scopeId: "chat", authToken: "owner" };
const GRANT = {
  launchUrl: `${ORIGIN}/index.html`,
  expectedOrigin: ORIGIN,
  scopeId: "chat",
  mode: "full",
} as const;

function lease(more: object = {}): Response {
  const body = {
    version: 1,
    lease_id: "apl-1",
    effective_mode: "full",
    launch_url: GRANT.launchUrl,
    entrypoint: "index.html",
    expires_at: new Date(clock.wall() + 60_000).toISOString(),
    preview_origin: ORIGIN,
    idle_timeout_seconds: 60,
    source: {
      kind: "single_file",
      collection_status: "not_applicable",
      file_count: 1,
      total_bytes: 0,
      warning_codes: [],
    },
    ...more,
  };
  return Response.json(body, { status: 201 });
}

const refused = (status: number) => () => Response.json({ code: "NO", detail: "No.\n" }, { status });

async function issue(more?: object): Promise<void> {
  gateway.answer = () => lease(more);
  expect(await broker.create(REQUEST)).toMatchObject({ ok: true, status: 201 });
  gateway.answer = null;
  gateway.requests.length = 0;
}

describe("a lease", () => {
  it("opens exactly what the gateway has granted, until it expires", async () => {
    await issue();
    expect(broker.authorizesSurface(GRANT)).toBe(true);
    expect(broker.authorizesSurface({ ...GRANT, mode: "offline" })).toBe(false);
    expect(broker.authorizesSurface({ ...GRANT, scopeId: "other" })).toBe(false);
    clock.shiftWall(60_000);
    expect(broker.authorizesSurface(GRANT)).toBe(false);
  });

  it("lives longer when it is renewed, and ends when the gateway no longer knows it", async () => {
    await issue();
    const expires_at = new Date(clock.wall() + 90_000).toISOString();
    gateway.answer = () => Response.json({ version: 1, lease_id: "apl-1", expires_at });
    expect(await broker.renew(CONTROL)).toMatchObject({ ok: true, payload: { expires_at } });
    clock.shiftWall(60_000);
    expect(broker.authorizesSurface(GRANT)).toBe(true);
    gateway.answer = refused(410);
    expect(await broker.renew(CONTROL)).toEqual({ ok: false, status: 410, code: "NO", message: "No." });
    expect(broker.authorizesSurface(GRANT)).toBe(false);
  });

  it("dies with the gateway that granted it", async () => {
    await issue();
    gateway.url = "http://127.0.0.1:18792";
    expect(await broker.renew(CONTROL)).toMatchObject({ status: 404, code: "BROKER_LEASE_NOT_FOUND" });
    expect([broker.authorizesSurface(GRANT), gateway.requests]).toEqual([false, []]);
  });

  it.each<[string, object, object]>([
    ["opens the network for an offline preview", { mode: "offline" }, {}],
    ["leads to another origin", {}, { preview_origin: "http://elsewhere.test:8080" }],
    [
      "leads to the network",
      {},
      { launch_url: "http://example.test:80/", preview_origin: "http://example.test" },
    ],
    ["says more than it should", {}, { extra: 1 }],
    ["has no end", {}, { expires_at: "soon" }],
    ["has ended", {}, { expires_at: "2020-01-01T00:00:00.123456+00:00" }],
  ])("is none when it %s", async (_, asked, granted) => {
    gateway.answer = () => lease(granted);
    expect(await broker.create({ ...REQUEST, ...asked })).toMatchObject({
      status: 502,
      code: "INVALID_RESPONSE",
    });
    expect(broker.authorizesSurface(GRANT)).toBe(false);
  });

  it.each<[string, object, object]>([
    ["PREVIEW_SNAPSHOT_UNSUPPORTED", { snapshot: true }, { workingDocumentId: "doc_1", snapshot: true }],
    ["PREVIEW_PAGE_UNSUPPORTED", { pagePath: "docs/index.HTML" }, { page_path: "docs/index.HTML" }],
  ])("goes back with %s when it is not what was asked for", async (code, asked, granted) => {
    gateway.answer = (path) => (path.startsWith("artifacts/") ? lease(granted) : refused(404)());
    expect(await broker.create({ ...REQUEST, ...asked })).toMatchObject({ status: 409, code });
    expect(gateway.requests.at(-1)).toBe("DELETE artifact-preview-leases/apl-1");
  });
});

it.each([
  [{ pagePath: "/index.html" }, "The preview page is invalid."],
  [{ pagePath: "a/../index.html" }, "The preview page is invalid."],
  [{ pagePath: "notes.txt" }, "The preview page is invalid."],
  [{ scopeId: " chat" }, "The preview scope is invalid."],
  [{ authToken: "a\nb" }, "The preview credential is invalid."],
  [{ artifactId: "../../files" }, "The artifact preview lease request is invalid."],
  [{ client: "desktop" }, "The artifact preview lease request is invalid."],
])("refuses a request with %o without asking the gateway", async (wrong, message) => {
  expect(await broker.create({ ...REQUEST, ...wrong })).toMatchObject({ code: "INVALID_REQUEST", message });
  expect(gateway.requests).toEqual([]);
});

describe("a lease that nobody wants any more", () => {
  it("is deleted when it comes too late", async () => {
    let grant = (_: Response) => {};
    gateway.answer = () => new Promise((resolve) => (grant = resolve));
    const created = broker.create(REQUEST);
    await clock.advance(15_000);
    expect(await created).toMatchObject({ status: 503, code: "PREVIEW_BROKER_UNAVAILABLE" });
    gateway.answer = null;
    grant(lease());
    await settle();
    expect(gateway.requests.at(-1)).toBe("DELETE artifact-preview-leases/apl-1");
    expect(broker.authorizesSurface(GRANT)).toBe(false);
  });

  it("is deleted when its page has gone meanwhile, and the next page's is left alone", async () => {
    let grant = (_: Response) => {};
    gateway.answer = () => new Promise((resolve) => (grant = resolve));
    const created = broker.create(REQUEST);
    await settle();
    const revoked = broker.revokeAll();
    await issue({ lease_id: "apl-2" });
    grant(lease());
    expect(await created).toMatchObject({ status: 409, code: "PREVIEW_LEASE_RETIRED" });
    await revoked;
    expect(gateway.requests).toEqual(["DELETE artifact-preview-leases/apl-1"]);
    expect(broker.authorizesSurface(GRANT)).toBe(true);
  });

  it("opens nothing from then on, and is deleted as soon as the gateway can", async () => {
    // Each wait is up to a fifth shorter, so that not all come back at once.
    vi.spyOn(Math, "random").mockReturnValue(0.5);
    await issue();
    gateway.answer = refused(503);
    expect(await broker.revoke(CONTROL)).toMatchObject({ ok: false, status: 503 });
    expect(broker.authorizesSurface(GRANT)).toBe(false);
    // Somebody sets the system's clock right.
    clock.shiftWall(-365 * 24 * 3600 * 1000);
    for (const seconds of [1, 2, 4]) {
      const before = gateway.requests.length;
      await clock.advance(seconds * 900 - 1);
      expect(gateway.requests.length).toBe(before);
      await clock.advance(1);
      expect(gateway.requests.length).toBe(before + 1);
    }
    gateway.answer = null;
    await clock.advance(60_000);
    expect(clock.pending).toBe(0);
  });

  it("waits for better words after a request that the gateway did not understand", async () => {
    await issue();
    gateway.answer = refused(400);
    await broker.revoke(CONTROL);
    await clock.advance(120_000);
    expect(gateway.requests.length).toBe(1);
    gateway.answer = null;
    expect(await broker.revoke(CONTROL)).toEqual({ ok: true, status: 204 });
    expect(await broker.revoke(CONTROL)).toMatchObject({ status: 404 });
  });
});

test("the end waits for a gateway that does not answer no longer than for one request", async () => {
  await issue();
  gateway.answer = () => new Promise(() => {});
  const creating = broker.create(REQUEST);
  let hasEnded = false;
  const ended = broker.shutdown().then(() => {
    hasEnded = true;
  });
  expect(await broker.create(REQUEST)).toMatchObject({ code: "PREVIEW_BROKER_SHUTTING_DOWN" });
  await clock.advance(14_999);
  expect(hasEnded).toBe(false);
  await clock.advance(1);
  await ended;
  expect(await creating).toMatchObject({ ok: false });
  expect(gateway.requests).toContain("DELETE artifact-preview-leases/apl-1");
});
