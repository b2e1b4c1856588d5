/*
 * Runs the file handlers for tests against an in-memory platform and a fake clock, but with a real
 * temporary folder and a real HTTP server on the loopback address. The constructor wires the
 * handlers, yet the snapshot has no HTTP address until the server listens, so a test awaits the
 * start before it calls an operation that needs the gateway. The answer, the trust flag and the
 * snapshot are looked up at the moment of use, so a test may replace them between calls or while
 * one is waiting. At the end the server and the folder must be released.
 */
import type { ChildProcess } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, readdirSync, realpathSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { FakeClock } from "../../hosts/memory/fake-clock.ts";
import { createMemoryPlatform } from "../../hosts/memory/host.ts";
import { createGround } from "../core/ground.ts";
import type { DesktopGatewayConnectionSnapshot } from "../gateway/gateway-state.ts";
import { createFiles } from "./files.ts";

type FileHandlers = ReturnType<typeof createFiles>["handlers"];

/**
 * The instance id equals the one in the initial snapshot below; a test that changes the snapshot's
 * id makes this talk belong to an earlier launch.
 */
export const TALK = { gatewayInstanceId: "launch", sessionKey: "main", sessionId: "s", sessionEpoch: 0 };

export const sha256 = (data: string | Uint8Array) => createHash("sha256").update(data).digest("hex");

/** The room of the files on a desktop in memory, with a real disk, and a gateway that answers as a test wants. */
export class TestFiles {
  /**
   * The temporary directory can itself be a symbolic link, as on macOS. Resolving it first keeps
   * paths built here equal to paths that were resolved elsewhere.
   */
  readonly folder = realpathSync(mkdtempSync(join(tmpdir(), "files-")));
  readonly clock = new FakeClock();
  readonly host = createMemoryPlatform({ userDataDir: this.folder });
  readonly window = this.host.windows.createWindow({
    size: { width: 800, height: 600 },
    page: { devTools: false, dialogs: "on", spellCheck: false },
  });
  /** The addresses that were asked for. */
  readonly asked: string[] = [];
  answer: (request: IncomingMessage, response: ServerResponse) => void = (_, response) => response.end("{}");
  /** Whether the page still shows the Control UI. */
  isTrusted = true;
  /** A test changes it as a new launch of the gateway would. */
  snapshot: DesktopGatewayConnectionSnapshot = {
    schemaVersion: 1,
    revision: 1,
    status: "ready",
    instanceId: "launch",
    profileFingerprint: "profile",
    httpUrl: null,
    wsUrl: null,
    authToken: "token",
    error: null,
    sandboxUpgrade: null,
  };
  /**
   * The path and query are noted before the answer runs, so a request that is never answered is
   * listed too.
   */
  readonly #server = createServer((request, response) => {
    this.asked.push(request.url ?? "");
    this.answer(request, response);
  });
  readonly #ground = createGround(this.host.application, { clock: this.clock, environment: {} });
  readonly #handlers: FileHandlers;

  constructor() {
    // An empty object is enough, because the child serves only as the identity under which the
    // WeakMap finds its context.
    const child = {} as ChildProcess;
    const context = { nonce: "nonce", ownershipDir: "", profileFingerprint: "profile", port: 1 };
    this.#handlers = createFiles(this.#ground, this.host, {
      gateway: {
        children: { current: child, ownershipContexts: new WeakMap([[child, context]]) },
        connection: {
          gatewayConnectionRevision: 1,
          desktopGatewayConnectionSnapshot: () => this.snapshot,
        },
      },
      currentMainWindow: () => this.window,
    }).handlers;
  }

  async start(): Promise<this> {
    // Port 0 lets the system pick a free port, so test files that run in parallel do not collide.
    await once(this.#server.listen(0, "127.0.0.1"), "listening");
    const { port } = this.#server.address() as AddressInfo;
    this.snapshot = { ...this.snapshot, httpUrl: `http://127.0.0.1:${port}` };
    return this;
  }

  /** The page calls an operation; the bridge's table has read its arguments. */
  async call<T = unknown>(operation: keyof FileHandlers, ...passed: readonly unknown[]): Promise<T> {
    const { page } = this.window;
    const call = { sender: { page, frame: page.topFrame }, isStillTrusted: () => this.isTrusted };
    const handle = this.#handlers[operation] as (...all: readonly unknown[]) => unknown;
    return (await handle(call, ...passed)) as T;
  }

  /** The user quits the application. */
  async quit(): Promise<void> {
    const time = { signal: new AbortController().signal, gatewaysSettled: Promise.resolve() };
    // The rooms drain side by side, and one that rejects keeps the application from leaving. The
    // signal never aborts, and the gateways count as settled already.
    await Promise.all(this.#ground.leaving.rooms.map((room) => room.drain?.(time)));
    this.leave();
  }

  /** The application ends, and waits for nobody. */
  leave(): void {
    this.#ground.leaving.leave();
  }

  write(name: string, data: string | Uint8Array): string {
    const path = join(this.folder, name);
    writeFileSync(path, data);
    return path;
  }

  /** What lies in the folder, hidden files too. */
  get names(): readonly string[] {
    return readdirSync(this.folder).sort();
  }

  async end(): Promise<void> {
    // Closing the server alone would leave a request open that a test never answered.
    this.#server.closeAllConnections();
    this.#server.close();
    await rm(this.folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
  }
}
