/*
 * Checks which source decides the base path of the Control UI, how trailing slashes are cut, and
 * which input makes the lookup fail.
 */
import { expect, it } from "vitest";
import { desktopControlUiBasePath } from "./control-ui-base-path.ts";

/**
 * Each variable holds a different path, so the result shows which source won.
 */
const ALL = {
  PELLOWMARSH_GATEWAY_CONTROL_UI: '{"base_path": "/json"}',
  PELLOWMARSH_GATEWAY_CONTROL_UI__BASE_PATH: "/nested",
  PELLOWMARSH_CONTROL_UI_BASE_PATH: "/plain",
};

it.each([
  [null, {}, "/control"],
  ['[control_ui]\nbase_path = "/"', ALL, ""],
  ['[control_ui]\nbase_path = "/own//"', ALL, "/own"],
  ["[control_ui]", ALL, "/nested"],
  [null, { ...ALL, PELLOWMARSH_GATEWAY_CONTROL_UI__BASE_PATH: undefined }, "/json"],
  [null, { pellowmarsh_control_ui_base_path: "/lower" }, "/lower"],
])("%j with %j gives '%s'", (config, environment, path) => {
  expect(desktopControlUiBasePath(config, environment)).toBe(path);
});

// Given a string, toThrow looks for it within the message, so a fragment is enough.
it.each([
  ["[control_ui]\nbase_path = 7", {}, "must be a string"],
  ["token = secret", {}, "is invalid; repair it before starting the gateway."],
  [null, { PELLOWMARSH_GATEWAY_CONTROL_UI: "{" }, "JSON"],
])("fails on %j with %j", (config, environment, message) => {
  expect(() => desktopControlUiBasePath(config, environment)).toThrow(message);
});
