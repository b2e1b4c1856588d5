/** Room for the name of the variable that carries the key, and for what ends it. */
const NAME_LENGTH = 128;

/** No gateway could be started with such a key in its environment: the system refuses longer variables. */
export function isKeyTooLong(key: string, platform: string): boolean {
  return platform === "win32"
    ? key.length > 32_767 - NAME_LENGTH
    : new TextEncoder().encode(key).length > 128 * 1024 - NAME_LENGTH;
}
