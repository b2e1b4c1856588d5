import type { StorageRules } from "../platform/storage.ts";
import type { NativeWorkbenchSurfaceManager } from "./native-workbench-surface.ts";
import type { NativeWorkbenchSurfaceRecord } from "./surface-record.ts";

export type LoginQuestion = Parameters<NonNullable<StorageRules["login"]>>[0];
export type Credentials = { readonly user: string; readonly password: string } | null;

/** The sign-in window of a surface while it is open. */
export interface NativeWorkbenchPendingAuthentication {
  /** Answers the site once, and ends the window. */
  finish(credentials: Credentials): void;
}

/** A site or a proxy asks for a name and a password. Null shows what the site has for strangers. */
export async function answerLogin(
  _manager: NativeWorkbenchSurfaceManager,
  _record: NativeWorkbenchSurfaceRecord,
  _question: LoginQuestion,
): Promise<Credentials> {
  return null;
}

export function cancelPendingAuthentication(record: NativeWorkbenchSurfaceRecord): void {
  record.pendingAuthentication?.finish(null);
}
