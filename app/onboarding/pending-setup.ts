import type { MigrationProviderPrefill } from "../profile/credential/credential-store.ts";

/** What an import has left for its user to finish. */
export interface PendingMigrationProviderSetup extends MigrationProviderPrefill {
  readonly phase: "applying" | "needs-setup";
  readonly committedTransactionId: string;
}

/** The record of an import whose provider still waits for its key. */
export interface PendingSetups {
  /** Fails while the import itself is unfinished. */
  loadPendingMigrationProviderSetup(): Promise<MigrationProviderPrefill | null>;
  readPendingMigrationProviderSetup(): Promise<PendingMigrationProviderSetup | null>;
  clearPendingMigrationProviderSetup(): Promise<void>;
}
