import { connect, createServer } from "node:net";
import { join } from "node:path";
import type { DesktopProfilePaths, DesktopProfiles } from "../../core/profile-paths.ts";
import { desktopProfileFingerprint } from "../ownership/desktop-gateway-ownership.ts";

const GATEWAY_PORT_FIRST = 18791;
const GATEWAY_PORT_LAST = 18830;
const ANSWER_TIMEOUT_MS = 250;

/** The ports that gateways use, both ends included. They form a ring: after the last one comes the first. */
export interface GatewayPorts {
  readonly first: number;
  readonly last: number;
}

export interface GatewayLaunchInputsDeps {
  /** Read afresh at every use. */
  readonly environment: Readonly<Record<string, string | undefined>>;
  readonly profiles: Pick<DesktopProfiles, "userDataDir" | "active">;
  /** Another ring than the product's own, for applications that run beside each other in tests. */
  readonly gatewayPorts?: GatewayPorts | undefined;
  isPortBindable?(port: number): Promise<boolean>;
}

/** Chooses the port of each launch, and tells the child where to write its ownership record. */
export class GatewayLaunchInputs {
  readonly #deps: GatewayLaunchInputsDeps;
  readonly gatewayPorts: GatewayPorts;
  /** Where the next search begins. A start sequence sets it back, so that the Control UI keeps its origin. */
  gatewayPortCursor: number;

  constructor(deps: GatewayLaunchInputsDeps) {
    this.#deps = deps;
    this.gatewayPorts = deps.gatewayPorts ?? { first: GATEWAY_PORT_FIRST, last: GATEWAY_PORT_LAST };
    this.gatewayPortCursor = this.gatewayPorts.first;
  }

  explicitGatewayPort(): number | null {
    const text = this.#deps.environment.PELLOWMARSH_DESKTOP_GATEWAY_PORT?.trim() ?? "";
    const port = /^\d+$/.test(text) ? Number(text) : 0;
    return port > 0 ? port : null;
  }

  hasExplicitGatewayPort(): boolean {
    return this.explicitGatewayPort() !== null;
  }

  /**
   * A port that is free now. Another program may take it before the child binds it. The proof of the launch finds that out, and
   * the next search begins after this port.
   */
  async findGatewayPort(): Promise<number> {
    const explicit = this.explicitGatewayPort();
    if (explicit !== null) return explicit;
    const isBindable = this.#deps.isPortBindable ?? isPortBindable;
    const { first, last } = this.gatewayPorts;
    const count = last - first + 1;
    const start = Math.min(Math.max(this.gatewayPortCursor, first), last);
    for (let offset = 0; offset < count; offset += 1) {
      const port = first + ((start - first + offset) % count);
      if (!(await isBindable(port))) continue;
      this.gatewayPortCursor = this.nextGatewayPortAfter(port);
      return port;
    }
    throw new Error(`No free Pellowmarsh desktop gateway port found in ${first}-${last}.`);
  }

  nextGatewayPortAfter(port: number): number {
    const { first, last } = this.gatewayPorts;
    return port >= last ? first : port + 1;
  }

  /** Outside the profile's home, so that process control creates nothing in it. The gateway makes the directory. */
  desktopGatewayOwnershipDir(profile: DesktopProfilePaths = this.#deps.profiles.active): string {
    const fingerprint = desktopProfileFingerprint(profile.home);
    return join(this.#deps.profiles.userDataDir, "gateway-ownership", fingerprint);
  }
}

/** Whether a listener could be bound on this machine's own address now. */
export async function isPortBindable(port: number): Promise<boolean> {
  // Outside Linux a bind can succeed beside a listener on all addresses, which would then share our connections.
  return (await canBind(port)) && !(await isAnswered(port));
}

function canBind(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const server = createServer();
    server.once("error", () => resolve(false));
    try {
      server.listen({ host: "127.0.0.1", port, exclusive: true }, () => server.close(() => resolve(true)));
    } catch {
      resolve(false);
    }
  });
}

function isAnswered(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ host: "127.0.0.1", port, timeout: ANSWER_TIMEOUT_MS });
    const settle = (answered: boolean) => {
      socket.destroy();
      resolve(answered);
    };
    socket.once("connect", () => settle(true));
    socket.once("timeout", () => settle(false));
    socket.once("error", () => settle(false));
  });
}
