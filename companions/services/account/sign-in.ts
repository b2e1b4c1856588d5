/** The sign-in: a page that asks the user, a code that works once, and tokens for the program that proves to have asked. */
import { createHash, randomBytes } from "node:crypto";
import type { Control } from "../../common/control.ts";
import { type Answer, type Call, json, type Route } from "../../common/http.ts";
import { type Accounts, PEOPLE, SCOPE } from "./accounts.ts";
import { accountPage } from "./pages.ts";

const CLIENT = "pellowmarsh-desktop";
const CODE_LIFETIME_MS = 60_000;
/**
 * In seconds. The page offers them in this order, so "one hour" is preselected.
 */
const LIFETIMES = { "one hour": 3_600, "one minute": 60, "five seconds": 5 };

/** The parameters that the application must send, and the form of each. */
const RULES: Readonly<Record<string, RegExp>> = {
  response_type: /^code$/,
  client_id: new RegExp(`^${CLIENT}$`),
  redirect_uri: /^http:\/\/127\.0\.0\.1:\d{1,5}\/oauth\/callback$/,
  state: /^[\w-]{16,512}$/,
  code_challenge: /^[\w-]{43}$/,
  code_challenge_method: /^S256$/,
  scope: new RegExp(`^${SCOPE}$`),
  installation_id: /^[0-9a-f-]{36}$/,
};

/**
 * What the user allowed, kept under its code until the exchange. The whole request stays with it,
 * because the exchange needs its challenge, return address and installation.
 */
interface Grant {
  readonly accountId: string;
  readonly lifetimeSeconds: number;
  readonly request: URLSearchParams;
  readonly expiresAt: number;
}

const refuse = (error: string): Answer => json({ error }, 400);

/** The name of a parameter that is missing, repeated or malformed. */
function wrongParameter(request: URLSearchParams): string | null {
  // `get` sees only the first of several values, so the count is checked as well: a repeated
  // parameter is wrong even if each value has the right form.
  const isRight = ([name, form]: [string, RegExp]) =>
    request.getAll(name).length === 1 && form.test(request.get(name) ?? "");
  return Object.entries(RULES).find((rule) => !isRight(rule))?.[0] ?? null;
}

/**
 * Control goes from `#ask` to `#decide` by the form, and on to `#exchange` by the code that the
 * application receives. Codes live in memory only, so a restart voids those not yet exchanged,
 * while sessions are kept by Accounts.
 */
export class SignInDesk {
  readonly #accounts: Accounts;
  readonly #control: Control;
  readonly #grants = new Map<string, Grant>();

  constructor(accounts: Accounts, control: Control) {
    this.#accounts = accounts;
    this.#control = control;
  }

