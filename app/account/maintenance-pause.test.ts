import { mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { settle } from "../../hosts/memory/fake-clock.ts";
import { close, pauseAccountsForMaintenance, pauseForMaintenance } from "./maintenance-pause.ts";
import { initialize } from "./session/restore.ts";
import { logout } from "./session/session-end.ts";
import { refreshTokens } from "./session/session-requests.ts";
import { verify } from "./session/verification.ts";
import { login } from "./sign-in/sign-in.ts";
import { TestAccount } from "./testing.ts";

let test: TestAccount;
beforeEach(async () => {
  test = new TestAccount();
  await initialize(test.account);
});
afterEach(() => test.clear());

const TOKEN = "POST /api/oauth/token";

it("stays still until the last who asked for it has given it back, and then confirms the session", async () => {
  await test.signIn();
  const { account, service } = test;
  const reply = service.hold(TOKEN);
  const refresh = refreshTokens(account);
  await reply.reached;
  const [first, second] = [pauseAccountsForMaintenance([account]), pauseAccountsForMaintenance([account])];
  const tired = AbortSignal.abort(new Error("writers_busy"));
  await expect(first.wait(tired)).rejects.toThrow("writers_busy");
  first.resume();
  first.resume();
  await settle();
  expect(account.admission.isClosed).toBe(true);
  await expect(logout(account)).rejects.toThrow("ACCOUNT_CLOSING");

  reply.release();
  await second.wait(new AbortController().signal);
  await refresh;
  expect(test.saved.tokens).toEqual(account.record.saved.tokens);
  expect([account.session.lease, account.state.status]).toEqual(["", "signed_in"]);
  await settle();
  expect(account.admission.isClosed).toBe(true);
  service.asked.length = 0;
  second.resume();
  await settle();
  await account.flights.verification.settled();
  expect(service.asked).toContain("GET account");
  expect([account.admission.isClosed, account.session.lease === ""]).toEqual([false, false]);
});

it("ends a sign-in that is open in the browser, and lets no late resume open a closed account", async () => {
  const { account } = test;
  await login(account);
  const callback = await test.service.decide(test.opened[0] ?? "", "allow");
  const pause = pauseForMaintenance(account);
  expect(account.state.status).toBe("signed_out");
  await expect(fetch(callback)).rejects.toThrow();
  await pause.drained;
  await close(account);
  pause.resume();
  await settle();
  expect(account.admission.isClosed).toBe(true);
  expect(() => pauseForMaintenance(account)).toThrow("ACCOUNT_CLOSING");
  expect(test.service.asked).toEqual([]);
});

it("closes at once on a network that swallows everything, and loses neither session nor key", async () => {
  await test.signIn();
  const { account, clock, service } = test;
  const { key, tokens } = test.saved;
  const reply = service.hold("GET managed-key");
  void verify(account, true);
  await reply.reached;
  service.isUnreachable = true;
  // Nothing of this has reached the service.
  void refreshTokens(account).catch(() => {});
  await close(account);
  expect([account.record.saved, test.saved]).toMatchObject([
    { key, tokens },
    { key, tokens },
  ]);
  expect(clock.pending).toBe(0);
  service.isUnreachable = false;
  service.heal();
  const next = test.restart();
  await initialize(next);
  await next.flights.verification.settled();
  expect(next.state).toMatchObject({ status: "signed_in", keyStatus: "ready" });
});

it("waits for tokens that are on their way, saves them, and only then is closed", async () => {
  await test.signIn();
  const { account, service } = test;
  const { tokens } = test.saved;
  const reply = service.hold(TOKEN);
  const refresh = refreshTokens(account);
  await reply.reached;
  let isClosed = false;
  const closed = close(account).then(() => {
    isClosed = true;
  });
  await settle();
  expect(isClosed).toBe(false);
  reply.release();
  await Promise.all([refresh, closed]);
  expect(test.saved.tokens?.refreshToken).not.toBe(tokens?.refreshToken);
  expect(service.asked).not.toContain("DELETE session");
});

it("never brings a session back after a logout that could not be written down in full", async () => {
  await test.signIn();
  const marker = join(test.directory, "logged-out");
  mkdirSync(marker);
  await expect(logout(test.account)).rejects.toThrow("EISDIR");
  // Now only the record keeps the session from coming back.
  rmSync(marker, { recursive: true });
  expect(test.saved.tokens).toBeNull();

  await test.account.flights.revocations.settled();
  await test.signIn();
  test.isDiskFull = true;
  await expect(logout(test.account)).rejects.toThrow("ENOSPC");
  test.isDiskFull = false;
  expect(test.saved.tokens).not.toBeNull();
  // As after a crash between the marker and the record.
  const next = test.restart();
  await initialize(next);
  expect(next.state).toMatchObject({ status: "signed_out", pendingRevocation: true });
  expect(test.saved).toMatchObject({ tokens: null, key: null });
});

it("saves what is still owed before it is still, and says when it can't", async () => {
  await test.signIn();
  const { account, service } = test;
  test.beforeWrite = () => {
    throw new Error("EIO");
  };
  service.isUnreachable = true;
  await expect(logout(account)).rejects.toThrow("EIO");
  await expect(close(account)).rejects.toThrow("EIO");
  test.beforeWrite = () => {};
  await close(account);
  expect(test.saved.tokens).toBeNull();
});

it("is no reason to stay when the disk takes nothing, but nothing could be lost either", async () => {
  const { account } = test;
  test.beforeWrite = () => {
    throw new Error("ENOSPC");
  };
  await test.signIn();
  expect(account.state).toMatchObject({ status: "signed_out", errorCode: "ACCOUNT_STORAGE_UNAVAILABLE" });
  expect(test.service.asked.at(-1)).toBe("DELETE session");

  test.beforeWrite = () => {};
  await test.signIn();
  test.beforeWrite = () => {
    throw new Error("ENOSPC");
  };
  await expect(logout(account)).rejects.toThrow("ENOSPC");
  await account.flights.revocations.settled();
  await close(account);
  // What is left on the disk is a session that the service has ended.
  test.beforeWrite = () => {};
  const next = test.restart();
  await initialize(next);
  await next.flights.verification.settled();
  expect(next.state.status).toBe("reauth_required");
});

it("says how a sign-in ended that failed while the account was kept still", async () => {
  const { account, service } = test;
  await login(account);
  const reply = service.hold(TOKEN);
  const back = test.answer();
  await reply.reached;
  const pause = pauseForMaintenance(account);
  reply.release(new Error("The network is gone."));
  await back;
  await pause.drained;
  pause.resume();
  await settle();
  expect(account.state).toMatchObject({ status: "signed_out", errorCode: "ACCOUNT_NETWORK_UNAVAILABLE" });
  service.heal();
  expect((await login(account)).status).toBe("authorizing");
});

it("keeps the key when its check is broken off", async () => {
  await test.signIn();
  const { account, service } = test;
  const { key } = test.saved;
  const wallet = service.hold("GET wallet");
  service.answer("GET managed-key", async () => {
    await wallet.reached;
    const pause = pauseForMaintenance(account);
    wallet.release();
    void pause.drained.then(() => pause.resume());
    return { status: 401, body: JSON.stringify({ error: "ACCOUNT_TOKEN_EXPIRED" }) };
  });
  await verify(account, true);
  expect(account.record.saved.key).toEqual(key);
});
