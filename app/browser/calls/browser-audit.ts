import { recordOf } from "../../core/record.ts";

/** What the desktop's log keeps of one request: codes and opaque names, nothing that anybody typed or visited. */
export interface DesktopBrowserAuditEntry {
  operation: string;
  outcome: "allowed" | "rejected";
  code: string;
  durationMs: number;
  operationId?: string;
  targetRef?: string;
  navigationCode?: string;
}

/** Only what is short and holds no address and no sentence. */
export function auditIdentifier(value: unknown): string | undefined {
  return typeof value === "string" && /^[\w.:-]{1,128}$/.test(value) ? value : undefined;
}

export function loggableNames(names: {
  readonly operationId?: unknown;
  readonly targetRef?: unknown;
  readonly navigationCode?: unknown;
}): Partial<DesktopBrowserAuditEntry> {
  const { operationId, targetRef, navigationCode } = names;
  const known = Object.entries({ operationId, targetRef, navigationCode })
    .map(([name, value]) => [name, auditIdentifier(value)])
    .filter(([, value]) => value !== undefined);
  return Object.fromEntries(known);
}

export function auditOfResult(result: object | null): Partial<DesktopBrowserAuditEntry> {
  return { outcome: "allowed", code: "OK", ...loggableNames({ targetRef: recordOf(result)?.targetRef }) };
}

export function auditOfMessage(
  message: object | null,
  { operationId }: DesktopBrowserAuditEntry,
): Partial<DesktopBrowserAuditEntry> {
  const { error, result } = recordOf(message) ?? {};
  const { isError, structuredContent } = recordOf(result) ?? {};
  const told = recordOf(structuredContent) ?? {};
  const hasFailed = error !== undefined || isError === true;
  const code =
    auditIdentifier(told.code) ?? auditIdentifier(recordOf(recordOf(error)?.data)?.code) ?? "MCP_ERROR";
  return {
    outcome: hasFailed ? "rejected" : "allowed",
    code: hasFailed ? code : "OK",
    ...loggableNames({
      operationId: operationId ?? told.operationId,
      targetRef: told.targetRef,
      navigationCode: recordOf(told.navigation)?.code,
    }),
  };
}
