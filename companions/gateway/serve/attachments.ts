/**
 * Files that the user attaches to a conversation. The shell only points at them: its signed selection says which file,
 * exactly as it was when the user chose it, and the gateway takes that one or none.
 */
import { createHash, createHmac, randomUUID } from "node:crypto";
import {
  type BigIntStats,
  closeSync,
  constants,
  createReadStream,
  fstatSync,
  openSync,
  readFileSync,
  realpathSync,
  statSync,
} from "node:fs";
import { join } from "node:path";
import { SIGNATURE_CONTEXT } from "../../../app/core/wire-constants.ts";
import type { Control } from "../../common/control.ts";
import { isDirectory, makePrivateDirectory, replaceFile } from "../../common/files.ts";
import { type Answer, type Call, json, type Route, record } from "../../common/http.ts";
import { isSameSecret } from "../proofs.ts";

/** What a signature of the shell is checked against; a gateway started by hand has none. */
export interface LaunchIdentity {
  /**
   * The key for the HMAC in isSigned().
   */
  readonly nonce: string;
  /**
   * A selection must name this same instance, which ties it to one launch.
   */
  readonly instanceId: string;
}

export const refusal = (status: number, code: string, error: string): Answer => json({ error, code }, status);

export const NO_SESSION = refusal(400, "SESSION_MISSING", "The request names no conversation.");

/**
 * A missing header gives an empty string, which #takeUpload() refuses with NO_SESSION.
 */
export function sessionOf({ headers }: Call): string {
  return String(headers["x-pellowmarsh-session-key"] ?? "");
}

/** Whether the shell that launched this gateway has signed the text. */
export function isSigned(call: Call, { nonce }: LaunchIdentity, context: string, text: string): boolean {
  // The context goes in ahead of the text, so a signature made for the same text under a different
  // context doesn't match.
  const expected = createHmac("sha256", nonce).update(context).update(text).digest("hex");
  return isSameSecret(call.headers["x-pellowmarsh-native-signature"], expected);
}

/**
 * Both ways in, a signed selection and an upload, end in #store(), which files the bytes under
 * their SHA-256 in the conversation's folder. #show() finds them again by that hash and the same
 * session header, with no index in between.
 */
export class Attachments {
  readonly #directory: string;
  readonly #launch: LaunchIdentity | null;
  readonly #control: Control;
  /** Selections that were taken, with the time at which they expire anyway. */
  readonly #used = new Map<string, number>();

  constructor(stateDirectory: string, launch: LaunchIdentity | null, control: Control) {
    this.#directory = join(stateDirectory, "attachments");
    this.#launch = launch;
    this.#control = control;
  }

