import type { HostContext } from "./page-target.ts";

/** What the host's script in a page keeps ready under a number: files that have a path, and bytes too many for a text. */

/** As much as the browser reads at once. */
const PIECE = 1024 * 1024;

/** The path of a file object; empty when it has none. */
export async function pathOf(context: HostContext, id: number): Promise<string> {
  try {
    return await withObject(context, id, async (objectId) => {
      return (await context.session.send("DOM.getFileInfo", { objectId })).path;
    });
  } catch {
    // The document has gone; nobody is waiting any more.
    return "";
  }
}

/** Fetches as many bytes as there is room for. */
export async function readBytes(context: HostContext, id: number, bytes: Uint8Array): Promise<void> {
  const { session } = context;
  await withObject(context, id, async (objectId) => {
    const { uuid } = await session.send("IO.resolveBlob", { objectId });
    const handle = `blob:${uuid}`;
    for (let offset = 0; offset < bytes.length; ) {
      const { data, base64Encoded } = await session.send("IO.read", { handle, offset, size: PIECE });
      const piece = Buffer.from(data, base64Encoded ? "base64" : "utf8");
      if (piece.length === 0) throw new Error("The browser has lost a page's data.");
      bytes.set(piece, offset);
      offset += piece.length;
    }
    await session.send("IO.close", { handle });
  });
}

async function withObject<T>(
  { session, id: contextId }: HostContext,
  id: number,
  use: (objectId: string) => Promise<T>,
): Promise<T> {
  const { result } = await session.send("Runtime.evaluate", { expression: `hostObject(${id})`, contextId });
  const { objectId = "" } = result;
  try {
    return await use(objectId);
  } finally {
    session.command("Runtime.releaseObject", { objectId });
  }
}
