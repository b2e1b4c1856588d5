/** What a signed-in application asks about its account. */
import type { Control } from "../../common/control.ts";
import { type Answer, bearerToken, type Call, json, type Route } from "../../common/http.ts";
import { Accounts, type Session } from "./accounts.ts";
import { modelRoutes } from "./models.ts";
import { accountPage } from "./pages.ts";
import { SignInDesk } from "./sign-in.ts";

const API = "/api/v1/integrations/pellowmarsh";
/**
 * Every account starts with the same credit, 20.00 recharged and 5.00 bonus. Amounts stay in cents
 * until `money` writes them, so 1950 becomes "19.50".
 */
const RECHARGED_CENTS = 2_000;
const BONUS_CENTS = 500;

const PAGES: Readonly<Record<string, string>> = {
  "/account": "Your account",
  "/usage": "What you used",
  "/recharge": "Recharge",
  "/register": "Register",
};

const success = (data: object): Answer => json({ code: 0, data });
const money = (cents: number) => (cents / 100).toFixed(2);

/**
 * Sign-in, account and model routes share one `Accounts`, so a session ended or a key renewed by
 * one of them counts for the others.
 */
export function accountRoutes(file: string, control: Control): Route[] {
  const accounts = new Accounts(file);

  /** A route for requests with a valid access token. */
  const owned = (
    method: string,
    path: string,
    handle: (session: Session) => Answer,
    wrong?: (session: Session) => Answer,
  ): Route => {
    // `authenticate` answers either a session or an error code as a string; the code goes out with
    // status 401 and the handler never runs. Wrapping `wrong` in the same way means that a faulty
    // answer, too, needs a valid token.
    const asked = (answer: (session: Session) => Answer) => (call: Call) => {
      const session = accounts.authenticate(bearerToken(call));
      return typeof session === "string" ? json({ error: session }, 401) : answer(session);
    };
    return { method, path: `${API}/${path}`, handle: asked(handle), ...(wrong && { wrong: asked(wrong) }) };
  };
  // Reads the key at the time of the call, so whoever renews it must do that first.
  const describeKey = (accountId: string, status = "active") => {
    const { id, generation } = accounts.key(accountId);
    return { account_id: accountId, app_id: "pellowmarsh", status, key_id: id, generation };
  };

  return [
    ...new SignInDesk(accounts, control).routes,
    owned("GET", "account", ({ id, accountId }) => {
      const person = accounts.person(accountId);
      return success({
        account_id: accountId,
        session_id: id,
        display_name: person?.name,
        masked_phone: person?.maskedPhone,
        links: { account: "/account", usage: "/usage", recharge: "/recharge" },
      });
    }),
    owned("GET", "wallet", ({ accountId }) => {
      // Spending uses up the bonus first, then the recharged money, and what is left over becomes
      // debt. With 700 cents spent, the bonus is 0 and the recharge 1800, so "18.00" is available.
      // With 2600 spent, both are 0, the debt is 100 and "-1.00" is available.
      const spent = accounts.spent(accountId);
      const bonus = Math.max(BONUS_CENTS - spent, 0);
      const recharge = Math.max(RECHARGED_CENTS - Math.max(spent - BONUS_CENTS, 0), 0);
      const debt = Math.max(spent - BONUS_CENTS - RECHARGED_CENTS, 0);
      return success({
        account_id: accountId,
        currency: "EUR",
        balances: {
          available: money(recharge + bonus - debt),
          recharge: money(recharge),
          bonus: money(bonus),
          debt: money(debt),
          frozen: money(0),
        },
        as_of: new Date().toISOString(),
      });
    }),
    owned(
      "GET",
      "managed-key",
      ({ accountId }) => success(describeKey(accountId)),
      ({ accountId }) => success(describeKey(accountId, "disabled")),
    ),
    owned("POST", "managed-key/credential", ({ accountId }) => {
      const secret = accounts.renewKey(accountId);
      // Described only after the renewal, so that the generation belongs to the new secret.
      const key = describeKey(accountId);
      // The note names the generation but leaves the secret out, as events can be read back; only
      // the answer carries it.
      control.note("key-issued", { account: accountId, generation: key.generation });
      return success({ ...key, secret });
    }),
    owned("DELETE", "session", (session) => {
      // Takes the whole session, not just its token, so its refresh token stops working too.
      accounts.end(session);
      control.note("session-ended", { session: session.id });
      return { status: 204 };
    }),
    ...modelRoutes(accounts, control),
    ...Object.entries(PAGES).map(
      ([path, title]): Route => ({
        method: "GET",
        path,
        handle: () => accountPage(title, "<p>There is nothing to do here yet.</p>"),
      }),
    ),
  ];
}
