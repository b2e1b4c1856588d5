import { createHmac } from "node:crypto";
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { systemClock } from "../../core/clock.ts";
import {
  type DesktopGatewayOwnershipRecord,
  desktopGatewayAuthToken,
  desktopGatewayIdentityProof,
  desktopGatewayLifecycleProof,
  desktopGatewayOwnershipRecordPath,
  desktopGatewayShutdownProof,
  loadDesktopGatewayOwnershipRecord,
  parseDesktopGatewayOwnershipRecord,
  readVerifiedDesktopGatewayActivity,
  requestVerifiedDesktopGatewayQuit,
  requestVerifiedDesktopGatewayShutdown,
  verifyDesktopGatewayLaunchOwnershipDetailed,
  verifyDesktopGatewayOwnershipDetailed,
  waitForDesktopGatewayOwnershipRelease,
} from "./desktop-gateway-ownership.ts";

const nonce = "n".repeat(43);
const fingerprint = "a1".repeat(32);
const record: DesktopGatewayOwnershipRecord = {
  schema_version: 1,
  protocol: "pellowmarsh-desktop-gateway-ownership-v1",
  profile_fingerprint: fingerprint,
  pid: 4711,
  start_identity: "linux-proc-start-ticks:99",
  port: 18791,
  version: "2.4.0",
  instance_nonce: nonce,
};

let directory: string;
beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), "ownership-"));
});
afterEach(() => rmSync(directory, { recursive: true, force: true }));

const write = (value: unknown) =>
  writeFileSync(
    desktopGatewayOwnershipRecordPath(directory),
    typeof value === "string" ? value : JSON.stringify(value),
  );

describe("the record", () => {
  it.each([
    ["a port as text", { port: "18791" }],
    ["port 0", { port: 0 }],
    ["a port too high", { port: 65_536 }],
    ["process 0", { pid: 0 }],
    ["half a process", { pid: 1.5 }],
    ["no version", { version: "" }],
    ["a version too long", { version: "v".repeat(129) }],
    ["a start identity too long", { start_identity: "s".repeat(257) }],
    ["a newer schema", { schema_version: 2 }],
    ["an upper-case fingerprint", { profile_fingerprint: fingerprint.toUpperCase() }],
    ["a short nonce", { instance_nonce: "n".repeat(31) }],
  ])("is refused with %s", (_, change) => {
    expect(parseDesktopGatewayOwnershipRecord({ ...record, ...change })).toBeNull();
  });

  it("keeps its eight fields and drops others", () => {
    expect(parseDesktopGatewayOwnershipRecord({ ...record, extra: 1 })).toEqual(record);
  });

  it("is missing, valid up to 16 KiB, and else invalid, also behind a link", async () => {
    expect((await loadDesktopGatewayOwnershipRecord(directory)).status).toBe("missing");
    const text = JSON.stringify(record);
    write(text.padEnd(16_384));
    expect(await loadDesktopGatewayOwnershipRecord(directory)).toEqual({ status: "valid", record });
    write(text.padEnd(16_385));
    expect((await loadDesktopGatewayOwnershipRecord(directory)).status).toBe("invalid");
    const path = desktopGatewayOwnershipRecordPath(directory);
    rmSync(path);
    writeFileSync(join(directory, "elsewhere.json"), text);
    symlinkSync(join(directory, "elsewhere.json"), path);
    expect((await loadDesktopGatewayOwnershipRecord(directory)).status).toBe("invalid");
  });

  it("releases the profile when it goes, and never by becoming somebody else's", async () => {
    write({ ...record, instance_nonce: "m".repeat(43) });
    expect(await waitForDesktopGatewayOwnershipRelease(directory, record, 5000, 5)).toBe(false);
    write("half a rec");
    const released = waitForDesktopGatewayOwnershipRelease(directory, record, 5000, 5);
    setTimeout(() => rmSync(desktopGatewayOwnershipRecordPath(directory)), 20);
    expect(await released).toBe(true);
    write(record);
    // The system's clock is set back during the wait.
    const clock = { ...systemClock, wall: () => -performance.now() };
    expect(await waitForDesktopGatewayOwnershipRelease(directory, record, 10, 5, clock)).toBe(false);
  });
});

