/*
 * Offers another try when older data is still waiting, and draws nothing otherwise. The state
 * comes from a call to the desktop and from the latest recovery event.
 */
import { Button, Section, useAnswer } from "./controls.tsx";
import type { Desktop } from "./desktop.ts";

interface RecoveryState {
  readonly maintenance: { readonly recovery_profile_count: number; readonly stable_code: string } | null;
}

/** The data of older versions that the desktop could not take over at its start. Everything else works meanwhile. */
export function PutOff({ desktop }: { readonly desktop: Desktop }) {
  const { value } = useAnswer(() => desktop.call<RecoveryState>("getRecoveryState"));
  const heard = desktop.latest("onRecoveryState")?.data as RecoveryState | undefined;
  // What an event brought outranks the answer to the call, even when its maintenance is null. So
  // the section goes away once an event reports that nothing waits.
  const maintenance = (heard ?? value)?.maintenance;
  // Covers a state that isn't there yet, null maintenance and a count of 0.
  if (!maintenance?.recovery_profile_count) return null;
  return (
    <Section title="Data of an older version is waiting">
      <p>
        Pellowmarsh could not take it over when it started. Nothing is lost, and you can go on working. Trying
        again restarts the agent's gateway.
      </p>
      <div class="row">
        <Button look="main" run={() => desktop.order("retryProfileConsolidation")}>
          Try again
        </Button>
        <Button run={() => desktop.call("copyRecoveryDiagnostics")}>Copy a report for support</Button>
        <small>{maintenance.stable_code}</small>
      </div>
    </Section>
  );
}
