/*
 * Plays the desktop with a local server that hands out a lease at /state and answers model calls,
 * and puts questions to a running gateway in between. The variables lease, source and accountId
 * are the desktop's state; changing one changes what the gateway reads before it sends the next
 * question on. The steps build on each other, so their order matters.
 */
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, test } from "vitest";
import { freePort, installTestRuntime, TestProfile } from "../testing.ts";

test("asks a model with the newest lease, unless the user has chosen another source", async () => {
  const runtime = await installTestRuntime();
  const profile = new TestProfile(runtime.launcher);
  const seen: string[] = [];
  let [lease, source, accountId] = ["lease-1", "account", "ada"];
  const desktop = createServer((request: IncomingMessage, response: ServerResponse) => {
    const { authorization, origin } = request.headers;
    seen.push(`${request.method} ${request.url} ${authorization} ${origin}`);
    if (request.url === "/state") {
      const account = { accountId, selectedAccountId: "ada", mediaSources: {} };
      response.end(JSON.stringify({ source, ready: true, credential: lease, ...account }));
    } else if (authorization === "Bearer lease-1") {
      // The refused call also brings a new lease. Had it stayed the same, the gateway would give
      // up instead of asking again.
      lease = "lease-2";
      response.writeHead(503).end('{"error":{"code":"ACCOUNT_MODEL_UNAVAILABLE"}}');
    } else {
      // The network may cut the answer anywhere into pieces.
      response.write('data: {"choices":[{"delta":{"content":"High "}}]}\n\ndata: {"choi');
      setTimeout(() => response.end('ces":[{"delta":{"content":"tide"}}]}\n\ndata: [DONE]\n\n'), 20);
    }
  }).listen(0, "127.0.0.1");
  await once(desktop, "listening");
  profile.environment = {
    PELLOWMARSH_DESKTOP_ACCOUNT_URL: `http://127.0.0.1:${(desktop.address() as AddressInfo).port}`,
    PELLOWMARSH_DESKTOP_ACCOUNT_TOKEN: "control",
  };
  const port = await freePort();
  const gateway = profile.serve(port);
  await profile.control.until("account-state");

  const ask = () =>
    fetch(`http://127.0.0.1:${port}/api/companion/ask`, {
      method: "POST",
      headers: { authorization: profile.authorization },
      body: '{"question":"When?"}',
    });
  expect(await (await ask()).text()).toBe("High tide");
  expect(seen.filter((line) => line.startsWith("POST"))).toEqual([
    "POST /v1/chat/completions Bearer lease-1 undefined",
    "POST /v1/chat/completions Bearer lease-2 undefined",
  ]);
  expect(seen).toContain("GET /state Bearer control undefined");

  // Signed in as bob while ada is selected, so isChosen is false.
  accountId = "bob";
  expect((await ask()).status).toBe(503);
  source = "manual";
  // The source is checked first, so the answer is 409 although bob is still signed in.
  expect((await ask()).status).toBe(409);

  // The desktop crashes, and another program may take its port.
  gateway.stdin?.end();
  // The gateway must have noticed the end before the next question; until then it would still send
  // its token to the port.
  await profile.control.until("desktop-gone");
  seen.length = 0;
  expect([(await ask()).status, seen]).toEqual([503, []]);
  expect(JSON.stringify(profile.control.events())).not.toMatch(/lease-|control"/);
  desktop.close();
  await profile.remove();
  runtime.remove();
});
