import { expect, test } from "vitest";
import {
  desktopCredentialHasUserConfiguration,
  normalizeDesktopCredential,
  parseDesktopCredential,
} from "./desktop-credential.ts";

const IMPORT = "0b0e6f3e-6f5b-4b52-9d0a-2b6f2f9d7a11";
const RECEIPT = {
  schema_version: 1,
  notice_version: "growth-v2",
  consented_at_utc: null,
  completed_at_utc: "2026-01-01T00:00:00.000Z",
};

test("missing fields take the provider's defaults", () => {
  const credential = normalizeDesktopCredential({ provider: " OpenAI ", growthOnboardingReceipt: RECEIPT });
  expect(credential).toMatchObject({
    provider: "openai",
    apiKeyEnv: "OPENAI_API_KEY",
    modelRoutingMode: "tervane_router",
    routerMode: "recommended",
    routerDefaultTier: "c1",
    searchProvider: "duckduckgo",
    encryption: "plain",
    growthOnboardingReceipt: RECEIPT,
  });
  expect(credential.model).toBe(credential.routerTiers.c1?.model);
  const unknown = normalizeDesktopCredential({ provider: "custom", routerTiers: { c1: { model: "m" } } });
  expect(unknown).toMatchObject({ provider: "custom", apiKeyEnv: "OPENROUTER_API_KEY", routerTiers: {} });
});

test("a damaged receipt is dropped, and so is an import id that is none", () => {
  const stored = {
    growthOnboardingReceipt: { ...RECEIPT, completed_at_utc: "2026-02-30T00:00:00.000Z" },
    importTransactionId: "x",
  };
  const credential = normalizeDesktopCredential(stored);
  expect(credential).not.toHaveProperty("growthOnboardingReceipt");
  expect(credential.importTransactionId).toBe("");
});

test.each([{ configAuthority: "profile" }, { configAuthority: "generated", importTransactionId: IMPORT }])(
  "%j contradicts itself",
  (stored) => {
    expect(() => normalizeDesktopCredential(stored)).toThrow("does not match its import transaction.");
  },
);

test.each([
  ['{"encryptedApiKey": "c2stc2VjcmV0', "Saved Desktop credential is invalid or unreadable."],
  ["null", "Saved Desktop credential is invalid or unreadable."],
  ['{"provider": "anthropic", "routerMode": "recommended"}', "Model routing settings conflict"],
  ['{"provider": "anthropic", "routerMode": "magic"}', "come from a newer Pellowmarsh"],
  ['{"provider": "unheard-of", "modelRoutingMode": "tervane_router"}', "come from a newer Pellowmarsh"],
])("%s cannot be used, and no failure quotes it", (text, message) => {
  let failure: unknown;
  try {
    parseDesktopCredential(text);
  } catch (error) {
    failure = error;
  }
  expect(failure).toMatchObject({ message: expect.stringContaining(message) });
  expect(String((failure as Error).cause)).not.toContain("c2st");
});

const plain = Buffer.from("sk-key").toString("base64");
const sealed = Buffer.from([0xff, 1, 2]).toString("base64");
test.each([
  ["vault", plain, sealed, "vault"],
  ["vault", "v2:c2stc2VjcmV0", "", "vault"],
  ["base64", plain, plain, "plain"],
  ["vault", "", "", "plain"],
  [undefined, sealed, "", "plain"],
])("keys under the word %j stay under it unless they can be read: %j, %j", (encryption, ...rest) => {
  const [encryptedApiKey, encryptedSearchApiKey, expected] = rest;
  const stored = { encryption, encryptedApiKey, encryptedSearchApiKey };
  expect(normalizeDesktopCredential(stored)).toEqual(
    expect.objectContaining({ ...stored, encryption: expected }),
  );
});

test.each([
  ["{", true],
  ["[]", true],
  ['{"disableNetworkObservability": false}', true],
  ['{"routerTiers": {"c1": {}}}', true],
  ['{"provider": " ", "routerTiers": {}, "model": null, "encryption": "plain", "createdAt": "x"}', false],
])("%s may hold the user's set-up: %s", (text, expected) => {
  expect(desktopCredentialHasUserConfiguration(text)).toBe(expected);
});
