/*
 * Follows one sign-in through its result page: pending while the token request is held, success
 * afterwards, and gone once the clock reaches the page's end. The steps share one page and build
 * on each other, so their order matters.
 */
import { type OutgoingHttpHeaders, request } from "node:http";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, expect, it } from "vitest";
import { TestAccount } from "../testing.ts";
import { login } from "./sign-in.ts";

let test: TestAccount;
let isInFront: boolean;
beforeEach(() => {
  isInFront = false;
  test = new TestAccount({
    onOpenDesktop: async () => {
      isInFront = true;
    },
  });
});
afterEach(() => test.clear());

/**
 * Node's own request lets a test set Host and Origin as it likes. With agent: false each call
 * opens a new connection, so the last one really shows whether the port still listens.
 */
function ask(url: string, headers: OutgoingHttpHeaders = {}, method = "GET") {
  return new Promise<{ status: number; policy: string; body: string }>((resolve, reject) => {
    request(url, { method, headers, agent: false }, async (answer) => {
      const policy = String(answer.headers["content-security-policy"]);
      resolve({ status: answer.statusCode ?? 0, policy, body: await text(answer) });
    })
      .on("error", reject)
      .end();
  });
}

it("tells the browser that asked how the sign-in ended, and nobody else", async () => {
  const { account, clock, service } = test;
  await login(account);
  const reply = service.hold("POST /api/oauth/token");
  const back = await test.answer();
  const page = new URL(back.headers.get("location") ?? "", back.url).href;
  const { origin, port } = new URL(page);
  const status = async () => JSON.parse((await ask(`${page}/status`)).body).status;
  const open = { origin, "x-pellowmarsh-login-result": "1" };
  expect(await status()).toBe("pending");
  // The headers are right here; the refusal comes from the status, which is still pending.
  expect((await ask(`${page}/open`, open, "POST")).status).toBe(403);
  reply.release();
  await account.flights.completion.settled();
  expect(await status()).toBe("success");

  const [one, other] = [await ask(page, { "sec-fetch-site": "cross-site" }), await ask(page)];
  const nonce = /'nonce-([\w-]{32})'/.exec(one.policy)?.[1] ?? "";
  // 24 random bytes make 32 base64url characters. Three pieces mean two occurrences: one on the
  // style, one on the script.
  expect(one.body.split(`nonce="${nonce}"`)).toHaveLength(3);
  expect(other.policy).not.toContain(nonce);

  // Each entry spoils one thing in a request that would otherwise be answered, now that the status
  // is success.
  const refused: [string, OutgoingHttpHeaders, string?][] = [
    [`${page}?x`, {}],
    [page, { host: `localhost:${port}` }],
    [page, { origin: "https://elsewhere.example" }],
    [page, {}, "POST"],
    [`${page}/status`, { "sec-fetch-site": "cross-site" }],
    [`${page}/open`, { origin }, "POST"],
    [`${page}/open`, { "x-pellowmarsh-login-result": "1" }, "POST"],
  ];
  for (const [url, headers, method] of refused) {
    expect((await ask(url, headers, method)).status, JSON.stringify([url, headers, method])).toBe(403);
  }
  // One more letter makes the rest of the path "x", which is no route of the page, so the
  // callback's own refusal answers.
  expect((await ask(`${page}x`)).body).toBe("Invalid authorization callback.");
  expect(isInFront).toBe(false);
  expect((await ask(`${page}/open`, open, "POST")).status).toBe(204);
  expect(isInFront).toBe(true);

  await clock.advance(300_000);
  await expect(ask(page)).rejects.toThrow("ECONNREFUSED");
});
