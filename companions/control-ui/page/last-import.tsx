import { Button, Section, useAnswer } from "./controls.tsx";
import type { Gateway } from "./gateway.ts";
import { type ImportResult, outcomeOf } from "./imports.ts";
import type { ViewProps } from "./views.ts";

/** How the last import went. The page that had asked for it may have gone since, with the profile that it belonged to. */
export function LastImport({ desktop, gateway }: Pick<ViewProps, "desktop"> & { readonly gateway: Gateway }) {
  const { connection } = gateway;
  const isReady = connection?.status === "ready";
  // Without a gateway of its own, the desktop tells this page nothing of imports.
  const { value: result, error } = useAnswer(
    async () => (isReady ? desktop.call<ImportResult | null>("migrationPeekLastResult") : null),
    `${isReady} ${connection?.instanceId} ${desktop.latest("dismissed")?.id}`,
  );
  const dismiss = async () => {
    await desktop.call("migrationDismissLastResult");
    desktop.note("dismissed", null);
  };
  if (!result && !error) return null;
  return (
    <Section title={result?.ok ? "Welcome back" : "Your last import"}>
      <p>{result ? outcomeOf(result) : `The desktop can't tell how it went. ${error}`}</p>
      {result?.credentialBackupPath && (
        <small>Your earlier key is kept in {result.credentialBackupPath}</small>
      )}
      <div class="row">
        <Button run={dismiss}>OK</Button>
      </div>
    </Section>
  );
}
