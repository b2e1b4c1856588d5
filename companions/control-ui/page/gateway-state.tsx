import { Button, messageOf } from "./controls.tsx";
import type { Desktop } from "./desktop.ts";

interface GatewayState {
  readonly mood: "good" | "wait" | "bad";
  readonly word: string;
  readonly text: string;
}

/** How the gateway is. Whoever shows it asks here, so that the whole page tells one story. */
export function gatewayState({ boot, channel, connection, isSlow }: Desktop): GatewayState {
  const status = connection?.status ?? "starting";
  const mood = isSlow ? "bad" : "wait";
  if (status === "ready") {
    if (channel === "open") return { mood: "good", word: "Connected", text: "Ready when you are." };
    return channel === "silent"
      ? { mood: "bad", word: "No answer", text: "The gateway runs, but it does not answer." }
      : { mood, word: "Connecting…", text: "The gateway is ready, but this page has no connection to it." };
  }
  const error = connection?.error ?? boot?.error?.message;
  if (status === "error" || error) {
    return { mood: "bad", word: "Could not start", text: error ?? "The gateway could not start." };
  }
  return status === "starting"
    ? { mood, word: "Starting…", text: "The gateway is still on its way. The first start can take a while." }
    : { mood, word: "Stopped", text: "The gateway has stopped." };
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
  const { mood, word, text } = gatewayState(desktop);
  if (mood !== "bad") return null;
  return (
    <section class="trouble" aria-label="The gateway needs help">
      <div role="alert">
        <h2>{word}</h2>
        <p>{text}</p>
      </div>
      <GatewayActions desktop={desktop} />
    </section>
  );
}

export function GatewayActions({ desktop }: Props) {
  const order = (name: string) => async () => {
    try {
      await desktop.order(name);
    } catch (error) {
      // The desktop publishes most failures as the gateway's state, which is in sight already.
      if (messageOf(error) !== gatewayState(desktop).text) throw error;
    }
  };
  const isWell = gatewayState(desktop).mood === "good";
  return (
    <div class="row">
      {!isWell && (
        <Button look="main" run={order("resumeStartup")}>
          Resume
        </Button>
      )}
      <Button run={order("retryStartup")}>Restart the gateway</Button>
      <Button run={() => desktop.call("revealGatewayLog")}>Show the log</Button>
    </div>
  );
}
