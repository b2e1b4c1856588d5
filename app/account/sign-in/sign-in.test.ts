/*
 * Drives sign-in, cancelling, recovery and logout through TestAccount, whose service can hold or
 * refuse a named request and lists what it was asked. The browser's part is played by test.answer
 * or by fetching the callback address directly. Calls such as login and logout return while work
 * still runs, so the tests wait for the matching flight to settle before they look at the outcome.
 * A restart gives a new account over the same stored data, which shows what was really saved.
 */
import { existsSync, mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { settle } from "../../../hosts/memory/fake-clock.ts";
import type { CindervaultAccount } from "../cindervault-account.ts";
import { close } from "../maintenance-pause.ts";
import { selectMediaSource, selectSource } from "../models/model-sources.ts";
import { initialize } from "../session/restore.ts";
import { logout } from "../session/session-end.ts";
import { TestAccount } from "../testing.ts";
import { cancel, login, requestAccountLogin } from "./sign-in.ts";

let test: TestAccount;
beforeEach(() => {
  test = new TestAccount();
});
afterEach(() => test.clear());

it("signs in with the browser, stays so after a restart, and ends the session at the service with a logout", async () => {
  const { service } = test;
  await initialize(test.account);
  // Both calls run through the login flight, so two wishes at once must lead to one question:
  // equal states and a single opened address.
  const [first, second] = await Promise.all([login(test.account), login(test.account)]);
  expect(first).toEqual(second);
  expect([first.status, test.opened.length]).toEqual(["authorizing", 1]);
  const back = await test.answer();
  expect([back.status, back.headers.get("location")]).toEqual([
    303,
    expect.stringMatching(/^\/oauth\/result\//),
  ]);
  await test.account.flights.completion.settled();
  expect(test.account.state).toMatchObject({
    status: "signed_in",
    profile: { displayName: "Ada Marsh" },
    walletStatus: "ready",
    keyStatus: "ready",
  });
  const result = new URL(back.headers.get("location") ?? "", back.url);
  expect(await (await fetch(`${result}/status`)).json()).toEqual({ status: "success" });

  const next = test.restart();
  await initialize(next);
  await next.flights.verification.settled();
  expect(next.state.status).toBe("signed_in");
  // logout answers before the service has ended the session. pendingRevocation stays true until
  // the revocations flight has sent its DELETE.
  expect(await logout(next)).toMatchObject({ status: "signed_out", profile: null, pendingRevocation: true });
  await next.flights.revocations.settled();
  expect(service.asked.at(-1)).toBe("DELETE session");
  expect(next.state.pendingRevocation).toBe(false);
  expect(test.saved).toMatchObject({ tokens: null, key: null, pending: [] });
});

it("revokes tokens that arrive after the user has cancelled, and never adopts them", async () => {
  const { account, service } = test;
  await login(account);
  const reply = service.hold("POST /api/oauth/token");
  const back = test.answer();
  // The cancel has to fall between sending the code and receiving the tokens. Any earlier, and the
  // attempt would be closed before its callback came.
  await reply.reached;
  expect((await cancel(account)).status).toBe("signed_out");
  reply.release();
  await back;
  await account.flights.completion.settled();
  expect(account.state).toMatchObject({ status: "signed_out", pendingRevocation: false });
  expect(service.asked).toEqual(["POST /api/oauth/token", "DELETE session"]);
  expect(test.saved).toMatchObject({ tokens: null, pending: [] });
  // Looks through the states gathered on the way, since the last one alone would hide a brief
  // sign-in.
  expect(test.states.some(({ status }) => status === "signed_in")).toBe(false);
});

it("doesn't sign out of the session of before when the user cancels its first check", async () => {
  await test.signIn();
  const account = test.restart();
  const reply = test.service.hold("GET account");
  await initialize(account);
  await reply.reached;
  // Tokens are saved and no completion runs, so cancel takes "verifying" for the check of the
  // older session and leaves it alone.
  expect((await cancel(account)).status).toBe("verifying");
  reply.release();
  await account.flights.verification.settled();
  expect(account.state.status).toBe("signed_in");
});

it("opens no question for who signs out while the callback is being prepared", async () => {
  const { account } = test;
  await initialize(account);
  // Gets the installation id ready first, so that login doesn't have to wait for it in the turns
  // counted below.
  await account.record.installation();
  const state = login(account);
  // From here on nothing but the server's start needs more than a turn.
  for (let turn = 0; turn < 1000 && account.session.epoch === 0; turn++) await Promise.resolve();
  // The epoch has moved, but the server isn't listening yet, so no attempt exists. After the
  // logout, startLogin finds a different epoch, closes its server and returns without opening the
  // browser.
  expect(account.signIn.attempt).toBeNull();
  await logout(account);
  expect(await state).toMatchObject({ status: "signed_out", loginExpiresAt: null });
  expect([test.opened, account.signIn.attempt]).toEqual([[], null]);
});

it("takes only the callback that it asked for", async () => {
  const { account, service } = test;
  await login(account);
  const url = new URL(await service.decide(test.opened[0] ?? "", "allow"));
  // Changes a copy of the callback address, so the good one can still be used at the end.
  // Redirects aren't followed, or the 303 would be replaced by the answer of the result page.
  const ask = async (change: (query: URLSearchParams) => void, path = url.pathname, method = "GET") => {
    const changed = new URL(url);
    changed.pathname = path;
    change(changed.searchParams);
    const answer = await fetch(changed, { method, redirect: "manual" });
    return `${answer.status} ${await answer.text()}`;
  };
  const foreign = "400 Invalid authorization callback.";
  const same = () => {};
  // Drops the first character and adds one at the end: the length stays the same, only the value
  // is wrong.
  expect(await ask((query) => query.set("state", `${query.get("state")?.slice(1)}x`))).toBe(foreign);
  expect(await ask((query) => query.append("state", query.get("state") ?? ""))).toBe(foreign);
  expect(await ask(same, "/elsewhere")).toBe(foreign);
  expect(await ask(same, url.pathname, "POST")).toBe(foreign);
  // The state is right here, but the answer is unclear: first both a code and an error, then
  // neither. Such an answer is refused without using up the attempt, so the status stays
  // "authorizing".
  expect(await ask((query) => query.set("error", "access_denied"))).toBe("400 ");
  expect(await ask((query) => query.delete("code"))).toBe("400 ");
  expect(account.state.status).toBe("authorizing");
  expect(await ask(same)).toBe("303 ");
  // The first good answer has used up the attempt, so the same address is now as foreign as any
  // other.
  expect(await ask(same)).toBe(foreign);
  await account.flights.completion.settled();
  expect(account.state.status).toBe("signed_in");
});

it("says how a sign-in ended that led to nothing", async () => {
  const { account, clock, service } = test;
  await login(account);
  await test.answer("deny");
  expect(account.state).toMatchObject({ status: "signed_out", errorCode: "ACCOUNT_LOGIN_CANCELLED" });

  await login(account);
  // Reaches AUTHORIZATION_MS exactly. The timeout cancels first, which clears the error code, and
  // only then publishes its own.
  await clock.advance(300_000);
  expect(account.state).toMatchObject({ status: "signed_out", errorCode: "ACCOUNT_LOGIN_TIMEOUT" });

  service.refuse("POST /api/oauth/token", "invalid_grant");
  await test.signIn();
  expect(account.state).toMatchObject({ status: "signed_out", errorCode: "invalid_grant" });

  service.heal();
  // The exchange succeeds but saving fails, so the new tokens are dropped and revoked at the
  // service, and the logged-out file is left behind.
  test.isDiskFull = true;
  await test.signIn();
  expect(account.state).toMatchObject({ status: "signed_out", errorCode: "ACCOUNT_STORAGE_UNAVAILABLE" });
  expect(service.asked.at(-1)).toBe("DELETE session");
  expect(existsSync(join(test.directory, "logged-out"))).toBe(true);
});

it("never replaces a record that it could not read, unless the user agrees", async () => {
  await test.signIn();
  const record = join(test.directory, "account.local.enc");
  const { tokens } = test.saved;
  // A folder in its place makes one read fail.
  const account = test.restart();
  const moved = `${record}.moved`;
  const { renameSync } = await import("node:fs");
  renameSync(record, moved);
  mkdirSync(record);
  await initialize(account);
  rmSync(record, { recursive: true });
  renameSync(moved, record);
  // The good record is back on disk, but this account still counts it as unread. Any write from
  // now on would destroy a sign-in that can be read again.
  expect(account.state).toMatchObject({ status: "storage_unavailable", source: "manual" });

  expect((await selectSource(account, "manual")).source).toBe("manual");
  expect((await selectMediaSource(account, "image", "manual")).mediaSources.image).toBe("manual");
  expect((await logout(account)).status).toBe("storage_unavailable");
  await expect(login(account)).rejects.toThrow("ACCOUNT_STORAGE_UNAVAILABLE");
  await expect(account.record.persist()).rejects.toThrow("ACCOUNT_STORAGE_UNAVAILABLE");
  await close(account);
  // The same tokens as before show that neither the choices nor the logout above wrote over the
  // record.
  expect(test.saved.tokens).toEqual(tokens);

  const next = test.restart();
  await initialize(next);
  // The logout asked for while the record was unread is made good at the next start, which reads
  // the tokens and ends their session.
  expect(next.state).toMatchObject({ status: "signed_out", pendingRevocation: true });
  await next.flights.revocations.settled();
  expect(test.service.asked.at(-1)).toBe("DELETE session");
});

it("asks before it sets a lost sign-in aside, and then binds the new one to the earlier choice", async () => {
  await test.signIn();
  await selectSource(test.account, "account");
  // Without its key the record is still there but can't be read, and unlike a failed read this is
  // a loss the user may agree to reset.
  rmSync(join(test.directory, "account.local.key"));
  const account = test.restart();
  await initialize(account);
  expect(account.state).toMatchObject({
    status: "storage_unavailable",
    errorCode: "ACCOUNT_LOCAL_KEY_MISSING",
    source: "account",
  });
  // A refusal changes nothing and leaves the question open; only the second call sets the record
  // aside and goes on to login.
  expect((await requestAccountLogin(account, async () => false)).status).toBe("storage_unavailable");
  expect((await requestAccountLogin(account, async () => true)).status).toBe("authorizing");
  await test.answer();
  await account.flights.completion.settled();
  expect(account.state).toMatchObject({ status: "signed_in", selectedAccountId: "account-ada" });
  expect(test.saved).toMatchObject({ recoveryPending: false, source: "account" });
  await settle();
});

it("lets an account pay after a lost sign-in only when the user had chosen it, and still does", async () => {
  // Removes the key and starts again. The removal is forced because a second loss in a row finds
  // the key already gone.
  const lose = async () => {
    rmSync(join(test.directory, "account.local.key"), { force: true });
    const account = test.restart();
    await initialize(account);
    return account;
  };
  // After the reset the source must be manual, with an offer waiting in primaryActivation: the
  // account is proposed to the user, not switched on.
  const signInAnew = async (account: CindervaultAccount) => {
    await requestAccountLogin(account, async () => true);
    await test.answer();
    await account.flights.completion.settled();
    expect(account.state).toMatchObject({ status: "signed_in", source: "manual" });
    expect(account.state.primaryActivation).not.toBeNull();
  };
  await test.signIn();
  await signInAnew(await lose());

  await selectSource(test.account, "account");
  const account = await lose();
  expect(account.state.source).toBe("account");
  // Choosing manual while the record is lost takes back the earlier choice, so the new sign-in may
  // only make an offer.
  await selectSource(account, "manual");
  await signInAnew(account);
  await selectSource(account, "account");
  // The choice is made on an account whose record can't be read, and it must still hold after one
  // more restart without the key.
  await selectSource(await lose(), "manual");
  expect((await lose()).state.source).toBe("manual");
});
