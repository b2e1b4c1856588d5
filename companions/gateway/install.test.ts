/*
 * Runs the `uv` script that `installCheckout` writes, and checks how it hands signals, input and
 * exit status between its caller and the gateway. Both tests share one runtime and checkout, while
 * each has its own profile, removed after it.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { GATEWAY_CHECKOUT_ENTRY, GATEWAY_CHECKOUT_INTERPRETER } from "../../app/core/wire-constants.ts";
import { type Checkout, installCheckout } from "./install.ts";
import { finished, freePort, installTestRuntime, TestProfile } from "./testing.ts";

let runtime: Awaited<ReturnType<typeof installTestRuntime>>;
let checkout: Checkout;
let profile: TestProfile;

beforeAll(async () => {
  runtime = await installTestRuntime();
  checkout = await installCheckout(runtime.directory, { bundle: runtime.bundle });
});
afterAll(() => runtime.remove());
beforeEach(() => {
  profile = new TestProfile(runtime.launcher);
});
afterEach(() => profile.remove());

function uv(words: readonly string[], input = "") {
  return profile.run(words, input, join(checkout.runnerDirectory, "uv"));
}

/**
 * The script drops these three words once it has found the entry file, so the gateway sees only
 * what follows them.
 */
function entry() {
  return ["run", GATEWAY_CHECKOUT_INTERPRETER, join(checkout.root, GATEWAY_CHECKOUT_ENTRY)];
}

test("the project runner starts the gateway as its child, and ends after it", async () => {
  const port = await freePort();
  const runner = uv([...entry(), "gateway", "run", "--port", `${port}`, "--config", profile.config]);
  const { pid } = await profile.control.until("started");
  // Equal ids would mean that the gateway had taken the script's place instead of running under
  // it.
  expect(pid).not.toBe(runner.pid);
  const end = finished(runner);
  runner.kill("SIGTERM");
  // The script traps the signal, passes it on and exits with the gateway's status. Without the
  // trap, the shell itself would die of SIGTERM and report a signal instead of a code.
  expect(await end).toMatchObject({ code: 0, signal: null });
  expect(existsSync(profile.record)).toBe(false);
});

test("the project runner passes input and status on, and knows three calls", async () => {
  const scope = { ownership_dir: profile.ownership, instance_nonce: profile.nonce, timeout_ms: 5000 };
  const module = ["-m", "pellowmarsh.process_tree", "--desktop-quit-cleanup"];
  // The script swaps the words up to the module's name for the gateway's internal call. The
  // request arrives on standard input, which the script must hand explicitly to its background
  // child.
  const cleanUp = uv(["run", "--no-sync", GATEWAY_CHECKOUT_INTERPRETER, ...module], JSON.stringify(scope));
  expect(await finished(cleanUp)).toMatchObject({
    code: 0,
    output: expect.stringContaining('"complete":true'),
  });

  const inspect = ["recovery", "inspect", "--home", profile.home, "--json"];
  const pasted = await finished(uv(["run", "--directory", checkout.root, "pellowmarsh", ...inspect]));
  expect(JSON.parse(pasted.output).stable_code).toBe("canonical_workspace");

  const apply = ["recovery", "apply-settings", "--home", profile.home, "--expected-revision", "9"];
  // This 2 is the gateway's own status, passed on. The 2 for `sync` comes from the script, which
  // starts no gateway and complains on standard error only.
  expect((await finished(uv([...entry(), ...apply], "{}"))).code).toBe(2);
  expect(await finished(uv(["sync"]))).toMatchObject({ code: 2, output: "" });
});
