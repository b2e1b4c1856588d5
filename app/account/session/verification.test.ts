/*
 * Runs a signed-in test account through token changes, verification, logout and key trouble, and
 * checks both what it shows and which requests it sends. The service object is told to hold,
 * refuse or alter a named reply, such as "GET wallet", and its `asked` list records the requests
 * in order. Held replies fix the order in which overlapping work ends. Each test starts from a new
 * sign-in, so what one changes in clock, disk or replies doesn't reach the next.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { modelCredential, modelKeyRejected, runtimeState, testModel } from "../models/model-access.ts";
import { TestAccount } from "../testing.ts";
import { readLinks } from "./account-links.ts";
import { initialize } from "./restore.ts";
import { logout } from "./session-end.ts";
import { refreshTokens, resource } from "./session-requests.ts";
import { verify } from "./verification.ts";

let test: TestAccount;
beforeEach(async () => {
  test = new TestAccount();
  await test.signIn();
  // Empties the list in place, so that the exact lists expected below don't begin with the
  // requests of the sign-in.
  test.service.asked.length = 0;
});
afterEach(() => test.clear());

const TOKEN = "POST /api/oauth/token";

it("changes tokens that are about to run out, and those that the service refuses, but only once", async () => {
  const { account, clock, service } = test;
  const { expiresAt = 0 } = account.record.saved.tokens ?? {};
  // Leaves 31 seconds of life, one more than the margin of 30, so the tokens are still used as
  // they are. The shift of 2 seconds below leaves 29, and the exchange comes first.
  clock.shiftWall(expiresAt - clock.wall() - 31_000);
  await resource(account, "account");
  expect(service.asked).toEqual(["GET account"]);
  clock.shiftWall(2_000);
  await resource(account, "account");
  expect(service.asked.slice(1)).toEqual([TOKEN, "GET account"]);
  expect(test.saved.tokens).toEqual(account.record.saved.tokens);

  service.asked.length = 0;
  // The refusal stands for the repeated request too. One exchange and one repeat follow, then the
  // error reaches the caller instead of starting another round.
  service.refuse("GET account", "ACCOUNT_TOKEN_EXPIRED");
  await expect(resource(account, "account")).rejects.toThrow("ACCOUNT_TOKEN_EXPIRED");
  expect(service.asked).toEqual(["GET account", TOKEN, "GET account"]);
});

it("gives tokens that arrive after a logout to the session that is to be ended", async () => {
  const { account, service } = test;
  // Holding the reply lets the logout happen after the old tokens were sent and before the new
  // ones arrive. The refresh then finds its tokens gone from the record and hands the new ones to
  // the pending entry with the same session id.
  const reply = service.hold(TOKEN);
  const refresh = refreshTokens(account);
  await reply.reached;
  await logout(account);
  expect(account.record.saved.tokens).toBeNull();
  reply.release();
  await refresh;
  // The refresh doesn't wait for the revocations, so they must settle before the requests are
  // compared.
  await account.flights.revocations.settled();
  // With the spent tokens the service would have said no.
  expect(service.asked).toEqual([TOKEN, "DELETE session"]);
  expect(test.saved).toMatchObject({ tokens: null, pending: [] });
});

it("asks for a new sign-in when the service has ended the session, whatever still runs for it", async () => {
  const { account, service } = test;
  // The key request is still open when the wallet's refusal ends the session. Verification has to
  // finish without it, and the key that arrives later must bring back neither the lease nor the
  // signed-in state.
  const key = service.hold("GET managed-key");
  service.refuse("GET wallet", "ACCOUNT_SESSION_REVOKED", 401);
  const verification = verify(account, true);
  await key.reached;
  await verification;
  const ended = {
    status: "reauth_required",
    errorCode: "ACCOUNT_SESSION_REVOKED",
    profile: null,
    wallet: null,
    keyStatus: "missing",
  };
  expect(account.state).toMatchObject(ended);
  key.release();
  await account.flights.keyLoad.settled();
  expect([account.state, account.session.lease]).toEqual([expect.objectContaining(ended), ""]);
  expect(test.saved).toMatchObject({ tokens: null, key: null });
});

it("asks for a new sign-in when changed tokens can't be kept", async () => {
  const { account, service } = test;
  // The disk fills up only while the exchange is being answered. The save before the exchange
  // therefore succeeds and the one after it fails, when the old tokens are already spent.
  service.answer(TOKEN, (answer) => {
    test.isDiskFull = true;
    return answer;
  });
  await expect(refreshTokens(account)).rejects.toThrow("ACCOUNT_STORAGE_UNAVAILABLE");
  expect(account.state).toMatchObject({
    status: "reauth_required",
    errorCode: "ACCOUNT_STORAGE_UNAVAILABLE",
  });
  test.isDiskFull = false;
  const next = test.restart();
  await initialize(next);
  expect(next.state.status).toBe("signed_out");
});

it("spends no tokens while the disk is full, and goes on with the same session afterwards", async () => {
  const { account, clock, service } = test;
  // Puts the clock exactly at the expiry, so that the next request needs new tokens first.
  clock.shiftWall((account.record.saved.tokens?.expiresAt ?? 0) - clock.wall());
  test.isDiskFull = true;
  await verify(account, true);
  expect(account.state).toMatchObject({ status: "unverified", errorCode: "ACCOUNT_STORAGE_UNAVAILABLE" });
  // The save that comes before the exchange fails, so the refresh token is never sent and can
  // still be used once there is room.
  expect(service.asked).toEqual([]);
  test.isDiskFull = false;
  await verify(account, true);
  expect(account.state).toMatchObject({ status: "signed_in", keyStatus: "ready" });
});

it("keeps session and key through a failure that passes, but calls no model until it has passed", async () => {
  const { account, service } = test;
  const { lease } = account.session;
  service.answer("GET account", () => ({ status: 502, body: "<html>" }));
  await verify(account, true);
  expect(account.state).toMatchObject({ status: "unverified", errorCode: "INVALID_ACCOUNT_RESPONSE" });
  await expect(modelCredential(account, lease)).rejects.toThrow("ACCOUNT_MODEL_UNAVAILABLE");
  expect(await runtimeState(account)).toMatchObject({ ready: false, credential: "" });
  // Verification under way is joined, not started anew. Waiting here keeps the check after `heal`
  // from being one that met the 502.
  await account.flights.verification.settled();
  service.heal();
  await verify(account);
  expect(account.state).toMatchObject({ status: "signed_in", keyStatus: "ready", errorCode: null });
  // The key from before the failure is used again. Only the lease is new, so a holder of the old
  // one has to ask again.
  expect(service.asked).not.toContain("POST managed-key/credential");
  expect([account.session.lease === "", account.session.lease === lease]).toEqual([false, false]);
});

it("shows an older wallet until a newer one comes, and says what is wrong with the key", async () => {
  const { account, service } = test;
  const { lease } = account.session;
  const { wallet } = account.state;
  // An exponent is no valid amount, so the whole reply is turned down and the wallet from the
  // sign-in stays, marked as stale. The key isn't touched by this.
  service.change("GET wallet", { balances: { available: "1e3" } });
  await verify(account, true);
  expect(account.state).toMatchObject({
    wallet,
    walletStatus: "stale",
    walletErrorCode: "INVALID_ACCOUNT_RESPONSE",
    keyStatus: "ready",
  });

  // Another generation makes the account fetch the credential again, but the lease stays the same
  // for those who hold it.
  service.change("GET managed-key", { generation: 99 });
  await verify(account, true);
  expect(service.asked.at(-1)).toBe("POST managed-key/credential");
  expect([account.state.keyStatus, account.session.lease]).toEqual(["ready", lease]);

  const cases = [
    ["GET managed-key", { status: "disabled" }, "disabled", "MANAGED_KEY_DISABLED"],
    ["POST managed-key/credential", { app_id: "other" }, "unavailable", "ACCOUNT_IDENTITY_MISMATCH"],
  ] as const;
  // Trouble with the key takes away the lease but not the session: the status remains "signed_in"
  // in both cases.
  for (const [what, data, keyStatus, errorCode] of cases) {
    service.change(what, data);
    await verify(account, true);
    expect(account.state).toMatchObject({ status: "signed_in", keyStatus, errorCode });
    expect(account.session.lease).toBe("");
  }
});

it("gets a new key when the service refuses the old one, under the same lease", async () => {
  const { account, service } = test;
  const { lease } = account.session;
  const secret = await modelCredential(account, lease);
  service.refuse("GET /v1/models", "invalid_api_key", 401);
  await expect(testModel(account)).rejects.toThrow("ACCOUNT_MODEL_TEST_FAILED");
  // The refused model request isn't repeated with the new key; the caller gets the error, and the
  // next call finds the new key.
  expect(service.asked.filter((what) => what === "GET /v1/models")).toHaveLength(1);
  expect(await modelCredential(account, lease)).not.toBe(secret);
  // The answer to a request that was sent before the change.
  service.asked.length = 0;
  // The old secret is no longer the one in use, so its late refusal must not cost the new key or
  // cause any request.
  await modelKeyRejected(account, secret);
  expect(service.asked).toEqual([]);
  service.heal();
  expect((await testModel(account)).keyStatus).toBe("ready");
});

it("links only to the service's own pages", () => {
  const origin = "https://a.example";
  // A path is completed with the origin, a full address on the same origin is kept, and the
  // unknown name `more` is dropped.
  const good = readLinks({ account: "/me?x=1", usage: `${origin}/usage`, more: "/no" }, origin);
  expect(good).toEqual({ account: `${origin}/me?x=1`, usage: `${origin}/usage` });
  // Some of these look local but aren't: a URL parser reads a backslash like a slash, so "/\b"
  // would lead to the host b. It also drops line breaks without a word, hence "/a" with a newline
  // below.
  const bad = ["//b.example", "http://a.example/", "https://b.example/", "/a b", "/\\b", "me", 7];
  bad.push(`/${"a".repeat(2048)}`, "https://me@a.example/", "/a\n");
  for (const account of bad) expect(readLinks({ account }, origin), String(account)).toEqual({});
  expect(() => readLinks(null, origin)).toThrow("INVALID_ACCOUNT_RESPONSE");
});
