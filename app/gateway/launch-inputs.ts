import { connect, createServer } from "node:net";
import { join } from "node:path";
import type { DesktopProfilePaths, DesktopProfiles } from "../core/profile-paths.ts";
import { desktopProfileFingerprint } from "./ownership-record.ts";

export const GATEWAY_PORT_FIRST = 18791;
export const GATEWAY_PORT_LAST = 18830;
const PORT_COUNT = GATEWAY_PORT_LAST - GATEWAY_PORT_FIRST + 1;
const ANSWER_TIMEOUT_MS = 250;

export interface GatewayLaunchInputsDeps {
  /** Read afresh at every use. */
  readonly environment: Readonly<Record<string, string | undefined>>;
  readonly profiles: Pick<DesktopProfiles, "userDataDir" | "active">;
  isPortBindable?(port: number): Promise<boolean>;
}

/** Chooses the port of each launch, and tells the child where to write its ownership record. */
export class GatewayLaunchInputs {
  readonly #deps: GatewayLaunchInputsDeps;
  /** Where the next search begins. A start sequence sets it back, so that the Control UI keeps its origin. */
  gatewayPortCursor = GATEWAY_PORT_FIRST;

  constructor(deps: GatewayLaunchInputsDeps) {
    this.#deps = deps;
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
   * A port that is free now. Somebody else may take it before the child binds it: the proof of the launch finds that
   * out, and the next search begins after it.
   */
  async findGatewayPort(): Promise<number> {
    const explicit = this.explicitGatewayPort();
    if (explicit !== null) return explicit;
    const isBindable = this.#deps.isPortBindable ?? isPortBindable;
    const start = Math.min(Math.max(this.gatewayPortCursor, GATEWAY_PORT_FIRST), GATEWAY_PORT_LAST);
    for (let offset = 0; offset < PORT_COUNT; offset += 1) {
      const port = GATEWAY_PORT_FIRST + ((start - GATEWAY_PORT_FIRST + offset) % PORT_COUNT);
      if (!(await isBindable(port))) continue;
      this.gatewayPortCursor = nextGatewayPortAfter(port);
      return port;
    }
    throw new Error(
      `No free Pellowmarsh desktop gateway port found in ${GATEWAY_PORT_FIRST}-${GATEWAY_PORT_LAST}.`,
    );
  }

  /** Outside the profile's home, so that process control creates nothing in it. The gateway makes the directory. */
  desktopGatewayOwnershipDir(profile: DesktopProfilePaths = this.#deps.profiles.active): string {
    const fingerprint = desktopProfileFingerprint(profile.home);
    return join(this.#deps.profiles.userDataDir, "gateway-ownership", fingerprint);
  }
}

export function nextGatewayPortAfter(port: number): number {
  return port >= GATEWAY_PORT_LAST ? GATEWAY_PORT_FIRST : port + 1;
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
