import { Button, messageOf } from "./controls.tsx";
import type { Desktop } from "./desktop.ts";

interface GatewayState {
  readonly mood: "good" | "wait" | "bad";
  readonly word: string;
  readonly text: string;
  /** It won't get better by itself, or has taken so long that nobody should have to watch any more. */
  readonly needsHelp: boolean;
}

/** How the gateway is. Whoever shows it asks here, so that the whole page tells one story. */
export function gatewayState(desktop: Desktop): GatewayState {
  const { boot, channel, connection, isRestarting, isSlow } = desktop;
  const bad = (word: string, text: string): GatewayState => ({ mood: "bad", word, text, needsHelp: true });
  const wait = (word: string, text: string): GatewayState => ({
    mood: "wait",
    word,
    text,
    needsHelp: isSlow,
  });
  const status = connection?.status ?? "starting";
  const error = connection?.error ?? boot?.error?.message;

  if (isRestarting) return { ...wait("Restarting…", "The gateway is ending its work."), needsHelp: false };
  if (status === "ready" && channel === "open") {
    return { mood: "good", word: "Connected", text: "Ready when you are.", needsHelp: false };
  }
  if (status === "ready" && channel === "silent") {
    return bad("No answer", "The gateway runs, but it does not answer.");
  }
  if (status === "ready")
    return wait("Connecting…", "The gateway runs, but this page has no connection to it.");
  if (status === "error" || error) return bad("Could not start", error ?? "The gateway could not start.");
  if (status === "stopped") return wait("Stopped", "The gateway has stopped.");
  return wait("Starting…", "The gateway is still on its way. The first start can take a few minutes.");
}

type Props = { readonly desktop: Desktop };

/** The gateway's state in a word. */
export function Pulse({ desktop }: Props) {
  const { mood, word } = gatewayState(desktop);
  return (
    <p id="pulse" class="state" data-mood={mood} role="status">
      {word}
    </p>
  );
}

/** Whatever the user looks at, a gateway in trouble says so, and what can be done about it. */
export function Trouble({ desktop }: Props) {
  const { mood, word, text, needsHelp } = gatewayState(desktop);
  if (!needsHelp) return null;
  return (
    <section class="trouble" data-mood={mood} aria-label="The gateway needs help">
      <div role="alert">
        <h2>{word}</h2>
        <p>{text}</p>
      </div>
      <GatewayActions desktop={desktop} />
    </section>
  );
}

export function GatewayActions({ desktop }: Props) {
  const order = (action: () => Promise<void>) => async () => {
    try {
      await action();
    } catch (error) {
      // The desktop publishes most failures as the gateway's state, which is in sight already.
      if (messageOf(error) !== gatewayState(desktop).text) throw error;
    }
  };
  const isWell = gatewayState(desktop).mood === "good";
  return (
    <div class="row">
      {!isWell && (
        <Button look="main" run={order(() => desktop.order("resumeStartup"))}>
          Resume
        </Button>
      )}
      <Button run={order(() => desktop.restartGateway())}>Restart the gateway</Button>
      <Button run={() => desktop.call("revealGatewayLog")}>Show the log</Button>
    </div>
  );
}
