/** The server's side of a WebSocket: text messages in and out, pings answered, anything malformed closed. */
import { createHash } from "node:crypto";
import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";

/**
 * In bytes, and checked twice: for the length that one frame announces, and for the sum of a
 * message's parts.
 */
const MESSAGE_LIMIT = 1024 * 1024;
/**
 * Fixed by the WebSocket standard. The client computes the same hash and drops the connection if
 * the proof differs.
 */
const HANDSHAKE_SALT = "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";

const TEXT = 1;
const CLOSE = 8;
const PING = 9;
const PONG = 10;

interface Frame {
  readonly isLast: boolean;
  readonly code: number;
  readonly payload: Buffer;
  /**
   * The frame's whole length on the wire, with header and mask, by which the reader moves on. A
   * masked "Hi" has 2 + 4 + 2 = 8 bytes.
   */
  readonly size: number;
}

/** The first whole frame in the buffer; null when more has to come. Fails on what no client may send. */
function readFrame(buffer: Buffer): Frame | null {
  if (buffer.length < 2) return null;
  const [first = 0, second = 0] = buffer;
  // The three bits of 0x70 belong to extensions, and the handshake agrees on none. The high bit of
  // the second byte says that the payload is masked, which a client must do.
  if (first & 0x70 || !(second & 0x80)) throw new Error("malformed frame");
  let length = second & 0x7f;
  let at = 2;
  // Lengths up to 125 stand in the second byte itself; 126 and 127 say that the real one follows
  // in 2 or 8 bytes.
  if (length === 126) {
    if (buffer.length < 4) return null;
    length = buffer.readUInt16BE(2);
    at = 4;
  } else if (length === 127) {
    if (buffer.length < 10) return null;
    length = Number(buffer.readBigUInt64BE(2));
    at = 10;
  }
  // Comes before the wait for the payload, so an oversized frame fails by its header and its bytes
  // are never collected. It also catches lengths too big for an exact number.
  if (length > MESSAGE_LIMIT) throw new Error("frame too large");
  if (buffer.length < at + 4 + length) return null;
  const mask = buffer.subarray(at, at + 4);
  // A copy, because unmasking writes in place and subarray would share its memory with the pending
  // bytes.
  const payload = Buffer.from(buffer.subarray(at + 4, at + 4 + length));
  for (let index = 0; index < length; index++)
    payload[index] = (payload[index] ?? 0) ^ (mask[index % 4] ?? 0);
  return { isLast: (first & 0x80) !== 0, code: first & 0x0f, payload, size: at + 4 + length };
}

export class WebSocketConnection {
  onMessage: (text: string) => void = () => {};
  onClose: () => void = () => {};
  /**
   * Bytes that came but do not make a whole frame yet. The network may split a frame anywhere, or
   * deliver several at once.
   */
  #pending: Buffer = Buffer.alloc(0);
  /**
   * The payloads of a message whose last frame has not come. Pings in between leave them alone.
   */
  #parts: Buffer[] = [];
  /**
   * Once true, it stays so: nothing more is sent, and what still comes in is ignored.
   */
  #isClosing = false;
  readonly #socket: Duplex;

  /** Answers the handshake; null, and a plain refusal, when the request is none. */
  static accept(request: IncomingMessage, socket: Duplex): WebSocketConnection | null {
    const key = request.headers["sec-websocket-key"];
    if (request.headers.upgrade?.toLowerCase() !== "websocket" || !key) {
      refuseUpgrade(socket, "400 Bad Request");
      return null;
    }
    const proof = createHash("sha1").update(`${key}${HANDSHAKE_SALT}`).digest("base64");
    socket.write(
      `HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Accept: ${proof}\r\n\r\n`,
    );
    // The caller should set onMessage and onClose at once; until then the empty defaults swallow
    // what comes.
    return new WebSocketConnection(socket);
  }

  private constructor(socket: Duplex) {
    this.#socket = socket;
    socket.on("data", (chunk: Buffer) => this.#read(chunk));
    socket.on("error", () => socket.destroy());
    socket.once("close", () => this.onClose());
  }

  send(text: string): void {
    if (!this.#isClosing) this.#write(TEXT, Buffer.from(text));
  }

  /**
   * Works once; later calls do nothing. The payload is the code in two bytes, then the reason, and
   * the frame has to be written before end() shuts the writing side.
   */
  close(code: number, reason = ""): void {
    if (this.#isClosing) return;
    const payload = Buffer.alloc(2 + Buffer.byteLength(reason));
    payload.writeUInt16BE(code);
    payload.write(reason, 2);
    this.#write(CLOSE, payload);
    this.#isClosing = true;
    this.#socket.end();
  }

  #read(chunk: Buffer): void {
    if (this.#isClosing) return;
    this.#pending = Buffer.concat([this.#pending, chunk]);
    try {
      for (let frame = readFrame(this.#pending); frame; frame = readFrame(this.#pending)) {
        // Cut off before the frame is handled, so the loop goes on with the next one.
        this.#pending = this.#pending.subarray(frame.size);
        this.#take(frame);
        // The frame, or a listener that it woke, may have closed the connection; frames behind it
        // are dropped.
        if (this.#isClosing) return;
      }
    } catch {
      this.close(1002, "protocol error");
    }
  }

  #take({ code, isLast, payload }: Frame): void {
    // Sends the client's own code back, or 1000 when it gave none.
    if (code === CLOSE) this.close(payload.length >= 2 ? payload.readUInt16BE(0) : 1000);
    else if (code === PING) this.#write(PONG, payload);
    else if (code !== PONG) {
      this.#parts.push(payload);
      // Each part may be within the limit while together they are not.
      if (this.#parts.reduce((sum, part) => sum + part.length, 0) > MESSAGE_LIMIT) {
        throw new Error("message too large");
      }
      if (!isLast) return;
      const text = Buffer.concat(this.#parts).toString("utf8");
      this.#parts = [];
      this.onMessage(text);
    }
  }

  #write(code: number, payload: Buffer): void {
    const { length } = payload;
    // The shortest form that fits: 300 bytes take a head of 4, with 126 and then 0x01 0x2C.
    const head = Buffer.alloc(length < 126 ? 2 : length < 65_536 ? 4 : 10);
    // Every message leaves as one final frame, and unmasked, as the standard demands of a server.
    head[0] = 0x80 | code;
    if (length < 126) head[1] = length;
    else if (length < 65_536) {
      head[1] = 126;
      head.writeUInt16BE(length, 2);
    } else {
      head[1] = 127;
      head.writeBigUInt64BE(BigInt(length), 2);
    }
    if (this.#socket.writable) this.#socket.write(Buffer.concat([head, payload]));
  }
}

export function refuseUpgrade(socket: Duplex, status: string): void {
  // Without a listener, an error on this socket would be thrown and could end the process.
  socket.on("error", () => socket.destroy());
  socket.end(`HTTP/1.1 ${status}\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`);
}
