import { Socket } from "node:net";

type Written = (error?: Error | null) => void;

/**
 * A connection that keeps an answer which comes before everything is sent. A server that refuses a large upload hangs up without
 * reading it; the write that fails then would end the connection, with the answer still unread.
 */
export class PatientSocket extends Socket {
  override _write(chunk: unknown, encoding: BufferEncoding, written: Written): void {
    super._write(chunk, encoding, afterReading(written));
  }

  override _writev(chunks: { chunk: unknown; encoding: BufferEncoding }[], written: Written): void {
    super._writev?.(chunks, afterReading(written));
  }
}

/** Tells of a failure two turns later: what has arrived until then is read in between. */
function afterReading(written: Written): Written {
  return (error) => {
    if (error) setImmediate(() => setImmediate(() => written(error)));
    else written();
  };
}
