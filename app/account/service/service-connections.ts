import { once } from "node:events";
import { request as requestHttp } from "node:http";
import { Agent, type AgentOptions, request as requestHttps } from "node:https";
import { isIP, type Socket } from "node:net";
import { type ConnectionOptions, connect, createSecureContext, type SecureContext } from "node:tls";
import { Worker } from "node:worker_threads";
import type { Application } from "../../platform/application.ts";

/** The limit for each way to the server, until it is ready for a request. */
const CONNECTING_MS = 10_000;
/** Long enough for a first packet that is lost, and sent again after a second. */
const PATIENCE_MS = 2_000;
const UNKNOWN_AUTHORITY = /^(UNABLE_TO|SELF_SIGNED|DEPTH_ZERO)_/;

interface Server extends ConnectionOptions {
  readonly host: string;
  readonly port: number;
  readonly autoSelectFamilyAttemptTimeout?: number;
}

/**
 * Connects to the account service where Node.js alone can't, and a browser can: through a proxy, on a slow line, and where a
 * company or a virus scanner looks into connections. Whatever it tries, no request has been sent yet. The engine could do all
 * that, but may send a request twice.
 */
export class ServiceConnections {
  readonly #application: Pick<Application, "proxiesTo">;
  readonly #readAuthorities: () => Promise<string[]>;
  /** The way that has worked last. It is tried first. */
  #proxy: string | null | undefined;
  /** Null until Node.js' own list of authorities has not been enough. */
  #trust: Promise<SecureContext | null> | null = null;

  constructor(application: Pick<Application, "proxiesTo">, readAuthorities = readSystemAuthorities) {
    this.#application = application;
    this.#readAuthorities = readAuthorities;
  }

  agent(options?: AgentOptions): Agent {
    const agent = new Agent(options);
    agent.createConnection = (server, done) => {
      this.#connect(server as Server).then((socket) => done?.(null, socket), done as (error: Error) => void);
      // The answer comes by the callback.
      return null;
    };
    return agent;
  }

  async #connect(server: Server): Promise<Socket> {
    const proxies = await this.#application.proxiesTo(`https://${placeOf(server)}/`);
    const hasWorked = (proxy: string | null) => Number(proxy === this.#proxy);
    let failure: unknown;
    for (const proxy of [...proxies].sort((one, other) => hasWorked(other) - hasWorked(one))) {
      try {
        const socket = await this.#connectBy(proxy, server);
        this.#proxy = proxy;
        return socket;
      } catch (error) {
        failure ??= error;
      }
    }
    throw failure;
  }

  async #connectBy(proxy: string | null, server: Server): Promise<Socket> {
    const trust = await this.#trust;
    try {
      return await open(proxy, trust ? { ...server, secureContext: trust } : server);
    } catch (error) {
      // Node.js gives each of a server's addresses a quarter of a second.
      if (error instanceof AggregateError && !server.autoSelectFamilyAttemptTimeout) {
        return this.#connectBy(proxy, { ...server, autoSelectFamilyAttemptTimeout: PATIENCE_MS });
      }
      const { code = "" } = error as NodeJS.ErrnoException;
      if (trust || !UNKNOWN_AUTHORITY.test(code)) throw error;
      this.#trust ??= this.#readAuthorities()
        .then((ca) => createSecureContext({ ca }))
        .catch(() => null);
      if (!(await this.#trust)) throw error;
      return this.#connectBy(proxy, server);
    }
  }
}

async function open(proxy: string | null, server: Server): Promise<Socket> {
  const signal = AbortSignal.timeout(CONNECTING_MS);
  const socket = connect(
    proxy === null ? server : { ...server, socket: await tunnel(proxy, server, signal) },
  );
  try {
    await once(socket, "secureConnect", { signal });
    return socket;
  } catch (error) {
    socket.destroy();
    throw error;
  }
}

async function tunnel(proxy: string, server: Server, signal: AbortSignal): Promise<Socket> {
  const { secureContext, autoSelectFamilyAttemptTimeout } = server;
  const path = placeOf(server);
  const { hostname } = new URL(proxy);
  // Without this, Node.js would take the name from the header, and an encrypted proxy would have to prove that it is the server.
  const servername = isIP(hostname) ? "" : hostname;
  const options = { agent: false, signal, servername, secureContext, autoSelectFamilyAttemptTimeout };
  const request = proxy.startsWith("https:") ? requestHttps : requestHttp;
  const question = request(proxy, { ...options, method: "CONNECT", path, headers: { Host: path } });
  question.end();
  const [{ statusCode }, socket] = await once(question, "connect");
  if (statusCode === 200) return socket;
  socket.destroy();
  throw new Error(`The proxy ${proxy} answers ${statusCode}.`);
}

function placeOf({ host, port }: Server): string {
  return `${host.includes(":") ? `[${host}]` : host}:${port}`;
}

/** In a thread of its own: macOS judges each certificate anew, which can take long. */
async function readSystemAuthorities(): Promise<string[]> {
  const program = `
    const { getCACertificates } = require("node:tls");
    const authorities = [...getCACertificates(), ...getCACertificates("system")];
    require("node:worker_threads").parentPort.postMessage(authorities);
  `;
  const reader = new Worker(program, { eval: true });
  reader.unref();
  const [authorities] = await once(reader, "message");
  return authorities;
}
