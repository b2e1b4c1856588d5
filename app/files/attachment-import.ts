import { createHmac } from "node:crypto";
import { recordOf } from "../core/record.ts";
import { SIGNATURE_CONTEXT } from "../core/wire-constants.ts";
import type { NativeAttachmentContext, NativeAttachmentImportReceipt } from "./file-requests.ts";
import { gatewayHeaders, type OwnedGatewayConnection, readBody } from "./owned-gateway.ts";
import type { SelectedFile } from "./read-selected-file.ts";

/** How a chosen file reaches the gateway: by its path, in a signed statement, or by its bytes where that is not possible. */

/** A file as the user chose it. */
export interface ChosenFile extends Omit<SelectedFile, "bytes"> {
  readonly token: string;
  readonly path: string;
  readonly name: string;
  readonly mime: string;
  readonly expiresAt: number;
}

export interface GatewayReply {
  readonly status: number;
  readonly fields: Readonly<Record<string, unknown>>;
}

const REPLY_LIMIT = 65_536;
const REQUEST_TIMEOUT_MS = 30_000;

/** Where requests go, and on whose behalf. */
export interface ImportTarget {
  readonly connection: OwnedGatewayConnection;
  readonly context: NativeAttachmentContext;
  readonly senderId: number;
  readonly fetch: typeof fetch;
  /** Asked after each wait. */
  assertCurrent(): void;
}

/** Lets the gateway take the file from its path. */
export function importByPath(target: ImportTarget, file: ChosenFile): Promise<GatewayReply> {
  const selection = capabilityOf(target, file);
  const signature = createHmac("sha256", target.connection.nonce)
    .update(SIGNATURE_CONTEXT)
    .update(selection)
    .digest("hex");
  return post(target, "native-import", JSON.stringify({ selection }), {
    "content-type": "application/json",
    "x-pellowmarsh-native-signature": signature,
  });
}

/** No other reply may lead to an upload: what the gateway refuses, it refuses for a reason. */
export function wantsUpload({ status, fields }: GatewayReply): boolean {
  return status === 501 && fields.code === "native_import_unsupported";
}

export function upload(
  target: ImportTarget,
  { name, mime }: ChosenFile,
  bytes: Buffer,
): Promise<GatewayReply> {
  const form = new FormData();
  form.append("file", new Blob([bytes], { type: mime }), name);
  form.append("mime", mime);
  return post(target, "upload", form);
}

/** Holds the gateway's answer against what was chosen. */
export function receiptOf({ status, fields }: GatewayReply, file: ChosenFile): NativeAttachmentImportReceipt {
  if (status < 200 || status > 299) {
    const { error, code } = fields;
    const text = typeof error === "string" ? error : `Attachment import failed (${status})`;
    const hasCode = typeof code === "string" && /^[A-Z0-9_]{1,80}$/.test(code);
    throw new Error(hasCode ? `${text} [${code}]` : text);
  }
  const isReceipt = typeof fields.file_uuid === "string" || recordOf(fields.workspaceFile) !== null;
  if (!isReceipt) throw new Error("Invalid attachment import receipt");
  const { size = file.identity.size, sha256 = file.sha256 } = fields;
  if (size !== file.identity.size || sha256 !== file.sha256) {
    throw new Error("Attachment import integrity mismatch");
  }
  return { ...fields, name: file.name, mime: file.mime, size: file.identity.size };
}

/** The gateway reads these members, and signs for exactly this text. */
function capabilityOf({ context, senderId }: ImportTarget, file: ChosenFile): string {
  const { size, ...times } = file.identity;
  const capability = {
    v: 1,
    id: file.token,
    instanceId: context.gatewayInstanceId,
    sessionKey: context.sessionKey,
    senderId,
    sessionId: context.sessionId,
    sessionEpoch: context.sessionEpoch,
    path: file.path,
    name: file.name,
    mime: file.mime,
    size,
    dev: times.dev,
    ino: times.ino,
    mtimeNs: times.mtimeNs,
    ctimeNs: times.ctimeNs,
    birthtimeNs: times.birthtimeNs,
    sha256: file.sha256,
    expiresAt: file.expiresAt,
  };
  return Buffer.from(JSON.stringify(capability)).toString("base64url");
}

async function post(
  { connection, context, fetch, assertCurrent }: ImportTarget,
  route: "native-import" | "upload",
  body: string | FormData,
  headers: Readonly<Record<string, string>> = {},
): Promise<GatewayReply> {
  const response = await fetch(new URL(`/api/v1/files/${route}`, connection.url), {
    method: "POST",
    headers: { ...gatewayHeaders(connection, context.sessionKey), ...headers },
    body,
    redirect: "error",
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
  });
  assertCurrent();
  const fields = await readResponse(response);
  assertCurrent();
  return { status: response.status, fields };
}

async function readResponse({ body }: Response): Promise<Readonly<Record<string, unknown>>> {
  if (!body) throw new Error("Missing attachment import response");
  const text = (await readBody(body, REPLY_LIMIT, "Attachment import response is too large")).toString(
    "utf8",
  );
  const fields = recordOf(JSON.parse(text));
  if (!fields) throw new Error("Invalid attachment import response");
  return fields;
}
