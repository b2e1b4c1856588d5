/** What pages ask of the file operations. The bridge's table names this file, so it runs in pages too. */
import { recordOf } from "../core/record.ts";

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it looks for.
const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/;

/** Whether it is a text of one line, not too long, that neither begins nor ends with white space. */
export function bounded(value: unknown, limit = 512): value is string {
  return (
    typeof value === "string" &&
    value !== "" &&
    value.length <= limit &&
    value === value.trim() &&
    !CONTROL_CHARACTER.test(value)
  );
}

/** The conversation that a file is attached to. */
export interface NativeAttachmentContext {
  readonly gatewayInstanceId: string;
  readonly sessionKey: string;
  readonly sessionId: string;
  readonly sessionEpoch: number;
}

export function parseNativeAttachmentContext(value: unknown): NativeAttachmentContext {
  const fields = recordOfOnly(value, ["gatewayInstanceId", "sessionKey", "sessionId", "sessionEpoch"]);
  const { gatewayInstanceId, sessionKey, sessionId, sessionEpoch } = fields ?? {};
  if (
    bounded(gatewayInstanceId) &&
    bounded(sessionKey) &&
    bounded(sessionId) &&
    typeof sessionEpoch === "number" &&
    Number.isSafeInteger(sessionEpoch) &&
    sessionEpoch >= 0
  ) {
    return { gatewayInstanceId, sessionKey, sessionId, sessionEpoch };
  }
  throw new Error("Invalid attachment context");
}

/** What a page receives for a chosen file: never its path. */
export interface NativeAttachmentMetadata {
  readonly token: string;
  readonly name: string;
  readonly mime: string;
  readonly size: number;
  /** Only for images. */
  readonly previewDataUrl?: string;
}

/** All that the gateway has said of the file, and what was chosen. */
export interface NativeAttachmentImportReceipt extends Omit<NativeAttachmentMetadata, "token"> {
  readonly [field: string]: unknown;
}

export type OpenArtifactResult = { readonly ok: true } | { readonly ok: false; readonly message: string };

export interface FileSaveResult {
  readonly status: "saved" | "cancelled";
}

export interface AttachmentSaveRequest {
  readonly gatewayInstanceId: string;
  readonly sessionKey: string;
  readonly sha256: string;
  readonly name: string;
}

export function parseAttachmentSaveRequest(value: unknown): AttachmentSaveRequest {
  const fields = recordOfOnly(value, ["gatewayInstanceId", "sessionKey", "sha256", "name"]);
  const { gatewayInstanceId, sessionKey, sha256, name } = fields ?? {};
  if (
    bounded(gatewayInstanceId) &&
    bounded(sessionKey) &&
    typeof sha256 === "string" &&
    /^[0-9a-f]{64}$/.test(sha256) &&
    bounded(name, 4096)
  ) {
    return { gatewayInstanceId, sessionKey, sha256, name };
  }
  throw new Error("Invalid attachment save request");
}

type FileAction = "open" | "reveal";
const isFileAction = (value: unknown): value is FileAction => value === "open" || value === "reveal";

export interface SourceFileActionRequest {
  readonly gatewayInstanceId: string;
  readonly sessionKey: string;
  readonly documentId: string;
  readonly pagePath?: string;
  readonly action: FileAction;
}

export function parseSourceFileActionRequest(value: unknown): SourceFileActionRequest {
  const keys = ["gatewayInstanceId", "sessionKey", "documentId", "pagePath", "action"];
  const { gatewayInstanceId, sessionKey, documentId, pagePath, action } = recordOfOnly(value, keys) ?? {};
  if (
    bounded(gatewayInstanceId) &&
    bounded(sessionKey) &&
    typeof documentId === "string" &&
    /^doc_[A-Za-z0-9_-]+$/.test(documentId) &&
    (pagePath === undefined || htmlPage(pagePath)) &&
    isFileAction(action)
  ) {
    const page = pagePath === undefined ? {} : { pagePath };
    return { gatewayInstanceId, sessionKey, documentId, ...page, action };
  }
  throw new Error("Invalid source file request");
}

export interface WorkspaceFileActionRequest {
  readonly gatewayInstanceId: string;
  readonly sessionKey: string;
  readonly path: string;
  readonly workspaceBinding: string;
  readonly action: FileAction;
}

export function parseWorkspaceFileActionRequest(value: unknown): WorkspaceFileActionRequest {
  const keys = ["gatewayInstanceId", "sessionKey", "path", "workspaceBinding", "action"];
  const { gatewayInstanceId, sessionKey, path, workspaceBinding, action } = recordOfOnly(value, keys) ?? {};
  if (
    bounded(gatewayInstanceId) &&
    bounded(sessionKey) &&
    workspaceRelativePath(path) &&
    bounded(workspaceBinding) &&
    isFileAction(action)
  ) {
    return { gatewayInstanceId, sessionKey, path, workspaceBinding, action };
  }
  throw new Error("Invalid workspace file request");
}

export interface LocalPathRequest {
  readonly gatewayInstanceId: string;
}

export function parseLocalPathRequest(value: unknown): LocalPathRequest {
  const { gatewayInstanceId } = recordOfOnly(value, ["gatewayInstanceId"]) ?? {};
  if (bounded(gatewayInstanceId)) return { gatewayInstanceId };
  throw new Error("Invalid local path picker request");
}

/** The path of a page below its document's folder. It becomes part of an address too. */
export function htmlPage(value: unknown): value is string {
  return workspaceRelativePath(value) && !/[%?#]/.test(value) && /\.(html?|xhtml)$/i.test(value);
}

/** A path that leads down from its folder, and nowhere else on any system. */
function workspaceRelativePath(value: unknown): value is string {
  return (
    bounded(value, 4096) &&
    !/[\\:]/.test(value) &&
    value.split("/").every((segment) => segment !== "" && segment !== "." && segment !== "..")
  );
}

/** The value as a record, unless it has other keys. */
function recordOfOnly(value: unknown, keys: readonly string[]): Readonly<Record<string, unknown>> | null {
  const record = recordOf(value);
  return record && Object.keys(record).every((key) => keys.includes(key)) ? record : null;
}
