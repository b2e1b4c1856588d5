/** "silent": the connection stands, but the gateway doesn't answer. */
export type ChannelState = "closed" | "opening" | "open" | "silent";

interface Address {
  readonly status: string;
  readonly wsUrl: string | null;
  readonly authToken: string | null;
}

type Message = Readonly<Record<string, unknown>>;

const RECONNECT_AFTER_MS = 1_000;
const ASK_EVERY_MS = 5_000;

/** The gateway's live channel, which follows the address that the desktop publishes. */
export class LiveChannel {
  state: ChannelState = "closed";
  /** Called with each message, and with null when only the state has changed. */
  readonly #hear: (message: Message | null) => void;
  #address: Address | null = null;
  #socket: WebSocket | null = null;
  #retry = 0;
  #isAsked = false;

  constructor(hear: (message: Message | null) => void) {
    this.#hear = hear;
    setInterval(() => this.#ask(), ASK_EVERY_MS);
  }

  follow(address: Address): void {
    const isSame = address.wsUrl === this.#address?.wsUrl && address.authToken === this.#address?.authToken;
    this.#address = address;
    if (!isSame || !this.#socket) this.#connect();
  }

  #connect(): void {
    clearTimeout(this.#retry);
    const previous = this.#socket;
    this.#socket = null;
    previous?.close();
    this.state = "closed";
    const { wsUrl, authToken } = this.#address ?? {};
    if (!wsUrl) return;
    const socket = new WebSocket(wsUrl);
    this.#socket = socket;
    this.state = "opening";
    this.#isAsked = false;
    socket.onopen = () => socket.send(JSON.stringify({ type: "hello", token: authToken }));
    socket.onmessage = ({ data }) => {
      const message = JSON.parse(String(data)) as Message;
      const isNews = this.state !== "open";
      this.state = "open";
      this.#isAsked = false;
      if (message.type !== "pong") this.#hear(message);
      else if (isNews) this.#hear(null);
    };
    socket.onclose = () => {
      if (this.#socket !== socket) return;
      this.#socket = null;
      this.state = "closed";
      // The desktop tells when the gateway is gone for good; anything else is worth another try.
      if (this.#address?.status === "ready") {
        this.#retry = window.setTimeout(() => this.#connect(), RECONNECT_AFTER_MS);
      }
      this.#hear(null);
    };
  }

  /** A gateway that hangs keeps its connections open. So this asks it now and then whether it still answers. */
  #ask(): void {
    if (this.state !== "open") return;
    if (this.#isAsked) {
      this.state = "silent";
      this.#hear(null);
    }
    this.#isAsked = true;
    this.#socket?.send(JSON.stringify({ type: "ping" }));
  }
}