  get routes(): Route[] {
    const path = "/api/oauth/authorize";
    return [
      { method: "GET", path, handle: ({ url }) => this.#ask(url.searchParams) },
      { method: "POST", path, handle: (call) => this.#decide(call) },
      { method: "POST", path: "/api/oauth/token", handle: (call) => this.#exchange(call) },
    ];
  }

  /**
   * Serves the first visit and also a form that `#decide` turns down. That works because the
   * hidden fields carry the same names as the query parameters.
   */
  #ask(request: URLSearchParams): Answer {
    const wrong = wrongParameter(request);
    // The address to return to may be a stranger's, so the user is not sent there.
    if (wrong)
      return accountPage("This can't be right", `<p>The application asks with a wrong ${wrong}.</p>`, 400);
    // None of these can hold a quotation mark.
    const hidden = Object.keys(RULES).map(
      (name) => `<input type="hidden" name="${name}" value="${request.get(name)}">`,
    );
    const people = PEOPLE.map(({ id, name }) => `<option value="${id}">${name}</option>`);
    const lifetimes = Object.entries(LIFETIMES).map(([name, s]) => `<option value="${s}">${name}</option>`);
    return accountPage(
      "Sign in to Pellowmarsh",
      `<p>Pellowmarsh on this computer wants to see your profile and wallet, and to use models on your account.</p>
<form method="post">
${hidden.join("\n")}
<label>Account <select name="account">${people.join("")}</select></label>
<label>Until the next check <select name="lifetime">${lifetimes.join("")}</select></label>
<button type="submit" name="decision" value="allow">Allow</button>
<button type="submit" name="decision" value="deny">Deny</button>
</form>`,
    );
  }

  async #decide(call: Call): Promise<Answer> {
    const request = new URLSearchParams((await call.body()).toString("utf8"));
    const person = this.#accounts.person(request.get("account") ?? "");
    // A missing field means 3,600. Text that is no number becomes NaN, which fails both
    // comparisons below, and an empty field becomes 0, which fails the first.
    const lifetimeSeconds = Number(request.get("lifetime") ?? LIFETIMES["one hour"]);
    const isAllowed = request.get("decision") === "allow";
    // The hidden fields come back from the browser, so they are checked again before anything is
    // built on them. A wrong parameter leads to the error page, a wrong lifetime alone to the form
    // once more.
    if (wrongParameter(request) || !(lifetimeSeconds > 0 && lifetimeSeconds <= 86_400))
      return this.#ask(request);
    const back = new URL(request.get("redirect_uri") ?? "");
    // Set for either outcome, so that the application can match a refusal to its request, too.
    back.searchParams.set("state", request.get("state") ?? "");
    if (isAllowed && person) {
      const code = randomBytes(32).toString("base64url");
      const expiresAt = Date.now() + CODE_LIFETIME_MS;
      this.#grants.set(code, { accountId: person.id, lifetimeSeconds, request, expiresAt });
      back.searchParams.set("code", code);
    } else {
      back.searchParams.set("error", "access_denied");
    }
    this.#control.note(isAllowed ? "allowed" : "denied");
    // With 303 the browser fetches the address by GET instead of posting the form again.
    return { status: 303, headers: { location: back.href, "cache-control": "no-store" } };
  }

  async #exchange(call: Call): Promise<Answer> {
    // Only the part before the semicolon counts, so a charset may follow. A missing header is
    // refused.
    if (call.headers["content-type"]?.split(";")[0] !== "application/x-www-form-urlencoded") {
      return refuse("invalid_request");
    }
    const request = new URLSearchParams((await call.body()).toString("utf8"));
    if (request.get("client_id") !== CLIENT) return refuse("invalid_client");
    const kind = request.get("grant_type");
    if (kind === "refresh_token") {
      // Success replaces both tokens, so the same refresh token gets `invalid_grant` the second
      // time.
      const tokens = this.#accounts.refresh(request.get("refresh_token") ?? "");
      this.#control.note("refresh", { session: tokens?.session_id ?? null });
      return tokens ? json(tokens) : refuse("invalid_grant");
    }
    if (kind !== "authorization_code") return refuse("unsupported_grant_type");
    const code = request.get("code") ?? "";
    const grant = this.#grants.get(code);
    // A request with a wrong proof uses the code up, too.
    this.#grants.delete(code);
    // The S256 method: the application sent this hash at the start and shows the verifier behind
    // it only now. 32 bytes make 43 characters in base64url, the length that RULES asks of
    // `code_challenge`.
    const challenge = createHash("sha256")
      .update(request.get("code_verifier") ?? "")
      .digest("base64url");
    // An unknown code has no grant, so that is tested first. The return address must equal the one
    // in the request that was allowed. Every failure gets the same answer.
    const isProven =
      grant !== undefined &&
      grant.expiresAt > Date.now() &&
      grant.request.get("code_challenge") === challenge &&
      grant.request.get("redirect_uri") === request.get("redirect_uri");
    if (!isProven) return refuse("invalid_grant");
    // Account, lifetime and installation come from what was allowed, not from the present request,
    // which therefore can't change them.
    const { accountId, lifetimeSeconds } = grant;
    const installationId = grant.request.get("installation_id") ?? "";
    // This also ends an earlier session of the same installation.
    const tokens = this.#accounts.signIn({ accountId, installationId, lifetimeSeconds });
    this.#control.note("signed-in", {
      account: accountId,
      session: tokens.session_id,
      device: call.headers["x-cindervault-device-name"] ?? null,
      system: call.headers["x-cindervault-device-os"] ?? null,
    });
    return json(tokens);
  }
}
