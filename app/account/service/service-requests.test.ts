import { afterEach, beforeEach, expect, it } from "vitest";
import { TestAccount } from "../testing.ts";
import { describeAccountDevice } from "./device-description.ts";

let test: TestAccount;
beforeEach(() => {
  test = new TestAccount();
});
afterEach(() => test.clear());

it("takes nothing but the data of a sound answer", async () => {
  const { account, clock, service } = test;
  const ask = (status: number, body: string) => {
    service.answer("GET /account", () => ({ status, body }));
    return account.service.json("/account");
  };
  expect(await ask(200, '{"code":0,"data":{"a":1}}')).toEqual({ a: 1 });
  expect(await ask(204, "")).toEqual({});
  const failures: [number, string, string][] = [
    [200, '{"code":1,"data":{}}', "INVALID_ACCOUNT_RESPONSE"],
    [200, '{"code":0,"data":[]}', "INVALID_ACCOUNT_RESPONSE"],
    [502, "<html>", "INVALID_ACCOUNT_RESPONSE"],
    [400, '{"error":"invalid_grant","code":"X"}', "invalid_grant"],
    [400, '{"code":"SOME_CODE"}', "SOME_CODE"],
    [403, '{"error":"no, never"}', "ACCOUNT_HTTP_403"],
    [302, "{}", "ACCOUNT_NETWORK_UNAVAILABLE"],
  ];
  for (const [status, body, code] of failures) await expect(ask(status, body)).rejects.toThrow(code);

  service.isUnreachable = true;
  const lost = account.service.json("/account");
  lost.catch(() => {});
  await clock.advance(20_000);
  await expect(lost).rejects.toThrow("ACCOUNT_NETWORK_UNAVAILABLE");
});

it("takes only tokens that are for us and allow what we need", async () => {
  const { account, clock, service } = test;
  const sound = {
    token_type: "Bearer",
    expires_in: 86_400,
    scope: `${"profile.read wallet.read managed_key.read managed_key.obtain session.revoke offline_access"} more`,
    access_token: "a",
    refresh_token: "r",
    account_id: "i",
    session_id: "s",
  };
  const exchange = (change: object) => {
    service.answer("POST /api/oauth/token", () => ({
      status: 200,
      body: JSON.stringify({ ...sound, ...change }),
    }));
    return account.service.exchange({ grant_type: "refresh_token", refresh_token: "old" });
  };
  expect(await exchange({})).toEqual({
    accessToken: "a",
    refreshToken: "r",
    expiresAt: clock.wall() + 86_400_000,
    accountId: "i",
    sessionId: "s",
  });
  const invalid = [
    { expires_in: 86_401 },
    { expires_in: 0 },
    { expires_in: "60" },
    { token_type: "bearer" },
    { client_id: "other" },
    { access_token: "a".repeat(2049) },
    { session_id: "" },
  ];
  for (const change of invalid) await expect(exchange(change)).rejects.toThrow("INVALID_ACCOUNT_RESPONSE");
  await expect(exchange({ scope: "profile.read offline_access" })).rejects.toThrow("INSUFFICIENT_SCOPE");
});

it("names the computer as its user would", () => {
  const names: [NodeJS.Platform, string, string | null][] = [
    ["darwin", "14.5.0", "Mac: macOS 14"],
    ["darwin", "10.15.7", "Mac: macOS 10.15"],
    ["win32", "10.0.22631", "PC: Windows 11"],
    ["win32", "10.0.19045", "PC: Windows 10"],
    ["win32", "6.1.7601", "PC: Windows 7"],
    ["win32", "6.0.6002", "PC: Windows 6.0.6002"],
    ["linux", "6.8.0-41-generic", "Linux: Linux 6.8.0-41-generic"],
    ["linux", "1".repeat(49), null],
    ["linux", "6.8\r\nX: y", null],
    ["darwin", "", null],
    ["freebsd", "14", null],
  ];
  for (const [platform, version, name] of names) {
    const device = describeAccountDevice(platform, version);
    expect(device && `${device.name}: ${device.os}`, `${platform} ${version}`).toBe(name);
  }
});
