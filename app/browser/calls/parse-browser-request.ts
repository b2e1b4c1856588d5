import { recordOf } from "../../core/record.ts";
import {
  BROWSER_ARGUMENT_CONTRACT_VERSION,
  BrowserArgumentValidationError,
  parseBrowserArguments,
} from "../browser-action-contract.ts";
import type { BrowserActionName, DesktopBrowserRequest } from "../browser-request.ts";
import { DesktopBrowserError } from "../desktop-browser-error.ts";

const MAX_IDENTITY_LENGTH = 512;
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it looks for.
const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/;

/** For a request that can't work: nothing has happened, and sending it again is no use. */
export function invalidRequest(message: string): DesktopBrowserError {
  return new DesktopBrowserError("INVALID_REQUEST", message, 400);
}

/** The name of a conversation, of a call or of a file. The label says which. */
export function parseIdentity(value: unknown, label: string): string {
  const isIdentity =
    typeof value === "string" &&
    value.length >= 1 &&
    value.length <= MAX_IDENTITY_LENGTH &&
    !CONTROL_CHARACTER.test(value);
  if (isIdentity) return value;
  throw invalidRequest(`Invalid ${label}.`);
}

/** Reads the agent's arguments and the conversation that they came from. */
export function parseDesktopBrowserRequest(value: unknown): DesktopBrowserRequest {
  const given = recordOf(value);
  const { sessionKey: sessionValue, ...arguments_ } = given ?? {};
  const session = given && { sessionKey: parseIdentity(sessionValue, "session key") };
  try {
    return { ...parseBrowserArguments(given && arguments_), ...session } as DesktopBrowserRequest;
  } catch (error) {
    throw error instanceof BrowserArgumentValidationError ? browserArgumentFailure(error) : error;
  }
}

/** What the argument contract refuses, as the endpoint's callers hear it. */
export function browserArgumentFailure({
  issues,
  message,
}: BrowserArgumentValidationError): DesktopBrowserError {
  return new DesktopBrowserError("INVALID_REQUEST", message, 400, {
    phase: "argument_validation",
    contractVersion: BROWSER_ARGUMENT_CONTRACT_VERSION,
    outcome: "not_started",
    retryable: false,
    issues,
  });
}

/** What the route without tools admits: no dialogs, files, pictures to aim at, and no storage of another tab. */
export function isPlainBrowserRequest(request: DesktopBrowserRequest): boolean {
  switch (request.operation) {
    case "list":
    case "screenshot":
    case "reload":
      return true;
    case "open":
      return request.contextTargetRef === undefined;
    case "snapshot":
      return request.ref === undefined && request.downloadId === undefined;
    case "act":
      return PLAIN_ACTIONS.includes(request.action) && !("button" in request);
    default:
      return false;
  }
}

const PLAIN_ACTIONS: readonly BrowserActionName[] = ["click", "fill", "press", "scroll", "hover", "select"];
