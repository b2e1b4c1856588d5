import type { Clock } from "../../core/clock.ts";
import { parseJson } from "../../profile/parse-json.ts";
import { AccountError } from "../account-error.ts";
import type { AccountTokens } from "../record/saved-account.ts";
import { invalidResponse, requiredId, requiredRecord, requiredText } from "../response-checks.ts";
import type { AccountDeviceDescription } from "./device-description.ts";
import type { SendServiceRequest, ServiceReply } from "./service-transport.ts";

export const CLIENT = "pellowmarsh-desktop";
export const SCOPES =
  "profile.read wallet.read managed_key.read managed_key.obtain session.revoke offline_access";
export const API = "/api/v1/integrations/pellowmarsh/";
const TOKEN_PATH = "/api/oauth/token";
const REQUEST_TIMEOUT_MS = 20_000;
const LONGEST_LIFETIME_S = 86_400;

export interface AccountRequest {
  readonly method?: string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: string;
  /** Only the status counts. */
  readonly ignoresBody?: boolean;
}

export interface ServiceRequestsDeps {
  readonly clock: Clock;
  readonly sendRequest: SendServiceRequest;
  /** Null when the computer has no name to send. */
  describeDevice(): AccountDeviceDescription | null;
}

/** Every call to the account service passes here, but those for models. */
export class ServiceRequests {
  readonly origin: string;
  readonly #deps: ServiceRequestsDeps;
  readonly #end = new AbortController();

  constructor(origin: string, deps: ServiceRequestsDeps) {
    this.origin = origin;
    this.#deps = deps;
  }

  /** Drops all requests but one: tokens that may be on their way have to arrive, because the old ones are spent by then. */
  end(): void {
    this.#end.abort();
  }

  async send(
    path: string,
    { method = "GET", headers = {}, body, ignoresBody = false }: AccountRequest = {},
  ): Promise<ServiceReply> {
    const { clock, sendRequest } = this.#deps;
    const closed = this.#end.signal;
    const end = new AbortController();
    let isKept = false;
    const drop = () => {
      if (!isKept) end.abort();
    };
    const cancelTimeout = clock.after(REQUEST_TIMEOUT_MS, () => end.abort());
    closed.addEventListener("abort", drop);
    try {
      if (closed.aborted) throw new AccountError("ACCOUNT_CLOSING");
      const reply = await sendRequest({
        method,
        url: this.origin + path,
        headers,
        body,
        ignoresBody,
        signal: end.signal,
        sending: () => {
          isKept = path === TOKEN_PATH;
        },
      });
      if (reply.status >= 300 && reply.status < 400) throw new Error("The account service redirects.");
      return reply;
    } catch {
      throw new AccountError(closed.aborted && !isKept ? "ACCOUNT_CLOSING" : "ACCOUNT_NETWORK_UNAVAILABLE");
    } finally {
      cancelTimeout();
      closed.removeEventListener("abort", drop);
    }
  }

  /** Answers the service's data, or fails with the code that it gives. */
  async json(path: string, request?: AccountRequest): Promise<Readonly<Record<string, unknown>>> {
    const { status, body } = await this.send(path, request);
    if (status === 204) return {};
    const reply = parseReply(body);
    if (status < 200 || status > 299) {
      const code = typeof reply.error === "string" ? reply.error : reply.code;
      const isCode = typeof code === "string" && /^[A-Za-z][A-Za-z0-9_]{0,95}$/.test(code);
      throw new AccountError(isCode ? code : `ACCOUNT_HTTP_${status}`);
    }
    if (path === TOKEN_PATH) return reply;
    if (reply.code !== 0) throw invalidResponse();
    return requiredRecord(reply.data);
  }

  /** Gets tokens for a code, or new ones for old ones. */
  async exchange(grant: Readonly<Record<string, string>>): Promise<AccountTokens> {
    const device = this.#deps.describeDevice();
    const reply = await this.json(TOKEN_PATH, {
      method: "POST",
      headers: {
        "Content-Type": "application/x-www-form-urlencoded",
        ...(device && { "X-Cindervault-Device-Name": device.name, "X-Cindervault-Device-OS": device.os }),
      },
      body: new URLSearchParams({ client_id: CLIENT, ...grant }).toString(),
    });
    const { client_id: client, expires_in: lifetime, token_type: type } = reply;
    const isForUs = client === undefined || client === "" || client === CLIENT;
    const isLifetime = typeof lifetime === "number" && lifetime > 0 && lifetime <= LONGEST_LIFETIME_S;
    if (type !== "Bearer" || !isForUs || !isLifetime) throw invalidResponse();
    const scopes = requiredText(reply.scope).split(" ");
    if (!SCOPES.split(" ").every((scope) => scopes.includes(scope)))
      throw new AccountError("INSUFFICIENT_SCOPE");
    return {
      accessToken: requiredText(reply.access_token),
      refreshToken: requiredText(reply.refresh_token),
      expiresAt: this.#deps.clock.wall() + lifetime * 1000,
      accountId: requiredId(reply.account_id),
      sessionId: requiredId(reply.session_id),
    };
  }
}

function parseReply(body: string): Readonly<Record<string, unknown>> {
  let value: unknown;
  try {
    value = parseJson(body);
  } catch {
    throw invalidResponse();
  }
  return requiredRecord(value);
}
