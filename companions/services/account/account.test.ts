/*
 * Drives sign-in, account and model requests over HTTPS against services that are started once for
 * all tests. `decide` gets a code by way of the sign-in page, `redeem` and `refresh` turn codes
 * and refresh tokens into new tokens, and `data` uses these on the account routes. The tests share
 * the services and their control directory, so events and faults carry over from one to the next:
 * the second test counts all model requests so far and leaves a fault set.
 */
import { createHash, randomUUID } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { type RequestOptions, request } from "node:https";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { afterAll, beforeAll, expect, test } from "vitest";
import { ControlDirectory } from "../../common/control.ts";
import { type Services, startServices } from "../testing.ts";

let control: ControlDirectory;
let services: Services;

beforeAll(async () => {
  control = new ControlDirectory(mkdtempSync(join(tmpdir(), "account-")));
  services = await startServices(control);
});
afterAll(async () => {
  // The services end before their directory goes, since they keep their files in it.
  await services.end();
  rmSync(control.path, { recursive: true });
});

/**
 * 43 characters is the shortest verifier that PKCE allows.
 */
const VERIFIER = "v".repeat(43);
/**
 * Nothing has to listen here: `request` doesn't follow redirects, and `decide` only reads the
 * location header.
 */
const REDIRECT = "http://127.0.0.1:4711/oauth/callback";
const API = "/api/v1/integrations/pellowmarsh";

interface Reply {
  readonly status: number;
  readonly location: string;
  readonly body: string;
}

/**
 * Resolves for every status, so that tests can look at refusals; a failed connection rejects. A
 * form is sent URL-encoded, and without one the request has no body.
 */
function ask(method: string, path: string, token = "", form?: Record<string, string>): Promise<Reply> {
  const headers: RequestOptions["headers"] = { authorization: `Bearer ${token}` };
  if (form) headers["content-type"] = "application/x-www-form-urlencoded";
  // `ca` makes the client accept the services' own certificate, and `agent: false` gives each
  // request a connection of its own.
  const options = { method, headers, ca: readFileSync(services.certificate), agent: false };
  return new Promise((resolve, reject) => {
    const asked = request(services.account + path, options, async (response) => {
      const { statusCode = 0, headers } = response;
      resolve({ status: statusCode, location: headers.location ?? "", body: await text(response) });
    });
    asked.on("error", reject).end(form && new URLSearchParams(form).toString());
  });
}

/**
 * Gives the error code if there is one, then the data, and the bare status when the body is empty:
 * a deleted session comes back as 204.
 */
async function data(method: string, path: string, token: string) {
  const { status, body } = await ask(method, `${API}/${path}`, token);
  const { data, error } = body ? JSON.parse(body) : {};
  return error ?? data ?? status;
}

/** Signs in as a user does who presses a button. */
async function decide(decision: string, installation = randomUUID(), changes: Record<string, string> = {}) {
  // `changes` comes last, so that a test can replace any parameter, such as the redirect address.
  const query = new URLSearchParams({
    response_type: "code",
    client_id: "pellowmarsh-desktop",
    redirect_uri: REDIRECT,
    state: "s".repeat(43),
    code_challenge: createHash("sha256").update(VERIFIER).digest("base64url"),
    code_challenge_method: "S256",
    scope: "profile.read wallet.read managed_key.read managed_key.obtain session.revoke offline_access",
    installation_id: installation,
    ...changes,
  });
  const page = await ask("GET", `/api/oauth/authorize?${query}`);
  // A refusal takes the same shape as a redirect's parameters, so callers read either with `get`.
  if (page.status !== 200) return new URLSearchParams({ refused: String(page.status) });
  const form: Record<string, string> = { account: "account-ada", decision };
  // Sends the page's fields back as a browser would. The buttons are also called `decision`;
  // skipping them keeps the caller's choice.
  for (const [, name = "", value = ""] of page.body.matchAll(/name="(\w+)" value="([^"]*)">/g)) {
    if (name !== "decision") form[name] = value;
  }
  const { location } = await ask("POST", "/api/oauth/authorize", "", form);
  // With the question mark, the check covers the whole address: a longer path wouldn't pass.
  expect(location.startsWith(`${REDIRECT}?`)).toBe(true);
  return new URL(location).searchParams;
}

