/*
 * Runs describeKey on plain objects under a faked platform, to pin down when Alt makes a command
 * and when it only types a character.
 */
import { afterEach, expect, test, vi } from "vitest";
import { describeKey } from "./keys.ts";

afterEach(() => vi.unstubAllGlobals());

// With "i" it is metaKey that rules typing out; "ArrowLeft" is no single character.
test.each([
  ["MacIntel", { key: "@", altKey: true }, false],
  ["MacIntel", { key: "Dead", altKey: true }, false],
  ["MacIntel", { key: "ArrowLeft", altKey: true }, true],
  ["MacIntel", { key: "i", altKey: true, metaKey: true }, true],
  ["Linux x86_64", { key: "d", altKey: true }, true],
])("on %s, %j is a command: %s", (platform, pressed, isCommand) => {
  vi.stubGlobal("navigator", { platform });
  const event = { ctrlKey: false, metaKey: false, getModifierState: () => false, ...pressed };
  expect(describeKey(event as unknown as KeyboardEvent).alt).toBe(isCommand);
});
