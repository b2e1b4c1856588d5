import { expect, it, vi } from "vitest";
import type { Sender } from "../platform/bridge.ts";
import { operations } from "./operations.ts";
import { type Handlers, registerOperations } from "./register.ts";

type Registered = (sender: Sender, ...arguments_: never[]) => unknown;

function bridge(isTrusted: boolean) {
  const registered = new Map<string, Registered>();
  const save = vi.fn(() => "saved");
  const handlers = {
    ...Object.fromEntries(Object.keys(operations).map((name) => [name, save])),
    checkForUpdates: { handle: () => "checked", refused: () => "unchanged" },
  };
  registerOperations(
    { handle: (name, handler) => void registered.set(name, handler), hear: () => () => {} },
    () => isTrusted,
    handlers as unknown as Handlers,
  );
  const call = (name: string, ...arguments_: unknown[]) =>
    registered.get(name)?.({} as Sender, ...(arguments_ as never[]));
  return { call, save };
}

it("gives a room what the row's parser made of the argument, and nothing more", () => {
  const { call, save } = bridge(true);
  expect(call("saveDesktopSettings", { model: "m", apiKey: 5 }, "more")).toBe("saved");
  expect(save.mock.lastCall).toEqual([expect.anything(), { model: "m" }]);
  expect(() => call("saveDesktopSettings", "no record")).toThrow("Desktop settings request is invalid.");
  expect(save).toHaveBeenCalledOnce();
});

it("refuses before it looks at an argument", () => {
  const { call, save } = bridge(false);
  expect(() => call("saveDesktopSettings", "no record")).toThrow("Untrusted request.");
  expect(call("chooseRecoveryWorkspace", {})).toMatchObject({ ok: false });
  expect(call("checkForUpdates")).toBe("unchanged");
  expect(save).not.toHaveBeenCalled();
});