/**
 * Answers the parsed body whatever the status, so a refusal can be compared as `{ error:
 * "invalid_grant" }`.
 */
async function exchange(grant: Record<string, string>) {
  const form = { client_id: "pellowmarsh-desktop", redirect_uri: REDIRECT, ...grant };
  return JSON.parse((await ask("POST", "/api/oauth/token", "", form)).body);
}

const redeem = (code: string | null, verifier = VERIFIER) =>
  exchange({ grant_type: "authorization_code", code: code ?? "", code_verifier: verifier });
const refresh = (refresh_token: string) => exchange({ grant_type: "refresh_token", refresh_token });

test("a code works once, for whoever asked for it, and tokens die when they are replaced or revoked", async () => {
  // A foreign redirect address has to fail on the page itself, before there is anything to
  // redirect.
  expect(
    (await decide("allow", randomUUID(), { redirect_uri: "http://evil.example/oauth/callback" })).get(
      "refused",
    ),
  ).toBe("400");
  expect((await decide("deny")).get("error")).toBe("access_denied");
  const invalid = { error: "invalid_grant" };
  // The code is fresh and only the verifier differs, so nothing else can explain the refusal.
  expect(await redeem((await decide("allow")).get("code"), "w".repeat(43))).toEqual(invalid);

  const code = (await decide("allow")).get("code");
  const first = await redeem(code);
  expect(await redeem(code)).toEqual(invalid);
  // The second try with the code hasn't ended the session that the first one opened.
  expect(await data("GET", "account", first.access_token)).toMatchObject({ session_id: first.session_id });

  const second = await refresh(first.refresh_token);
  expect(second).toMatchObject({ session_id: first.session_id, account_id: first.account_id });
  expect(await refresh(first.refresh_token)).toEqual(invalid);
  // A replaced token and an ended session have different error codes; the application can tell
  // them apart. The second token still works afterwards, so using old tokens did the session no
  // harm.
  expect(await data("DELETE", "session", first.access_token)).toBe("ACCOUNT_TOKEN_EXPIRED");
  expect(await data("DELETE", "session", second.access_token)).toBe(204);
  expect(await data("GET", "wallet", second.access_token)).toBe("ACCOUNT_SESSION_REVOKED");
  expect(await refresh(second.refresh_token)).toEqual(invalid);
  // The refresh token must not stand in the accounts file as plain text.
  const kept = readFileSync(join(control.path, "services", "accounts.json"), "utf8");
  expect(kept).not.toContain(second.refresh_token);
});

test("models answer the newest key alone, and every request is noted", async () => {
  const { access_token } = await redeem((await decide("allow")).get("code"));
  // Both keys are issued before either is used, so the 401 below comes from the renewal. The key
  // keeps its id, and only its generation goes up.
  const old = await data("POST", "managed-key/credential", access_token);
  const key = await data("POST", "managed-key/credential", access_token);
  expect(key).toMatchObject({ key_id: old.key_id, generation: old.generation + 1 });
  expect((await ask("GET", "/v1/models", old.secret)).status).toBe(401);
  expect((await ask("GET", "/v1/models", key.secret)).status).toBe(200);
  // Two events for two requests: the refused one is noted as well.
  expect(control.events().filter(({ event }) => event === "model-request")).toHaveLength(2);
  expect(JSON.stringify(control.events())).not.toContain(key.secret);

  // The fault makes the route give its `wrong` answer, which describes the key as disabled.
  control.setFaults([{ id: "disabled", at: "account GET *managed-key", do: "wrong" }]);
  expect(await data("GET", "managed-key", access_token)).toMatchObject({ status: "disabled" });
});
