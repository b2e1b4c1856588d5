import type { Session } from "./protocol.ts";
import { RESENT_KEY_AGE, type WireKey } from "./wire.ts";

/** The keys that are on their way to a page: those that the host has held back, and nobody has refused. */
export class PassingKeys {
  readonly #keys = new Set<Promise<unknown>>();

  add(key: Promise<void>): void {
    const taken: Promise<unknown> = key.catch(() => {}).then(() => this.#keys.delete(taken));
    this.#keys.add(taken);
  }

  /** Resolves when the page has every key that it had been sent before. */
  async taken(session: Session): Promise<void> {
    // When this is answered, everything has arrived that the page's script had told the host before.
    await session.send("Runtime.evaluate", { expression: "0" });
    await Promise.all(this.#keys);
  }
}

/**
 * Types a key into a page, and answers when the page has taken it. `isResent` marks one that the page's host script has
 * held back before.
 */
export async function sendKey(
  session: Session,
  type: "down" | "up",
  press: WireKey,
  isResent: boolean,
): Promise<void> {
  const text = type === "down" ? textOf(press) : undefined;
  await session.send("Input.dispatchKeyEvent", {
    type: type === "up" ? "keyUp" : text === undefined ? "rawKeyDown" : "keyDown",
    key: press.key,
    code: press.code,
    location: press.location,
    autoRepeat: press.repeat,
    windowsVirtualKeyCode: press.keyCode,
    // With a native code, the browser's own shortcuts take the key as well. Behind an embedded page, most of them would open
    // something that nobody sees.
    nativeVirtualKeyCode: isResent || isForTab(press) ? press.keyCode : undefined,
    modifiers: (press.alt ? 1 : 0) | (press.control ? 2 : 0) | (press.meta ? 4 : 0) | (press.shift ? 8 : 0),
    text,
    timestamp: isResent ? (Date.now() - RESENT_KEY_AGE) / 1000 : undefined,
  });
}

/** Back, forward and close: there the browser does what the user expects of a tab. */
function isForTab({ key, control, alt, meta, shift }: WireKey): boolean {
  if (shift || meta || (control && alt)) return false;
  if (alt) return key === "ArrowLeft" || key === "ArrowRight";
  return control ? key === "w" || key === "F4" : key === "BrowserBack" || key === "BrowserForward";
}

function textOf({ key, control, alt, meta }: WireKey): string | undefined {
  if (control || alt || meta) return undefined;
  if (key === "Enter") return "\r";
  // A character outside the basic plane is one letter too.
  return [...key].length === 1 ? key : undefined;
}
