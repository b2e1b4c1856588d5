import type { DesktopLocaleId } from "../../core/languages.ts";
import type { PrivacyRefusal } from "../config-toml/privacy-refusals.ts";
import {
  type DesktopCredential,
  normalizeDesktopCredential,
  serializeDesktopCredential,
} from "../credential/desktop-credential.ts";
import type { PreparedSettings } from "./settings-transaction.ts";

/** For a profile that has nothing but a credential: it has no `config.toml` that names a service, or routes for it. */
export function settingsOfCredential(
  credential: DesktopCredential,
  refusals: readonly PrivacyRefusal[],
  defaultLocale: DesktopLocaleId,
): PreparedSettings {
  const own = normalizeDesktopCredential({
    ...credential,
    disableNetworkObservability:
      credential.disableNetworkObservability || refusals.includes("network_reporting"),
    configAuthority: "generated",
    importTransactionId: "",
  });
  const credentialText = serializeDesktopCredential(own);
  return { credential: own, credentialText, defaultLocale, refusals, routerWriteIntent: "replace" };
}
