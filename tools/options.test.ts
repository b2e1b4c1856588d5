import { expect, it } from "vitest";
import { readOptions, WrongOption } from "./options.mjs";

it.each([
  [["--user-data", "/my data", "--desk"], { "user-data": "/my data", desk: true, links: [] }],
  [["--user-data=/a=b", "pellowmarsh://open/x"], { "user-data": "/a=b", links: ["pellowmarsh://open/x"] }],
  [["--electron", "--devtools-port", "9222"], { electron: true, "devtools-port": "9222", links: [] }],
])("understands %j", (words, options) => {
  expect(readOptions(words, {})).toEqual(options);
});

it.each([
  [["--usr-data=/x"], "Did you mean --user-data?"],
  [["--frobnicate"], "There is no option --frobnicate."],
  [["--user-data"], "--user-data needs a value"],
  [["--user-data", "--headless"], "--user-data needs a value"],
  // A folder with a space that nobody has put into quotes.
  [["--user-data", "/my", "data"], '"data" is no option'],
  [["--headless=yes"], "--headless takes no value."],
  [["--devtools-port", "70000"], "needs a port number"],
  [["--electron", "--desk"], "--desk does not go with --electron."],
])("refuses %j", (words, reason) => {
  expect(() => readOptions(words, {})).toThrow(WrongOption);
  expect(() => readOptions(words, {})).toThrow(reason);
});

it("says how to get an option past npm", () => {
  expect(() => readOptions([], { npm_config_user_data: "/x" })).toThrow("npm start -- --user-data");
});
