/** What the keyboard sends for a key that the agent names. */
export interface KeyStroke {
  readonly key: string;
  readonly windowsVirtualKeyCode: number;
  /** What the key types. */
  readonly text?: string;
}

const NAMED: Readonly<Record<string, KeyStroke>> = {
  Enter: { key: "Enter", windowsVirtualKeyCode: 13, text: "\r" },
  Tab: { key: "Tab", windowsVirtualKeyCode: 9 },
  Escape: { key: "Escape", windowsVirtualKeyCode: 27 },
  Backspace: { key: "Backspace", windowsVirtualKeyCode: 8 },
  Delete: { key: "Delete", windowsVirtualKeyCode: 46 },
  ArrowLeft: { key: "ArrowLeft", windowsVirtualKeyCode: 37 },
  ArrowUp: { key: "ArrowUp", windowsVirtualKeyCode: 38 },
  ArrowRight: { key: "ArrowRight", windowsVirtualKeyCode: 39 },
  ArrowDown: { key: "ArrowDown", windowsVirtualKeyCode: 40 },
  Home: { key: "Home", windowsVirtualKeyCode: 36 },
  End: { key: "End", windowsVirtualKeyCode: 35 },
  PageUp: { key: "PageUp", windowsVirtualKeyCode: 33 },
  PageDown: { key: "PageDown", windowsVirtualKeyCode: 34 },
  Space: { key: " ", windowsVirtualKeyCode: 32, text: " " },
};

/** The characters of each key that has no letter, on the most common layout. */
const CHARACTER_KEYS: Readonly<Record<string, number>> = {
  " ": 32,
  "0)": 48,
  "1!": 49,
  "2@": 50,
  "3#": 51,
  "4$": 52,
  "5%": 53,
  "6^": 54,
  "7&": 55,
  "8*": 56,
  "9(": 57,
  ";:": 186,
  "=+": 187,
  ",<": 188,
  "-_": 189,
  ".>": 190,
  "/?": 191,
  "`~": 192,
  "[{": 219,
  "\\|": 220,
  "]}": 221,
  "'\"": 222,
};

/**
 * Null for anything but a known key or one character. A character's own code may be that of another key: "." would be "Delete".
 */
export function keyStrokeOf(key: string): KeyStroke | null {
  const named = Object.hasOwn(NAMED, key) ? NAMED[key] : undefined;
  if (named) return named;
  if ([...key].length !== 1) return null;
  const isLetter = /^[a-z]$/i.test(key);
  const code = isLetter
    ? key.toUpperCase().charCodeAt(0)
    : Object.entries(CHARACTER_KEYS).find(([characters]) => characters.includes(key))?.[1];
  return { key, windowsVirtualKeyCode: code ?? 0, text: key };
}
