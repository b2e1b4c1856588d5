import { existsSync, readFileSync, statSync } from "node:fs";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { WebSocket } from "ws";
import { finished, freePort, installTestRuntime, TestProfile } from "../testing.ts";

let runtime: Awaited<ReturnType<typeof installTestRuntime>>;
let profile: TestProfile;
let port: number;

beforeAll(async () => {
  runtime = await installTestRuntime();
});
afterAll(() => runtime.remove());
beforeEach(async () => {
  profile = new TestProfile(runtime.launcher);
  port = await freePort();
});
afterEach(() => profile.remove());

const CHALLENGE = "c".repeat(43);

async function started() {
  const child = profile.serve(port);
  await profile.control.until("started");
  return child;
}

function call(method: string, path: string, body?: unknown, headers: Record<string, string> = {}) {
  return fetch(`http://127.0.0.1:${port}${path}`, {
    method,
    headers: { authorization: profile.authorization, ...headers },
    ...(body === undefined ? {} : { body: JSON.stringify(body) }),
  });
}

function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return !readFileSync(`/proc/${pid}/stat`, "utf8").includes(") Z ");
  } catch {
    return false;
  }
}

test("tells who it is in a private record, and only becomes ready when it is", async () => {
  profile.control.setFaults([{ id: "late", at: "gateway ready", do: "delay", ms: 1_500 }]);
  const child = profile.serve(port);
  await profile.control.until("fault");
  expect((await call("GET", "/readyz/core")).status).toBe(503);
  const { event, keys } = await profile.control.until("started");
  expect({ event, keys }).toEqual({
    event: "started",
    keys: [{ name: "TEST_KEY", sha256: expect.any(String) }],
  });
  expect(await (await call("GET", "/readyz/core")).json()).toEqual({ core_ready: true });
  const record = JSON.parse(profile.read(profile.record) ?? "");
  expect(record).toMatchObject({ pid: child.pid, port, instance_nonce: profile.nonce });
  expect(statSync(profile.record).mode & 0o777).toBe(0o600);
  expect(statSync(profile.ownership).mode & 0o777).toBe(0o700);
  expect(JSON.stringify(profile.control.events())).not.toMatch(new RegExp(`sk-very-secret|${profile.nonce}`));
});

test("starts on one profile once, and on one port once", async () => {
  await started();
  expect(await finished(profile.serve(await freePort()))).toMatchObject({
    code: 1,
    output: "PELLOWMARSH_PROFILE_IN_USE\n",
  });
  const other = new TestProfile(runtime.launcher);
  expect(await finished(other.serve(port))).toMatchObject({
    code: 1,
    output: `127.0.0.1:${port} is already in use\n`,
  });
  await other.remove();
  expect(JSON.parse(profile.read(profile.record) ?? "").port).toBe(port);
});

test("a wrong proof changes nothing, and the right one stops it", async () => {
  const child = await started();
  const end = finished(child);
  const { instance_nonce: _, ...facts } = JSON.parse(profile.read(profile.record) ?? "");
  const { pid, profile_fingerprint, start_identity, version } = facts;
  const own = `"pid":${pid},"port":${port},"profile_fingerprint":"${profile_fingerprint}","protocol":"pellowmarsh-desktop-gateway-ownership-v1"`;
  const rest = `"schema_version":1,"start_identity":"${start_identity}"`;

  const identity = await (await call("POST", "/api/desktop/identity", { challenge: CHALLENGE })).json();
  const proof = profile.proof(`{"challenge":"${CHALLENGE}",${own},${rest},"version":"${version}"}`);
  expect(identity).toEqual({ ...facts, challenge: CHALLENGE, proof });

  const lifecycle = { lifecycle_protocol: "pellowmarsh-desktop-lifecycle-v1", challenge: CHALLENGE };
  const quit = { ...lifecycle, action: "shutdown", mode: "quit", remaining_ms: 2000 };
  for (const wrong of [
    call("POST", "/api/desktop/shutdown", { challenge: CHALLENGE, proof }),
    call("POST", "/api/desktop/lifecycle", { ...quit, proof }),
    call("POST", "/api/system/shutdown", {}, { authorization: `Bearer ${proof}` }),
    call("PATCH", "/api/companion/config", { log_level: "debug" }, { authorization: "" }),
  ]) {
    expect((await wrong).status).toBe(401);
  }
  expect((await call("GET", "/readyz/core")).status).toBe(200);
  expect(profile.control.events().map(({ event }) => event)).toEqual(["started"]);

  const covered = `{"action":"shutdown","challenge":"${CHALLENGE}","lifecycle_protocol":"${lifecycle.lifecycle_protocol}","mode":"quit",${own},"remaining_ms":2000,${rest},"version":"${version}"}`;
  const accepted = await call("POST", "/api/desktop/lifecycle", { ...quit, proof: profile.proof(covered) });
  expect(accepted.status).toBe(202);
  expect(await accepted.json()).toMatchObject({ action: "shutdown_ack", total_remaining_ms: 7000 });
  expect(await end).toMatchObject({ code: 0 });
  expect(existsSync(profile.record)).toBe(false);
});

