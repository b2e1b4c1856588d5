import { afterEach, beforeEach, expect, it } from "vitest";
import { logout } from "../session/session-end.ts";
import { login } from "../sign-in/sign-in.ts";
import { Gate, TestAccount } from "../testing.ts";
import { invalidatePrimaryActivation, selectMediaSource, selectSource } from "./model-sources.ts";

let test: TestAccount;
beforeEach(() => {
  test = new TestAccount();
});
afterEach(() => test.clear());

/** Holds the next write alone. */
function holdWrite(): Gate {
  const gate = new Gate();
  test.beforeWrite = () => {
    test.beforeWrite = () => {};
    return gate.pass();
  };
  return gate;
}

it("lets the newest choice win over one that still waits for its save, also when that fails", async () => {
  await test.signIn();
  const { account } = test;
  for (const failure of [undefined, new Error("EIO")]) {
    const write = holdWrite();
    const older = selectSource(account, "account");
    older.catch(() => {});
    await write.reached;
    const newer = selectSource(account, "manual");
    write.release(failure);
    await expect(older).rejects.toThrow(failure ? "EIO" : "ACCOUNT_SOURCE_CHANGED");
    expect(await newer).toMatchObject({ source: "manual", selectedAccountId: "account-ada" });
    expect([account.state.source, test.saved.source]).toEqual(["manual", "manual"]);
  }
  const write = holdWrite();
  const failed = selectSource(account, "account");
  failed.catch(() => {});
  await write.reached;
  write.release(new Error("EIO"));
  await expect(failed).rejects.toThrow("EIO");
  expect(account.state.source).toBe("manual");
});

it("keeps a newer choice for a kind of media when an older one can't be saved", async () => {
  const { account } = test;
  const write = holdWrite();
  const older = selectMediaSource(account, "image", "manual");
  older.catch(() => {});
  const newer = selectMediaSource(account, "image", "inherit");
  const other = selectMediaSource(account, "video", "manual");
  await write.reached;
  write.release(new Error("EIO"));
  await expect(older).rejects.toThrow("EIO");
  await Promise.all([newer, other]);
  expect([account.state.mediaSources, test.saved.mediaSources]).toEqual([
    { image: "inherit", video: "manual" },
    { image: "inherit", video: "manual" },
  ]);
  await expect(selectMediaSource(account, "image", "account")).rejects.toThrow("ACCOUNT_MODEL_UNAVAILABLE");
  await expect(selectMediaSource(account, "sound", "manual")).rejects.toThrow("INVALID_ACCOUNT_SOURCE");
});

it("offers the account's models once after a sign-in, for that session alone", async () => {
  await test.signIn();
  const { account } = test;
  const offer = account.state.primaryActivation;
  expect(offer).toMatchObject({ accountId: "account-ada" });
  await expect(selectSource(account, "manual", offer)).rejects.toThrow("INVALID_ACCOUNT_ACTIVATION");
  await expect(selectSource(account, "account", { ...offer, more: 1 })).rejects.toThrow(
    "INVALID_ACCOUNT_ACTIVATION",
  );
  await expect(selectSource(account, "account", { ...offer, sessionId: "other" })).rejects.toThrow(
    "ACCOUNT_PRIMARY_ACTIVATION_STALE",
  );
  expect(account.state.primaryActivation).toEqual(offer);
  expect(await selectSource(account, "account", offer)).toMatchObject({
    source: "account",
    selectedAccountId: "account-ada",
    primaryActivation: null,
  });
  await expect(selectSource(account, "account", offer)).rejects.toThrow("ACCOUNT_PRIMARY_ACTIVATION_STALE");
});

it("makes no offer to who has chosen during the sign-in, or whose page has gone", async () => {
  const { account } = test;
  await login(account);
  await selectSource(account, "manual");
  await test.answer();
  await account.flights.completion.settled();
  expect(account.state).toMatchObject({ status: "signed_in", primaryActivation: null });

  await logout(account);
  await test.signIn();
  expect(account.state.primaryActivation).not.toBeNull();
  invalidatePrimaryActivation(account);
  expect(account.state).toMatchObject({ status: "signed_in", primaryActivation: null });
});
