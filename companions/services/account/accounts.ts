/**
 * Who has an account, and everything that was handed out for it. Only digests of tokens and keys are kept. One file holds it all,
 * replaced whole at every change.
 */
import { createHash, randomBytes, randomUUID } from "node:crypto";
import { readOptional, replaceFile } from "../../common/files.ts";

export interface Person {
  readonly id: string;
  readonly name: string;
  readonly maskedPhone: string;
}

export const PEOPLE: readonly Person[] = [
  { id: "account-ada", name: "Ada Marsh", maskedPhone: "•••• 4711" },
  { id: "account-ben", name: "Ben Reed", maskedPhone: "•••• 0815" },
];

export interface SignIn {
  readonly accountId: string;
  readonly installationId: string;
  /** How long an access token lasts. */
  readonly lifetimeSeconds: number;
}

export interface Session extends SignIn {
  readonly id: string;
  accessDigest: string;
  accessExpiresAt: number;
  refreshDigest: string;
  hasEnded: boolean;
}

/** What the token endpoint answers. */
export interface TokenReply {
  readonly token_type: "Bearer";
  readonly expires_in: number;
  readonly scope: string;
  readonly access_token: string;
  readonly refresh_token: string;
  readonly account_id: string;
  readonly session_id: string;
}

/** The key with which models are called; a new secret makes the older one worthless. */
export interface ManagedKey {
  readonly id: string;
  generation: number;
  digest: string;
}

interface Record {
  sessions: Session[];
  keys: { [accountId: string]: ManagedKey };
  /** In cents. */
  spent: { [accountId: string]: number };
  /** Which account asked for a video, and when. */
  videos: { [id: string]: { readonly accountId: string; readonly at: number } };
}

export const SCOPE =
  "profile.read wallet.read managed_key.read managed_key.obtain session.revoke offline_access";

const digest = (secret: string) => createHash("sha256").update(secret).digest("hex");
const random = () => randomBytes(32).toString("base64url");

export class Accounts {
  readonly #file: string;
  readonly #record: Record;

  constructor(file: string) {
    this.#file = file;
    const text = readOptional(file)?.toString("utf8");
    this.#record = text ? JSON.parse(text) : { sessions: [], keys: {}, spent: {}, videos: {} };
  }

  person(accountId: string): Person | null {
    return PEOPLE.find(({ id }) => id === accountId) ?? null;
  }

  /** An installation has one session: a new one ends the one before. */
  signIn(signIn: SignIn): TokenReply {
    for (const session of this.#record.sessions) {
      if (session.installationId === signIn.installationId) session.hasEnded = true;
    }
    const session: Session = {
      ...signIn,
      id: randomUUID(),
      accessDigest: "",
      accessExpiresAt: 0,
      refreshDigest: "",
      hasEnded: false,
    };
    this.#record.sessions.push(session);
    return this.#handOut(session);
  }

  /** Replaces both tokens of a session. Null when this one was replaced before, or the session has ended. */
  refresh(refreshToken: string): TokenReply | null {
    const session = this.#record.sessions.find(({ refreshDigest }) => refreshDigest === digest(refreshToken));
    return session && !session.hasEnded ? this.#handOut(session) : null;
  }

  #handOut(session: Session): TokenReply {
    const [access_token, refresh_token] = [`${session.id}.${random()}`, random()];
    session.accessDigest = digest(access_token);
    session.accessExpiresAt = Date.now() + session.lifetimeSeconds * 1_000;
    session.refreshDigest = digest(refresh_token);
    this.#save();
    return {
      token_type: "Bearer",
      expires_in: session.lifetimeSeconds,
      scope: SCOPE,
      access_token,
      refresh_token,
      account_id: session.accountId,
      session_id: session.id,
    };
  }

  /** The session behind an access token, or why there is none. */
  authenticate(accessToken: string): Session | string {
    const id = accessToken.split(".", 1)[0];
    const session = this.#record.sessions.find((one) => one.id === id);
    if (!session) return "ACCOUNT_TOKEN_INVALID";
    if (session.hasEnded) return "ACCOUNT_SESSION_REVOKED";
    const isCurrent = session.accessDigest === digest(accessToken) && session.accessExpiresAt > Date.now();
    return isCurrent ? session : "ACCOUNT_TOKEN_EXPIRED";
  }

  end(session: Session): void {
    session.hasEnded = true;
    this.#save();
  }

  key(accountId: string): ManagedKey {
    this.#record.keys[accountId] ??= { id: `key-${randomUUID()}`, generation: 0, digest: "" };
    return this.#record.keys[accountId];
  }

  renewKey(accountId: string): string {
    const key = this.key(accountId);
    const secret = `marsh_${random()}`;
    key.digest = digest(secret);
    key.generation++;
    this.#save();
    return secret;
  }

  /** The account that a key's secret belongs to. */
  keyOwner(secret: string): string | null {
    const found = Object.entries(this.#record.keys).find(([, key]) => key.digest === digest(secret));
    return found?.[0] ?? null;
  }

  spend(accountId: string, cents: number): void {
    this.#record.spent[accountId] = this.spent(accountId) + cents;
    this.#save();
  }

  spent(accountId: string): number {
    return this.#record.spent[accountId] ?? 0;
  }

  startVideo(accountId: string): string {
    const id = `video-${randomUUID()}`;
    this.#record.videos[id] = { accountId, at: Date.now() };
    this.#save();
    return id;
  }

  /** How long ago a video of this account was asked for, in milliseconds. */
  videoAge(accountId: string, id: string): number | null {
    const video = this.#record.videos[id];
    return video?.accountId === accountId ? Date.now() - video.at : null;
  }

  #save(): void {
    replaceFile(this.#file, JSON.stringify(this.#record));
  }
}
