import { expect, test } from "vitest";
import {
  type BrowserArgumentIssue,
  type BrowserArgumentValidationError,
  parseBrowserArguments,
  truncateBrowserPromptText,
} from "./browser-action-contract.ts";
import { browserToolDefinitions, validateBrowserToolArguments } from "./calls/browser-tool-definitions.ts";

const PAGE = { targetRef: "t" };
const act = (fields: object) => ({ operation: "act", ...PAGE, ...fields });
const batch = (...actions: unknown[]) => ({ operation: "batch", ...PAGE, actions });
const image = { x: 1, y: 2, imageId: "i", observationId: "o" };

function refusal(read: () => unknown): string {
  try {
    read();
  } catch (error) {
    const [{ expected, field, rule }] = (error as BrowserArgumentValidationError).issues;
    return `${field} ${rule}/${expected}`;
  }
  return "accepted";
}

test.each<[arguments_: unknown, field: string, rule: BrowserArgumentIssue["rule"], expected: string]>([
  [[], "$", "type", "object"],
  [{}, "operation", "required", "present"],
  [{ operation: "list", ...PAGE }, "$", "unknown_field", "known_fields"],
  [{ operation: "open", ...PAGE }, "url", "required", "present"],
  [
    { operation: "open", ...PAGE, contextTargetRef: "c", url: "http://a" },
    "contextTargetRef",
    "conflict",
    "exclusive_fields",
  ],
  [{ operation: "open", url: "http://user@site.test/" }, "url", "enum", "supported_value"],
  [{ operation: "open", url: "ABOUT:BLANK" }, "url", "enum", "supported_value"],
  [{ operation: "open", url: `http://a/${"a".repeat(8184)}` }, "url", "range", "within_bounds"],
  [{ operation: "snapshot", ...PAGE, maxChars: 9 }, "maxChars", "dependency", "related_fields"],
  [{ operation: "snapshot", ...PAGE, ref: "e", downloadId: "d" }, "ref", "conflict", "exclusive_fields"],
  [{ operation: "snapshot", ...PAGE, ref: "e", maxChars: 1.5 }, "maxChars", "type", "integer"],
  [{ operation: "dialog", ...PAGE, dialogId: "d", accept: "yes" }, "accept", "type", "boolean"],
  [act({ action: "click", ref: "e", durationMs: 5 }), "durationMs", "dependency", "related_fields"],
  [act({ action: "click", ref: "e", x: 5 }), "$", "unknown_field", "known_fields"],
  [act({ action: "press", key: "a\n" }), "key", "range", "within_bounds"],
  [act({ action: "fill", ref: "e", text: "a\u0000" }), "text", "range", "within_bounds"],
  [act({ action: "scroll", direction: "up", amount: 10001 }), "amount", "range", "within_bounds"],
  [act({ action: "upload", fileId: "f" }), "ref", "conflict", "exclusive_fields"],
  [act({ action: "upload", fileId: "f", ref: "e", chooserId: "c" }), "ref", "conflict", "exclusive_fields"],
  [act({ action: "cancelUpload", chooserId: "c", ref: "e" }), "ref", "conflict", "exclusive_fields"],
  [batch(), "actions", "range", "within_bounds"],
  [
    batch({ action: "click", ref: "e" }, { action: "press", key: "a" }),
    "actions.0.action",
    "order",
    "field_update_before_final",
  ],
  [batch({ action: "download", ref: "e" }), "actions.0.action", "enum", "supported_value"],
  [batch({ action: "click", ref: "e", ...image }), "actions.0", "conflict", "exclusive_fields"],
  [batch({ action: "fill", x: 1 }), "actions.0", "conflict", "exclusive_fields"],
  [batch({ action: "click", x: 1, y: 2, observationId: "o" }), "actions.0.imageId", "required", "present"],
  [batch({ action: "click", ref: "e", toX: 1 }), "actions.0", "unknown_field", "known_fields"],
  [batch({ action: "hover", ...image, toY: 1 }), "actions.0.toY", "dependency", "related_fields"],
  [batch({ action: "hover", ...image, x: Number.POSITIVE_INFINITY }), "actions.0.x", "type", "finite_number"],
])("refuses %j at %s", (arguments_, field, rule, expected) => {
  expect(refusal(() => parseBrowserArguments(arguments_))).toBe(`${field} ${rule}/${expected}`);
});

test("hands on what the operation and the action take, and nothing else", () => {
  expect(parseBrowserArguments({ operation: "open" })).toEqual({ operation: "open", url: "about:blank" });
  const scroll = act({ action: "scroll", direction: "up", text: 42, ref: "e" });
  expect(parseBrowserArguments(scroll)).toEqual(
    act({ action: "scroll", direction: "up", amount: 600, ref: "e" }),
  );
  const steps = batch({ action: "fill", ref: "e", text: "" }, { action: "drag", ...image, toX: 3, toY: 0.5 });
  expect(parseBrowserArguments(steps)).toEqual(steps);
  // The limit counts characters, not the units in which they are stored.
  const promptText = "😀".repeat(16384);
  const answer = { operation: "dialog", ...PAGE, dialogId: "d", accept: true, promptText };
  expect(parseBrowserArguments(answer)).toEqual(answer);
  expect(refusal(() => parseBrowserArguments({ ...answer, promptText: `${promptText}a` }))).toContain(
    "range",
  );
  expect(truncateBrowserPromptText(`a${promptText}`)).toBe(`a${"😀".repeat(16383)}`);
});

test("the tools tell the agent the parser's rules", () => {
  const tool = (name: string) => {
    const definition = browserToolDefinitions.find((candidate) => candidate.name === name);
    if (!definition) throw new Error(`There is no tool "${name}".`);
    return definition;
  };
  expect(tool("browser_inspect").description).toMatch(
    /data\. Use ref or downloadId, not both\. maxChars requires ref or downloadId\.$/,
  );
  expect(tool("browser_act").description).toMatch(
    /fileId\. click requires ref; accepts button\. .* upload requires fileId; accepts chooserId; requires exactly one of ref, chooserId\. cancelUpload requires chooserId; does not accept ref\.$/,
  );
  expect(tool("browser_batch").description).toMatch(
    /For DOM actions: click .* drag requires ref, endRef; accepts button\. For coordinate actions, .* Use 1 to 3 actions\. Only fill\/select may precede the final action\. Coordinate click\/scroll\/hover\/hold\/drag actions require x, y, imageId, observationId without ref\/endRef; coordinate drag also requires toX\/toY\. File actions run individually\.$/,
  );
  expect(tool("browser_tabs").inputSchema).toEqual({
    type: "object",
    properties: {},
    required: [],
    additionalProperties: false,
  });
  expect(tool("browser_batch").inputSchema).toMatchObject({
    properties: {
      actions: { items: { required: ["action"], properties: { amount: { default: 600, maximum: 10000 } } } },
    },
  });
  const navigate = tool("browser_navigate");
  expect(refusal(() => validateBrowserToolArguments(navigate, PAGE))).toBe("url required/present");
  expect(refusal(() => validateBrowserToolArguments(tool("browser_open"), PAGE))).toContain("unknown_field");
});