  get routes(): Route[] {
    return [
      { method: "POST", path: "/api/v1/files/native-import", handle: (call) => this.#takeNative(call) },
      { method: "POST", path: "/api/v1/files/upload", handle: (call) => this.#takeUpload(call) },
      {
        method: "GET",
        path: /^\/api\/v1\/attachments\/([0-9a-f]{64})$/,
        handle: (call) => this.#show(call),
      },
    ];
  }

  async #takeNative(call: Call): Promise<Answer> {
    if (!this.#launch) {
      return refusal(501, "native_import_unsupported", "This gateway can't import files by their path.");
    }
    const text = record(await call.json())?.selection;
    if (typeof text !== "string") return refusal(400, "SELECTION_INVALID", "The selection is malformed.");
    // The signature covers the encoded text exactly as it was received, so it is checked before
    // anything in it is decoded or believed.
    if (!isSigned(call, this.#launch, SIGNATURE_CONTEXT, text)) {
      return refusal(403, "SIGNATURE_INVALID", "The selection is not signed by this gateway's desktop.");
    }
    const selection = parseSelection(text);
    if (!selection) return refusal(400, "SELECTION_INVALID", "The selection is malformed.");
    const { id, instanceId, sessionKey, expiresAt } = selection;
    // A valid signature is not enough: the selection must also be for this launch and for the
    // conversation that the request names.
    if (instanceId !== this.#launch.instanceId || sessionKey !== sessionOf(call)) {
      return refusal(403, "SELECTION_FOREIGN", "The selection belongs to another conversation.");
    }
    const now = Date.now();
    // Expired entries are dropped here so that the map doesn't grow without end. Forgetting them
    // lets nothing be imported twice, because the next line refuses an expired selection by the
    // same clock value and the same bound: with an end of 1000 and a now of 1000, the entry goes
    // and the selection is refused.
    for (const [used, end] of this.#used) if (end <= now) this.#used.delete(used);
    if (expiresAt <= now) return refusal(410, "SELECTION_EXPIRED", "The selection has expired.");
    if (this.#used.has(id)) return refusal(409, "SELECTION_USED", "The selection was imported before.");
    // The id is taken before the file is read, so a selection whose file has changed is spent too,
    // and a second try gets SELECTION_USED. No await stands between the check and this line, so
    // two requests at once can't both pass.
    this.#used.set(id, expiresAt);
    const bytes = readSelected(selection);
    return bytes
      ? this.#store(sessionKey, bytes, "native")
      : refusal(409, "FILE_CHANGED", "The file is no longer the one that was selected.");
  }

  async #takeUpload(call: Call): Promise<Answer> {
    const session = sessionOf(call);
    if (!session) return NO_SESSION;
    // The content type carries the multipart boundary, without which formData() can't split the
    // body. A body that can't be parsed becomes null and then UPLOAD_INVALID.
    const headers = { "content-type": call.headers["content-type"] ?? "" };
    const form = await new Response(new Uint8Array(await call.body()), { headers })
      .formData()
      .catch(() => null);
    // The order of the parts counts: first "file", then "mime", and nothing after them. A form
    // that failed to parse leaves both undefined, which the next check turns down.
    const [file, mime, ...others] = form ? [...form] : [];
    const isWellFormed = file?.[0] === "file" && mime?.[0] === "mime" && others.length === 0;
    // A part called "file" that came as a plain field is a string and has no bytes to store. The
    // separate mime field must repeat the type that the file part itself declares.
    if (!isWellFormed || typeof file[1] === "string" || mime[1] !== file[1].type) {
      return refusal(400, "UPLOAD_INVALID", "The upload is malformed.");
    }
    return this.#store(session, Buffer.from(await file[1].arrayBuffer()), "upload");
  }

  /**
   * The file's name is the hash of its content, so attaching the same bytes twice in one
   * conversation replaces a file with its equal. The file_uuid is new on each call and is not
   * stored here; reading back goes by sha256.
   */
  #store(session: string, bytes: Buffer, how: string): Answer {
    const sha256 = createHash("sha256").update(bytes).digest("hex");
    const folder = this.#folder(session);
    makePrivateDirectory(folder);
    replaceFile(join(folder, sha256), bytes);
    this.#control.note("attached", { how, size: bytes.length, sha256 });
    return json({ file_uuid: randomUUID(), size: bytes.length, sha256 });
  }

  #show(call: Call): Answer {
    // The route's pattern lets through exactly 64 hex digits, so the name can't hold a separator
    // or dots that lead out of the folder.
    const [sha256 = ""] = call.parts;
    const path = join(this.#folder(sessionOf(call)), sha256);
    if (!isDirectory(this.#folder(sessionOf(call))) || !statSync(path, { throwIfNoEntry: false })) {
      return refusal(404, "ATTACHMENT_NOT_FOUND", "This conversation has no such attachment.");
    }
    const headers = { "content-type": "application/octet-stream", "content-length": statSync(path).size };
    return { status: 200, headers, body: createReadStream(path) };
  }

  /** Each conversation sees only its own. */
  #folder(session: string): string {
    // Hashing turns whatever the session header holds into 32 hex digits, so it can't act as a
    // path. Storing and showing must both come through here to meet in the same folder.
    return join(this.#directory, createHash("sha256").update(session).digest("hex").slice(0, 32));
  }
}

/**
 * These names and NUMBERS below yield both the Selection type and the runtime check, so a name
 * added here is required at once. The file's identity and times travel as text because nanosecond
 * times, around 1.7e18, exceed what a JavaScript number holds exactly, about 9e15.
 */
const TEXTS = [
  "id",
  "instanceId",
  "sessionKey",
  "sessionId",
  "path",
  "name",
  "mime",
  "dev",
  "ino",
  "mtimeNs",
  "ctimeNs",
  "birthtimeNs",
  "sha256",
] as const;
const NUMBERS = ["v", "senderId", "sessionEpoch", "size", "expiresAt"] as const;
type Selection = Record<(typeof TEXTS)[number], string> & Record<(typeof NUMBERS)[number], number>;

/**
 * The members must match exactly: 13 texts and 5 numbers, with v equal to 1. Since each expected
 * name is checked, a total of 18 keys proves that there is no extra one.
 */
function parseSelection(text: string): Selection | null {
  let value: unknown;
  try {
    // Decoding base64url skips characters that don't belong instead of throwing, so bad input
    // usually shows itself as a JSON error here.
    value = JSON.parse(Buffer.from(text, "base64url").toString("utf8"));
  } catch {
    return null;
  }
  const members = record(value);
  const isWellFormed =
    members?.v === 1 &&
    TEXTS.every((name) => typeof members[name] === "string") &&
    NUMBERS.every((name) => Number.isSafeInteger(members[name])) &&
    Object.keys(members).length === TEXTS.length + NUMBERS.length;
  return isWellFormed ? (members as Selection) : null;
}

/** The selected bytes; null when anything about the file differs from what the user chose. */
function readSelected(selection: Selection): Buffer | null {
  const { path, size, dev, ino, mtimeNs, ctimeNs, birthtimeNs, sha256 } = selection;
  // The bigint values join into decimal text, so they compare without rounding against the strings
  // of the selection.
  const isSame = (status: BigIntStats) =>
    status.isFile() &&
    status.size === BigInt(size) &&
    [status.dev, status.ino, status.mtimeNs, status.ctimeNs, status.birthtimeNs].join() ===
      [dev, ino, mtimeNs, ctimeNs, birthtimeNs].join();
  let file: number;
  try {
    // O_NOFOLLOW below refuses a link only in the last part of the path. This comparison also
    // refuses links among the folders above it, and paths that are not absolute and normalized.
    if (realpathSync(path) !== path) return null;
    // A pipe in the file's place must not hold up the gateway.
    file = openSync(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  } catch {
    return null;
  }
  try {
    // The status comes from the open descriptor, not from the path, so the check and the read
    // concern the same file even if another one takes its name meanwhile.
    if (!isSame(fstatSync(file, { bigint: true }))) return null;
    const bytes = readFileSync(file);
    // The hash settles it: content that was altered after the status check gives null as well.
    return createHash("sha256").update(bytes).digest("hex") === sha256 ? bytes : null;
  } finally {
    closeSync(file);
  }
}
