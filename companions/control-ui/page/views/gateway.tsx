/*
 * Shows what the `gateway` prop says about state, connection and running tasks, and below it the
 * desktop's history. Only the command for the terminal has to be asked for, through `useAnswer`;
 * the rest is read from the props at each render. When `needsHelp` is set, neither the state's
 * text nor the actions appear.
 */
import { Facts, printed, Section, useAnswer } from "../controls.tsx";
import { GatewayActions } from "../gateway-status.tsx";
import type { ViewProps } from "../views.ts";
import "./gateway.css";

/** Where the gateway is, how to reach it from a terminal, and what happened. */
export function GatewayView({ desktop, gateway }: ViewProps) {
  const { activity, boot, channel, connection } = gateway;
  // Until the desktop has answered, `invocation` is undefined and the command reads "…".
  const { value: invocation } = useAnswer(() =>
    desktop.call<{ readonly prefix: string }>("getCliInvocation"),
  );
  const { text, needsHelp } = gateway.state;
  // Kinds with a count of zero are left out, and if no kind remains, the line says "none".
  const tasks = Object.entries(activity).filter(([, count]) => count > 0);
  return (
    <>
      <Section title="State">
        {!needsHelp && <p>{text}</p>}
        <Facts
          of={{
            "Last step": boot?.status.label,
            Address: connection?.httpUrl,
            "Live channel": channel,
            Tasks: tasks.map(([kind, count]) => `${count} ${kind}`).join(", ") || "none",
          }}
        />
        {!needsHelp && <GatewayActions desktop={desktop} gateway={gateway} />}
      </Section>
      <Section title="In a terminal">
        <p>To run the gateway's own commands, begin with:</p>
        <pre class="command">{invocation?.prefix ?? "…"}</pre>
      </Section>
      <Section title="What happened">
        <ol class="history" id="events">
          {desktop.history.map(({ id, name, at, data }) => (
            <li key={id}>
              <time>{at.toLocaleTimeString()}</time> <strong>{name}</strong> <code>{printed(data)}</code>
            </li>
          ))}
        </ol>
      </Section>
    </>
  );
}
