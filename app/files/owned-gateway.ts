import type { GatewayChildren } from "../gateway/gateway-children.ts";
import type { GatewayConnection } from "../gateway/gateway-connection.ts";

/** What the room knows of the gateway. */
export interface OwnedGateway {
  readonly children: Pick<GatewayChildren, "current" | "ownershipContexts">;
  readonly connection: Pick<
    GatewayConnection,
    "desktopGatewayConnectionSnapshot" | "gatewayConnectionRevision"
  >;
}

/** One launch of our own gateway. After every wait, ask for it again, and stop when it is another one. */
export interface OwnedGatewayConnection {
  readonly instanceId: string;
  readonly profile: string;
  readonly url: string;
  readonly authToken: string;
  /** Keys every signature that the gateway checks. */
  readonly nonce: string;
}

/** Null unless the gateway is our own child and ready, and the application stays. */
export function ownedGatewayConnection({
  children,
  connection,
}: OwnedGateway): OwnedGatewayConnection | null {
  const snapshot = connection.desktopGatewayConnectionSnapshot();
  const { instanceId, profileFingerprint: profile, httpUrl: url, authToken } = snapshot;
  const nonce = children.current && children.ownershipContexts.get(children.current)?.nonce;
  return instanceId && url && authToken && nonce ? { instanceId, profile, url, authToken, nonce } : null;
}

/** Whether both agree in these fields. */
export function isSameConnection(
  one: OwnedGatewayConnection,
  other: OwnedGatewayConnection | null,
  fields: readonly (keyof OwnedGatewayConnection)[],
): other is OwnedGatewayConnection {
  return other !== null && fields.every((field) => one[field] === other[field]);
}

/** Whether the address is an origin of this computer and nothing more, so that every path may be resolved against it. */
export function isLoopback({ url }: OwnedGatewayConnection): boolean {
  if (!URL.canParse(url)) return false;
  const { href, hostname, origin, protocol } = new URL(url);
  return (
    protocol === "http:" && ["127.0.0.1", "localhost", "[::1]"].includes(hostname) && href === `${origin}/`
  );
}

/** What proves to the gateway who asks, and for which conversation. */
export function gatewayHeaders({ authToken }: OwnedGatewayConnection, sessionKey: string) {
  return { authorization: `Bearer ${authToken}`, "x-pellowmarsh-session-key": sessionKey };
}

/** Reads an answer of at most `limit` bytes. Fails when it is longer, and drops the rest. */
export async function readBody(
  body: NonNullable<Response["body"]>,
  limit: number,
  tooLarge: string,
): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body) {
    size += chunk.length;
    if (size > limit) throw new Error(tooLarge);
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
