/** Values that the shell and the gateway must agree on. Literals only: nothing here runs. */

/** The message of the owner token. */
export const DESKTOP_GATEWAY_AUTH_CONTEXT = "pellowmarsh-desktop-gateway-auth-v1";
/** Stands before a signed attachment capability. */
export const SIGNATURE_CONTEXT = "pellowmarsh-native-attachment-v1\n";
/** Stands before a signed workspace request. */
export const NATIVE_WORKSPACE_METADATA_SIGNING_CONTEXT = "pellowmarsh-native-workspace-file-v1\n";
/** How a source checkout of the gateway is started. */
export const GATEWAY_CHECKOUT_INTERPRETER = "python";
export const GATEWAY_CHECKOUT_ENTRY = "src/pellowmarsh/gateway/desktop_entry.py";
