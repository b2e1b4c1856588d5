import type { Session } from "./protocol.ts";
import { RESENT_KEY_AGE, type WireKey } from "./wire.ts";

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
    nativeVirtualKeyCode: press.keyCode,
    modifiers: (press.alt ? 1 : 0) | (press.control ? 2 : 0) | (press.meta ? 4 : 0) | (press.shift ? 8 : 0),
    text,
    timestamp: isResent ? (Date.now() - RESENT_KEY_AGE) / 1000 : undefined,
  });
}

function textOf({ key, control, alt, meta }: WireKey): string | undefined {
  if (control || alt || meta) return undefined;
  if (key === "Enter") return "\r";
  // A character outside the basic plane is one letter too.
  return [...key].length === 1 ? key : undefined;
}
