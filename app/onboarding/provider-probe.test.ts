import { expect, it } from "vitest";
import { FakeClock } from "../../hosts/memory/fake-clock.ts";
import { systemClock } from "../core/clock.ts";
import { primaryProfilePaths } from "../core/profile-paths.ts";
import { ONBOARDING_PROBE_TIMEOUT_MS, ProviderProbe } from "./provider-probe.ts";

const DRAFT = { provider: " OpenAI ", apiKey: " key ", model: "m" };

/** Tests a draft with a runtime that is nothing but this script. */
function probe(script: string, payload: object = DRAFT, clock = systemClock) {
  return probeOf(script, clock).run(payload);
}

function probeOf(script: string, clock = systemClock): ProviderProbe {
  return new ProviderProbe({
    clock,
    profiles: { active: primaryProfilePaths("/data") },
    runtimes: {
      desktopChildEnvironment: () => ({}),
      resolveGatewayRuntime: async () => ({
        command: process.execPath,
        args: ["-e", script, "--", "gateway", "run"],
        cwd: "/",
        mode: "bundled",
      }),
    },
  });
}

const print = (text: string) => `process.stdout.write(${JSON.stringify(text)})`;

it.each([
  [{ provider: "none" }, "invalid_config"],
  [{ model: "  " }, "invalid_config"],
  [{ apiKey: " " }, "auth_invalid"],
])("starts nothing for %j", async (change, failureKind) => {
  expect(await probe("", { ...DRAFT, ...change })).toMatchObject({ ok: false, failureKind });
});

it("hands the draft over on standard input, and reads an answer in pieces", async () => {
  // Cut in the middle of a letter.
  const script = `
    let draft = "";
    process.stdin.on("data", (part) => (draft += part)).on("end", () => {
      const answer = Buffer.from(JSON.stringify({ ok: false, kind: "é", detail: draft, latency_ms: 12.5 }));
      const cut = answer.indexOf(0xc3) + 1;
      process.stdout.write(answer.subarray(0, cut));
      setTimeout(() => process.stdout.write(answer.subarray(cut)), 50);
    });`;
  const { message, ...result } = await probe(script);
  expect(result).toEqual({ ok: false, failureKind: "é", latencyMs: 13 });
  expect(JSON.parse(message)).toEqual({
    providerId: "openai",
    model: "m",
    apiKey: "key",
    baseUrl: "https://api.openai.com/v1",
    timeout: 30,
  });
});

it.each([
  ['{"ok":true,"latency_ms":-4}', { ok: true, failureKind: "", message: "", latencyMs: 0 }],
  ['{"ok":"true"}', { ok: false, failureKind: "probe_failed", latencyMs: 0 }],
  ["[]", { ok: false, failureKind: "probe_failed" }],
])("reads %s", async (answer, result) => {
  expect(await probe(print(answer))).toMatchObject(result);
});

it.each([
  ["", "did not return a valid result"],
  [print("null"), "did not return a valid result"],
  // It would go on for ever.
  [`process.stdout.write("x".repeat(300_000)); setInterval(() => {}, 1000)`, "returned too much data"],
])("fails without a verdict", async (script, message) => {
  await expect(probe(script)).rejects.toThrow(message);
});

it("gives up after its time", async () => {
  const clock = new FakeClock();
  const result = probe("setInterval(() => {}, 1000)", DRAFT, clock);
  const failure = expect(result).rejects.toThrow("timed out");
  await new Promise((resolve) => setImmediate(resolve));
  clock.advance(ONBOARDING_PROBE_TIMEOUT_MS);
  await failure;
});

it("ends the test before with the next one, and the last one when nobody waits for it", async () => {
  const probes = probeOf("setInterval(() => {}, 1000)");
  const ended = expect(Promise.all([probes.run(DRAFT), probes.run(DRAFT)])).rejects.toThrow("aborted");
  await ended;
  const last = expect(probes.run(DRAFT)).rejects.toThrow("aborted");
  setTimeout(() => probes.end(), 50);
  await last;
});
