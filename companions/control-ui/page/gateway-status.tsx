import { Button, messageOf } from "./controls.tsx";
import type { ViewProps } from "./views.ts";

/** The gateway's state in a word. */
export function Pulse({ gateway }: Pick<ViewProps, "gateway">) {
  const { mood, word } = gateway.state;
  return (
    <p id="pulse" class="state" data-mood={mood} role="status">
      {word}
    </p>
  );
}

type Props = Pick<ViewProps, "desktop" | "gateway">;

/** Stands above every view while the gateway is in trouble, and says what can be done about it. */
export function Trouble({ desktop, gateway }: Props) {
  const { mood, word, text, needsHelp } = gateway.state;
  if (!needsHelp) return null;
  return (
    <section class="trouble" data-mood={mood} aria-label="The gateway needs help">
      <div role="alert">
        <h2>{word}</h2>
        <p>{text}</p>
      </div>
      <GatewayActions desktop={desktop} gateway={gateway} />
    </section>
  );
}

export function GatewayActions({ desktop, gateway }: Props) {
  const attempt = (action: () => Promise<void>) => async () => {
    try {
      await action();
    } catch (error) {
      // The desktop publishes most failures as the gateway's state, which is in sight already.
      if (messageOf(error) !== gateway.state.text) throw error;
    }
  };
  return (
    <div class="row">
      {gateway.state.mood !== "good" && (
        <Button look="main" run={attempt(() => desktop.order("resumeStartup"))}>
          Resume
        </Button>
      )}
      <Button run={attempt(() => gateway.restart())}>Restart the gateway</Button>
      <Button run={() => desktop.call("revealGatewayLog")}>Show the log</Button>
    </div>
  );
}