describe("the proofs", () => {
  const facts = `"port":18791,"profile_fingerprint":"${fingerprint}","protocol":"pellowmarsh-desktop-gateway-ownership-v1"`;
  const start = `"schema_version":1,"start_identity":"linux-proc-start-ticks:99"`;
  const lifecycle = `"lifecycle_protocol":"pellowmarsh-desktop-lifecycle-v1"`;
  const activity = { running: 1, queued: 0, waiting: 2, reservations: 0, auxiliary: 0 };
  it.each([
    [
      "identity",
      desktopGatewayIdentityProof(nonce, record, "C"),
      `{"challenge":"C","pid":4711,${facts},${start},"version":"2.4.0"}`,
    ],
    [
      "shutdown",
      desktopGatewayShutdownProof(record, "C"),
      `{"action":"shutdown","challenge":"C","pid":4711,${facts},${start},"version":"2.4.0"}`,
    ],
    [
      "activity",
      desktopGatewayLifecycleProof(record, "C", "status_ack", { activity }),
      `{"action":"status_ack","activity":{"auxiliary":0,"queued":0,"reservations":0,"running":1,"waiting":2},` +
        `"challenge":"C",${lifecycle},"pid":4711,${facts},${start},"version":"2.4.0"}`,
    ],
    [
      "quit",
      desktopGatewayLifecycleProof(record, "C", "shutdown", { mode: "quit", remaining_ms: 9 }),
      `{"action":"shutdown","challenge":"C",${lifecycle},"mode":"quit","pid":4711,${facts},"remaining_ms":9,${start},"version":"2.4.0"}`,
    ],
    ["owner token", desktopGatewayAuthToken(nonce), "pellowmarsh-desktop-gateway-auth-v1"],
  ])("cover the %s's exact text, keyed by the nonce's text", (_, proof, covered) => {
    expect(proof).toBe(createHmac("sha256", nonce).update(covered).digest("hex"));
  });
});

