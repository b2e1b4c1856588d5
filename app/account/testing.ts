import { mkdtempSync, readFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Control } from "../../companions/common/control.ts";
import { findRoute } from "../../companions/common/http.ts";
import { accountRoutes } from "../../companions/services/account/account.ts";
import { FakeClock } from "../../hosts/memory/fake-clock.ts";
import type { DesktopAccountState } from "./account-state.ts";
import { CindervaultAccount, type CindervaultAccountOptions } from "./cindervault-account.ts";
import { close } from "./maintenance-pause.ts";
import { LOCAL_ACCOUNT_FILE, LocalAccountSecrets } from "./record/local-account-secrets.ts";
import { parseSavedAccount, type SavedAccount } from "./record/saved-account.ts";
import type { SendServiceRequest, ServiceReply } from "./service/service-transport.ts";
import { login } from "./sign-in/sign-in.ts";

const ORIGIN = "https://account.test";
const API = "/api/v1/integrations/pellowmarsh/";

/** The account service of the companions, without a network in between. */
class TestService {
  /** What was asked, as "GET account". */
  readonly asked: string[] = [];
  /** Change a reply on its way back. The service has already done what was asked. */
  readonly #rules = new Map<string, (answer: ServiceReply) => ServiceReply | Promise<ServiceReply>>();
  /** Requests get lost before they arrive. */
  isUnreachable = false;
  readonly #routes;

  constructor(folder: string) {
    this.#routes = accountRoutes(join(folder, "accounts.json"), new Control("account", {}));
  }

  /** Changes every reply to this request, until there is another rule for it. */
  answer(what: string, reply: (answer: ServiceReply) => ServiceReply | Promise<ServiceReply>): void {
    this.#rules.set(what, reply);
  }

  refuse(what: string, error: string, status = 400): void {
    this.answer(what, () => ({ status, body: JSON.stringify({ error }) }));
  }

  /** Changes the data of a reply. */
  change(what: string, data: object): void {
    this.answer(what, ({ status, body }) => {
      const reply = JSON.parse(body);
      return { status, body: JSON.stringify({ ...reply, data: { ...reply.data, ...data } }) };
    });
  }

  heal(): void {
    this.#rules.clear();
  }

  /** Keeps back the replies from now on. */
  hold(what: string): Gate {
    const gate = new Gate();
    this.answer(what, async (answer) => {
      await gate.pass();
      return answer;
    });
    return gate;
  }

  readonly send: SendServiceRequest = async ({ method, url, headers, body, signal, sending }) => {
    const aborted = new Promise<never>((_, reject) => {
      signal.addEventListener("abort", () => reject(new Error("aborted")));
      if (signal.aborted) reject(new Error("aborted"));
    });
    if (this.isUnreachable) return aborted;
    sending();
    return Promise.race([aborted, this.#reply(method, new URL(url), headers, body)]);
  };

  async #reply(
    method: string,
    url: URL,
    headers: Readonly<Record<string, string>>,
    body = "",
  ): Promise<ServiceReply> {
    const what = `${method} ${url.pathname.replace(API, "")}`;
    this.asked.push(what);
    const found = findRoute(this.#routes, method, url.pathname);
    if (!found) throw new Error(`The service has no ${what}.`);
    const answer = await found.route.handle({
      method,
      url,
      headers: Object.fromEntries(
        Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]),
      ),
      parts: found.parts,
      body: async () => Buffer.from(body),
      json: async () => JSON.parse(body),
    });
    const reply = { status: answer.status, body: String(answer.body ?? "") };
    return (await this.#rules.get(what)?.(reply)) ?? reply;
  }

  /** Where the browser goes next when the user decides. */
  async decide(authorization: string, decision: "allow" | "deny"): Promise<string> {
    const url = new URL(authorization);
    const form = new URLSearchParams(url.search);
    form.set("account", "account-ada");
    form.set("decision", decision);
    const found = findRoute(this.#routes, "POST", url.pathname);
    const answer = await found?.route.handle({
      method: "POST",
      url,
      headers: {},
      parts: [],
      body: async () => Buffer.from(form.toString()),
      json: async () => undefined,
    });
    return String(answer?.headers?.location);
  }
}

/** A point in the code under test, which waits there until the test lets it go on. */
export class Gate {
  readonly reached: Promise<void>;
  readonly #released: Promise<void>;
  #reach = () => {};
  #release: (failure?: Error) => void = () => {};

  constructor() {
    this.reached = new Promise((resolve) => {
      this.#reach = resolve;
    });
    this.#released = new Promise((resolve, reject) => {
      this.#release = (failure) => (failure ? reject(failure) : resolve());
    });
    this.#released.catch(() => {});
  }

  readonly pass = (): Promise<void> => {
    this.#reach();
    return this.#released;
  };

  release(failure?: Error): void {
    this.#release(failure);
  }
}

/** An account on a disk of its own, which outlives restarts. */
export class TestAccount {
  readonly folder = mkdtempSync(join(tmpdir(), "account-"));
  readonly directory = join(this.folder, "account");
  readonly clock = new FakeClock(Date.now());
  readonly service = new TestService(this.folder);
  readonly states: DesktopAccountState[] = [];
  /** What the browser was sent to. */
  readonly opened: string[] = [];
  invalidations = 0;
  /** From now on no record can be saved. */
  isDiskFull = false;
  /** Runs when a write's turn comes, and may hold it or let it fail. */
  beforeWrite: () => void | Promise<void> = () => {};
  account: CindervaultAccount;
  readonly #changes: Partial<CindervaultAccountOptions>;

  constructor(changes: Partial<CindervaultAccountOptions> = {}) {
    this.#changes = changes;
    this.account = this.restart();
  }

  /** As after a crash: the earlier account is just left, not closed. */
  restart(): CindervaultAccount {
    const secrets = new LocalAccountSecrets(this.directory, process.platform);
    const encrypt = secrets.encrypt.bind(secrets);
    secrets.encrypt = (text) => {
      if (this.isDiskFull) throw new Error("ENOSPC");
      return encrypt(text);
    };
    this.account = new CindervaultAccount({
      directory: this.directory,
      secrets,
      origin: ORIGIN,
      clock: this.clock,
      lastRevision: 0,
      sendRequest: this.service.send,
      describeDevice: () => null,
      openExternal: async (address) => void this.opened.push(address),
      openAppViaProtocol: false,
      onOpenDesktop: async () => {},
      onState: (state) => void this.states.push(state),
      onInvalidate: () => {
        this.invalidations++;
      },
      ...this.#changes,
    });
    const { record } = this.account;
    const queueWrite = record.queueWrite.bind(record);
    record.queueWrite = (write) =>
      queueWrite(async () => {
        await this.beforeWrite();
        await write();
      });
    return this.account;
  }

  /** What a new start would read. */
  get saved(): SavedAccount {
    const envelope = readFileSync(join(this.directory, LOCAL_ACCOUNT_FILE), "utf8");
    return parseSavedAccount(new LocalAccountSecrets(this.directory, process.platform).decrypt(envelope));
  }

  /** The user answers in the browser, which then comes back to the application. */
  async answer(decision: "allow" | "deny" = "allow"): Promise<Response> {
    const callback = await this.service.decide(this.opened.at(-1) ?? "", decision);
    return fetch(callback, { redirect: "manual" });
  }

  async signIn(): Promise<void> {
    await login(this.account);
    await this.answer();
    await this.account.flights.completion.settled();
  }

  async clear(): Promise<void> {
    this.service.heal();
    this.beforeWrite = () => {};
    await close(this.account).catch(() => {});
    await rm(this.folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
  }
}
