import { expect, test } from "vitest";
import { DesktopAccounts, resolveAccountOrigin } from "./account.ts";

test("the account's origin is https and nothing more", () => {
  expect(resolveAccountOrigin("https://a.example", "https://b.example:8443/")).toBe("https://b.example:8443");
  expect(resolveAccountOrigin("https://a.example", undefined)).toBe("https://a.example");
  for (const wrong of ["http://a.example", "https://a.example/x", "https://me@a.example", "", 7]) {
    expect(() => resolveAccountOrigin(wrong, undefined)).toThrow("Invalid packaged Cindervault origin");
  }
});

test("accounts close at once, their proxies after the gateways, and one failure stops no other", async () => {
  const closed: string[] = [];
  const accounts = new DesktopAccounts();
  for (const name of ["a", "b"]) {
    const { account, proxy } = accounts.desktopAccount();
    const close = async (part: string) => {
      closed.push(`${part} ${name}`);
      if (part === "account" && name === "a") throw new Error("The sign-in is not saved.");
    };
    accounts.entries.set(name, {
      account: { ...account, close: () => close("account") },
      proxy: { ...proxy, close: () => close("proxy") },
    });
  }
  let settle = () => {};
  const gatewaysSettled = new Promise<void>((resolve) => {
    settle = resolve;
  });
  const end = accounts.close(gatewaysSettled);
  expect(closed).toEqual(["account a", "account b"]);
  settle();
  await expect(end).rejects.toThrow("The sign-in is not saved.");
  expect(closed).toEqual(["account a", "account b", "proxy a", "proxy b"]);
});
