import { Readable } from "node:stream";
import type { ReadableStream as NodeWebStream } from "node:stream/web";

const BUFFERED_BYTES = 256 * 1024;

/** A response body that reads on only as fast as the page takes it, and destroys its source when the page gives up. */
export function streamBody(source: Readable): ReadableStream<Uint8Array> {
  const strategy = new ByteLengthQueuingStrategy({ highWaterMark: BUFFERED_BYTES });
  const stream: NodeWebStream = Readable.toWeb(source, { strategy });
  return stream as ReadableStream<Uint8Array>;
}
