import type { Ground } from "../core/ground.ts";
import type { Encryption } from "../platform/encryption.ts";
import { NetworkObservability } from "./config-toml/network-observability.ts";
import { CredentialStore } from "./credential/credential-store.ts";
import { SecretStorage } from "./credential/secret-storage.ts";
import { Engine } from "./recovery/engine.ts";
import type { GatewayRuntimes } from "./recovery/gateway-runtime.ts";
import type { RecoveryState } from "./recovery/recovery-protocol.ts";
import { RecoveryRunner } from "./recovery/recovery-runner.ts";
import { ImportedCredentialSave } from "./settings/imported-credential.ts";
import { KeptRefusals } from "./settings/kept-refusals.ts";
import type { SettingsGateway } from "./settings/settings-gateway.ts";
import type { DesktopSettingsPayload } from "./settings/settings-payload.ts";
import { SettingsSave, type SettingsSaveDeps } from "./settings/settings-save.ts";
import { SettingsTransaction, type SettingsTransactionDeps } from "./settings/settings-transaction.ts";
import { StartupConnection, type StartupConnectionDeps } from "./settings/startup-connection.ts";
import { UnansweredSetupFile } from "./settings/unanswered-setup.ts";

export type Profile = ReturnType<typeof createProfile>;

/**
 * What reads the profile, and the one way to the engine that changes it.
 *
 * - `catalogs`: the services and models that can be chosen
 * - `credential`: the record of the user's choice; `secret-storage.ts` encrypts and decrypts its keys
 * - `config-toml`: the gateway's file: read line by line, written without touching what is not ours
 * - `settings`: from what the user saves to both files, and back at the next start
 * - `recovery`: the runtime that looks at a profile and changes it, and the quick check that is enough for most starts
 */
export function createProfile(
  ground: Ground,
  encryption: Encryption,
  rooms: { readonly runtimes: GatewayRuntimes; readonly recovery: RecoveryState },
) {
  const secrets = new SecretStorage({ ...ground, encryption });
  const engine = new Engine({ ...ground, ...rooms });
  return {
    ...rooms,
    secrets,
    networkObservability: new NetworkObservability(ground),
    engine,
    runner: new RecoveryRunner({ ...ground, ...rooms, engine }),
    credentials: new CredentialStore({ ...ground, secrets }),
  };
}

export interface SettingsRooms {
  readonly accounts: SettingsSaveDeps["accounts"];
  readonly gateway: SettingsGateway;
  readonly onboarding: StartupConnectionDeps["onboarding"];
  readonly pendingSetups: SettingsSaveDeps["pendingSetups"] &
    Pick<StartupConnectionDeps, "loadPendingMigrationProviderSetup">;
  readonly telemetry: SettingsSaveDeps["telemetry"] & Pick<StartupConnectionDeps, "syncDesktopConsentMirror">;
  readonly documents: Pick<SettingsTransactionDeps, "restoreMainWindowToBootPage">;
}

/** What changes the profile, in a pause of the gateway, and what prepares it for a start. */
export function createSettings(ground: Ground, profile: Profile, rooms: SettingsRooms) {
  const { documents, pendingSetups, telemetry } = rooms;
  const room = { ...ground, ...profile, ...rooms };
  const transaction = new SettingsTransaction({
    ...room,
    restoreMainWindowToBootPage: () => documents.restoreMainWindowToBootPage(),
  });
  const settings = new SettingsSave({ ...room, transaction });
  const imported = new ImportedCredentialSave({ ...room, transaction });
  const unansweredSetup = new UnansweredSetupFile(ground.profiles);
  const refusals = new KeptRefusals({ ...room, transaction, unansweredSetup });
  const startupConnection = new StartupConnection({
    ...room,
    transaction,
    unansweredSetup,
    loadPendingMigrationProviderSetup: () => pendingSetups.loadPendingMigrationProviderSetup(),
    syncDesktopConsentMirror: () => telemetry.syncDesktopConsentMirror(),
  });
  // Rooms above know the bridge; its types are checked where all handlers meet.
  const handlers = {
    getDesktopSettings: () => settings.loadDesktopSettings(),
    saveDesktopSettings: (_call: unknown, payload: DesktopSettingsPayload) =>
      settings.saveDesktopSettings(payload),
  };
  return { settings, imported, refusals, transaction, startupConnection, handlers };
}