describe("a listener on the record's port", () => {
  type Asked = Readonly<Record<string, unknown>> & { readonly challenge: string };
  let server: Server;
  let answer: (asked: Asked, path: string) => { status?: number; body?: unknown } | null;
  let requests: string[];
  let listening: DesktopGatewayOwnershipRecord;

  beforeEach(async () => {
    requests = [];
    server = createServer(async (request, response) => {
      let text = "";
      for await (const chunk of request) text += chunk;
      requests.push(request.url ?? "");
      const reply = answer(JSON.parse(text), request.url ?? "");
      if (!reply) return;
      response.statusCode = reply.status ?? 200;
      response.end(typeof reply.body === "string" ? reply.body : JSON.stringify(reply.body));
    });
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    listening = { ...record, port: (server.address() as AddressInfo).port };
  });
  afterEach(() => {
    server.closeAllConnections();
    server.close();
  });

  const identity = (challenge: string, change: object = {}) => {
    const { instance_nonce: _, ...own } = { ...listening, ...change };
    return { ...own, challenge, proof: desktopGatewayIdentityProof(nonce, own, challenge), ...change };
  };

  it("is proven only by an exact answer to a fresh challenge", async () => {
    const outcome = async (reply: typeof answer, timeoutMs = 10_000) => {
      answer = reply;
      const { elapsedMs: _, ...diagnostic } = await verifyDesktopGatewayOwnershipDetailed(
        listening,
        timeoutMs,
      );
      return diagnostic;
    };
    const right = ({ challenge }: Asked) => ({ body: identity(challenge) });
    expect(await outcome(right)).toEqual({ ok: true, stage: "verified", reason: "verified" });
    const changed = (change: object) => outcome(({ challenge }) => ({ body: identity(challenge, change) }));
    const invalid = { ok: false, stage: "payload", reason: "invalid_payload" };
    expect(await changed({ tenth: 1 })).toEqual(invalid);
    expect(await changed({ proof: "A".repeat(64) })).toEqual(invalid);
    expect(await changed({ proof: undefined })).toEqual(invalid);
    expect(await changed({ proof: "0".repeat(64) })).toMatchObject({
      stage: "proof",
      reason: "proof_mismatch",
    });
    expect(await changed({ challenge: "c".repeat(43), pid: 1 })).toMatchObject({
      reason: "identity_mismatch",
      mismatchFields: ["challenge", "pid"],
    });
    expect(await outcome(() => ({ body: "no json" }))).toMatchObject({ reason: "invalid_json" });
    expect(await outcome(() => ({ status: 503, body: "" }))).toMatchObject({
      reason: "http_status",
      statusCode: 503,
    });
    expect(await outcome(() => null, 200)).toMatchObject({ reason: "request_failed", errorType: "timeout" });
    expect(await verifyDesktopGatewayOwnershipDetailed({ ...listening, port: 1 })).toMatchObject({
      reason: "request_failed",
      errorType: "network_error",
    });
  });

  it("is not even asked when the record belongs to another launch", async () => {
    write({ ...listening, profile_fingerprint: "b".repeat(64), pid: 1 });
    const authority = { instanceNonce: nonce, profileFingerprint: fingerprint, port: listening.port + 1 };
    expect(await verifyDesktopGatewayLaunchOwnershipDetailed(directory, authority)).toMatchObject({
      ok: false,
      reason: "launch_mismatch",
      mismatchFields: ["profile_fingerprint", "port"],
    });
    expect(requests).toEqual([]);
  });

  it("has accepted a shutdown only with 202, and a redirect leads nowhere", async () => {
    answer = () => ({ status: 202, body: "" });
    expect(await requestVerifiedDesktopGatewayShutdown(listening)).toBe(true);
    answer = () => ({ status: 200, body: "" });
    expect(await requestVerifiedDesktopGatewayShutdown(listening)).toBe(false);
    answer = () => ({ status: 307, body: "" });
    expect(await requestVerifiedDesktopGatewayShutdown(listening)).toBe(false);
  });

  const signed = (asked: Asked, action: string, fields: object) => ({
    ...fields,
    lifecycle_protocol: "pellowmarsh-desktop-lifecycle-v1",
    action,
    challenge: asked.challenge,
    proof: desktopGatewayLifecycleProof(listening, asked.challenge, action, { ...fields }),
  });

  it("tells its activity in five counts, or nothing", async () => {
    const activity = { running: 1, queued: 0, waiting: 0, reservations: 2, auxiliary: 0 };
    const read = (fields: object, change: object = {}, status = 200) => {
      answer = (asked) => ({ status, body: { ...signed(asked, "status_ack", fields), ...change } });
      return readVerifiedDesktopGatewayActivity(listening);
    };
    expect(await read({ activity })).toEqual({ kind: "ok", activeCount: 3, activity });
    const rejected = { kind: "rejected" };
    expect(await read({ activity: { ...activity, sixth: 0 } })).toEqual(rejected);
    expect(await read({ activity: { ...activity, queued: -1 } })).toEqual(rejected);
    expect(await read({ activity: { ...activity, queued: 0.5 } })).toEqual(rejected);
    // A count that was changed on the way is no longer covered by the proof.
    expect(await read({ activity }, { activity: { ...activity, running: 0 } })).toEqual(rejected);
    expect(await read({ activity }, { action: "shutdown_ack" })).toEqual(rejected);
    expect(await read({ activity }, {}, 202)).toEqual(rejected);
    expect(await read({ activity }, {}, 404)).toEqual({ kind: "unsupported" });
    expect(await read({ activity }, {}, 405)).toEqual({ kind: "unsupported" });
    expect(await readVerifiedDesktopGatewayActivity({ ...record, port: 1 })).toEqual({ kind: "unreachable" });
  });

  it("may shorten the time that a quit offers, and not stretch it", async () => {
    const quit = (offerMs: number, remaining_ms: unknown, total_remaining_ms: unknown) => {
      const fields = { accepted_mode: "quit", remaining_ms, total_remaining_ms };
      answer = (asked) => ({ status: 202, body: signed(asked, "shutdown_ack", fields) });
      return requestVerifiedDesktopGatewayQuit(listening, offerMs);
    };
    expect(await quit(9000, 4000, 7000)).toEqual({
      kind: "quit_accepted",
      remainingMs: 4000,
      totalRemainingMs: 7000,
    });
    expect(await quit(9000, 9001, 9500)).toEqual({ kind: "rejected" });
    expect(await quit(9000, 4000, 3999)).toEqual({ kind: "rejected" });
    expect(await quit(9000, 4000, 14_001)).toEqual({ kind: "rejected" });
    const asked = requests.length;
    expect(await quit(10_001, 1, 1)).toEqual({ kind: "rejected" });
    expect(await quit(2.5, 1, 1)).toEqual({ kind: "rejected" });
    expect(requests.length).toBe(asked);
  });
});
