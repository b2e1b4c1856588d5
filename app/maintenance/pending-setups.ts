import type { PendingSetups } from "../onboarding/pending-setup.ts";

/** What imports have left for their user to finish. There are no imports yet. */
export const noPendingSetups: PendingSetups = {
  loadPendingMigrationProviderSetup: async () => null,
  readPendingMigrationProviderSetup: async () => null,
  clearPendingMigrationProviderSetup: async () => {},
};