test("outlives whoever started it, and leaves in order when asked", async () => {
  const child = profile.serve(port);
  child.stdout?.destroy();
  child.stderr?.destroy();
  await profile.control.until("started");
  expect((await call("GET", "/healthz")).status).toBe(200);
  const end = finished(child);
  child.kill("SIGTERM");
  expect(await end).toMatchObject({ code: 0, signal: null });
  expect(existsSync(profile.record)).toBe(false);
  expect(existsSync(`${profile.home}/state/gateway.pid`)).toBe(false);
  expect(existsSync(`${profile.home}/state/gateway.pid.lock`)).toBe(true);
});

test("the clean-up ends the tasks that the drain left behind, and closes the launch", async () => {
  const child = await started();
  const start = async (keep: boolean) => {
    const answer = await call("POST", "/api/companion/tasks", { kind: "waiting", seconds: 60, keep });
    const body: { pid: number } = JSON.parse(await answer.text());
    return { status: answer.status, pid: body.pid };
  };
  const stubborn = await start(true);
  const willing = await start(false);
  const environment = readFileSync(`/proc/${stubborn.pid}/environ`, "utf8");
  expect(environment).not.toMatch(new RegExp(`sk-very-secret|${profile.nonce}`));

  const end = finished(child);
  child.kill("SIGTERM");
  await end;
  expect([stubborn, willing].map(({ pid }) => isAlive(pid))).toEqual([true, false]);
  expect(await profile.cleanUp()).toMatchObject({
    code: 0,
    output: '{"protocol":"pellowmarsh-desktop-process-cleanup-v1","complete":true}',
  });
  expect(isAlive(stubborn.pid)).toBe(false);

  // A gateway of the same launch that still lives starts nothing behind the confirmation.
  const again = profile.serve(port);
  await profile.control.until((event) => event.event === "started" && event.pid === again.pid);
  expect((await start(false)).status).toBe(409);
  expect((await profile.cleanUp(0)).output).toBe("");
});

/** The first message that the live channel answers, or the code or the words with which it ends. */
function firstReply(origin: string, hello: object): Promise<unknown> {
  const client = new WebSocket(`ws://127.0.0.1:${port}/ws`, { origin });
  return new Promise((resolve) => {
    client.on("open", () => client.send(JSON.stringify(hello)));
    client.on("message", (data) => {
      resolve(JSON.parse(String(data)));
      client.close();
    });
    client.on("error", ({ message }) => resolve(message));
    client.on("close", resolve);
  });
}

test("the live channel asks for the owner's token, and for the renderer's origin", async () => {
  await started();
  const token = profile.authorization.slice("Bearer ".length);
  const renderer = "pellowmarsh-app://desktop";
  expect(await firstReply(renderer, { type: "hello", token })).toMatchObject({ type: "welcome" });
  expect(await firstReply(renderer, { type: "hello", token: "0".repeat(64) })).toBe(4401);
  expect(await firstReply("http://evil.example", { type: "hello", token })).toMatch("403");
});

test("a gateway that refuses to stop keeps its profile and its record", async () => {
  profile.control.setFaults([{ id: "deaf", at: "gateway stop", do: "hang" }]);
  const child = await started();
  child.kill("SIGTERM");
  await profile.control.until("fault");
  expect((await call("POST", "/api/system/shutdown", {})).status).toBe(202);
  expect((await call("GET", "/readyz/core")).status).toBe(200);
  expect((await profile.recover("recover-settings")).answer.stable_code).toBe("profile_locked");
});
