/**
 * The user's account, as the desktop lends it to this gateway: a state to read, and model routes that take the lease from
 * there. Neither the account's tokens nor its key ever come here.
 */
import { Readable } from "node:stream";
import type { Control } from "../../common/control.ts";
import { type Answer, json, type Route, record } from "../../common/http.ts";

const WATCH_MS = 3_000;
const MODEL = "marsh-small";

interface AccountState {
  readonly source: unknown;
  /** Whether the account that is signed in is the one that was chosen. Another account must not pay. */
  readonly isChosen: boolean;
  readonly ready: boolean;
  readonly credential: string;
  readonly mediaSources: unknown;
}

const refusal = (status: number, code: string, error: string): Answer => json({ error, code }, status);
const UNAVAILABLE = refusal(503, "ACCOUNT_MODEL_UNAVAILABLE", "The account can't be used for models now.");

export class AccountClient {
  readonly #url: string;
  readonly #token: string;
  readonly #control: Control;
  /** Set once the desktop has gone: another program may have its port, and must not get the token. */
  hasEnded = false;
  /** What was noted last. */
  #known = "";

  /** Null for a gateway that was lent no account. */
  static from(environment: NodeJS.ProcessEnv, control: Control): AccountClient | null {
    const { PELLOWMARSH_DESKTOP_ACCOUNT_URL: url, PELLOWMARSH_DESKTOP_ACCOUNT_TOKEN: token } = environment;
    return url && token ? new AccountClient(url, token, control) : null;
  }

  private constructor(url: string, token: string, control: Control) {
    this.#url = url;
    this.#token = token;
    this.#control = control;
  }

  /** Follows the user's choices until this process ends, also while it drains. */
  watch(): void {
    const look = async () => {
      const state = await this.#state();
      const { source = null, ready = false, mediaSources = null } = state ?? {};
      const applied = { source, ready, mediaSources };
      if (JSON.stringify(applied) !== this.#known) this.#control.note("account-state", applied);
      this.#known = JSON.stringify(applied);
      setTimeout(look, WATCH_MS).unref();
    };
    void look();
  }

  /** Null while the desktop doesn't answer. */
  async #state(): Promise<AccountState | null> {
    if (this.hasEnded) return null;
    const headers = { authorization: `Bearer ${this.#token}` };
    const state = await fetch(`${this.#url}/state`, { headers }).then(
      async (response) => (response.ok ? record(await response.json()) : null),
      () => null,
    );
    if (!state || typeof state.credential !== "string") return null;
    const { accountId, selectedAccountId, source, ready, credential, mediaSources } = state;
    const isChosen = typeof accountId === "string" && accountId === selectedAccountId;
    return { source, isChosen, ready: ready === true, credential, mediaSources };
  }

  /** Asks a model, and answers its words as they come. */
  async ask(question: string, model: string): Promise<Answer> {
    let lease = "";
    // A lease can end at any time; the state then has a new one. Nothing that may have reached a model is sent again.
    for (;;) {
      const state = await this.#state();
      if (state?.source === "manual") {
        return refusal(
          409,
          "SOURCE_MANUAL",
          "The user's own provider is chosen, and this gateway asks none.",
        );
      }
      if (!state?.ready || !state.isChosen || state.credential === lease) return UNAVAILABLE;
      lease = state.credential;
      const response = await fetch(`${this.#url}/v1/chat/completions`, {
        method: "POST",
        headers: { authorization: `Bearer ${lease}`, "content-type": "application/json" },
        body: JSON.stringify({ model, stream: true, messages: [{ role: "user", content: question }] }),
      });
      if (response.ok && response.body) {
        const headers = { "content-type": "text/plain; charset=utf-8" };
        return { status: 200, headers, body: Readable.from(words(response.body)) };
      }
      const { error } = record(await response.json().catch(() => null)) ?? {};
      const code = String(record(error)?.code ?? "MODEL_FAILED");
      if (code !== "ACCOUNT_MODEL_UNAVAILABLE") return refusal(502, code, "The model did not answer.");
    }
  }
}

/** The words in a stream of events. */
async function* words(body: AsyncIterable<Uint8Array>) {
  const decoder = new TextDecoder();
  let rest = "";
  for await (const chunk of body) {
    const events = (rest + decoder.decode(chunk, { stream: true })).split("\n\n");
    rest = events.pop() ?? "";
    for (const event of events) {
      const text = event.replace(/^data: /, "");
      if (text === "[DONE]") return;
      const { choices } = JSON.parse(text);
      yield String(choices?.[0]?.delta?.content ?? "");
    }
  }
  throw new Error("The answer breaks off.");
}

export function askRoute(account: AccountClient | null): Route {
  return {
    method: "POST",
    path: "/api/companion/ask",
    async handle(call) {
      const { question, model = MODEL } = record(await call.json()) ?? {};
      if (typeof question !== "string" || typeof model !== "string") {
        return refusal(400, "INVALID_REQUEST", "A question is missing.");
      }
      return (await account?.ask(question, model)) ?? UNAVAILABLE;
    },
  };
}
