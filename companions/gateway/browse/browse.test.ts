/*
 * Starts a gateway for each test and sends it browse requests over HTTP, while a local server
 * plays the desktop at the other end. A request goes from `browse` through the gateway to that
 * server, which records the tool call in `calls` and lets `answer` decide the result. `calls` is
 * emptied before each test, but `answer` is not, so a test has to set it before its first request.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { Server } from "@modelcontextprotocol/sdk/server/index.js";
import { StreamableHTTPServerTransport } from "@modelcontextprotocol/sdk/server/streamableHttp.js";
import { type CallToolRequest, CallToolRequestSchema } from "@modelcontextprotocol/sdk/types.js";
import { afterEach, beforeEach, expect, test } from "vitest";
import { freePort, installTestRuntime, TestProfile } from "../testing.ts";

type Call = CallToolRequest["params"];

let answer: (call: Call) => Promise<object> | object;
let calls: Call[];
let profile: TestProfile;
let port: number;
let end: () => Promise<void>;

/** A desktop whose side of the protocol is the official server's. */
beforeEach(async () => {
  calls = [];
  const desktop = createServer(async (request, response) => {
    // A missing deadline header becomes NaN, which is greater than nothing, so such a request is
    // refused with 403 just like one with a wrong token.
    const isOwn =
      request.headers.authorization === "Bearer token" &&
      Number(request.headers["x-pellowmarsh-deadline-at-ms"]) > Date.now();
    // The protocol client may ask by GET for a stream of server messages; 405 tells it that there
    // is none, and it goes on without.
    if (!isOwn || request.method === "GET") return response.writeHead(isOwn ? 405 : 403).end("{}");
    // No session is kept, so each request gets a server and a transport of its own. What must
    // outlast a request lives outside, in `calls`.
    const server = new Server({ name: "desktop", version: "1" }, { capabilities: { tools: {} } });
    server.setRequestHandler(CallToolRequestSchema, async ({ params }) => {
      // Recorded before the answer is awaited, so a call that never gets one still counts.
      calls.push(params);
      const structuredContent = await answer(params);
      return { content: [], structuredContent, isError: "code" in structuredContent };
    });
    const transport = new StreamableHTTPServerTransport({ enableJsonResponse: true });
    await server.connect(transport);
    await transport.handleRequest(request, response);
  }).listen(0, "127.0.0.1");
  // Port 0 lets the system choose, and the chosen port is known only once the server listens.
  await once(desktop, "listening");
  const runtime = await installTestRuntime();
  profile = new TestProfile(runtime.launcher);
  // `BrowserClient.from` gives no client unless both variables are set.
  profile.environment = {
    PELLOWMARSH_DESKTOP_BROWSER_URL: `http://127.0.0.1:${(desktop.address() as AddressInfo).port}/v1/browser`,
    PELLOWMARSH_DESKTOP_BROWSER_TOKEN: "token",
  };
  port = await freePort();
  profile.serve(port);
  await profile.control.until("started");
  end = async () => {
    await profile.remove();
    desktop.close();
    runtime.remove();
  };
});
afterEach(() => end());

async function browse(request: object) {
  const response = await fetch(`http://127.0.0.1:${port}/api/companion/browse`, {
    method: "POST",
    headers: { authorization: profile.authorization },
    body: JSON.stringify({ sessionKey: "talk", ...request }),
  });
  return JSON.parse(await response.text());
}

test("a call whose answer was lost is sent again as the same one", async () => {
  profile.control.setFaults([{ id: "lost", at: "gateway browse", do: "cut", times: 1, ms: 1_000 }]);
  // The call is already recorded here: the first sees a length of 1 and hangs until the fault cuts
  // it after a second, the second sees 2 and is answered.
  answer = () => (calls.length === 1 ? new Promise(() => {}) : { targetRef: "tab" });
  const result = await browse({ tool: "browser_open", arguments: { url: "http://127.0.0.1/" } });
  expect(result).toMatchObject({ isError: false, structuredContent: { targetRef: "tab" } });
  expect(calls).toHaveLength(2);
  // The comparison includes `_meta`, and so the `operationId`, by which a desktop can tell a
  // repeat from a new call.
  expect(calls[1]).toEqual(calls[0]);
});

test("an errand looks before it does anything again that may have happened", async () => {
  // The name doubles as the ref, so a click on Send can be recognised by its ref alone.
  const element = (role: string, name: string) => ({ ref: name, role, name });
  let isSent = false;
  answer = ({ name, arguments: own }) => {
    if (name === "browser_open") return { targetRef: "tab" };
    if (own?.ref === "Send") {
      // The click takes effect although its answer is a failure. `act` must then look once and
      // return; a retry would add a second Send to `calls`.
      isSent = true;
      return { code: "TIMEOUT", message: "", outcome: "unknown", retryable: false, recovery: "inspect" };
    }
    const refs = [element("textbox", "Name"), element("combobox", "How often"), element("button", "Send")];
    return { observation: { consistency: "consistent", text: isSent ? "Thank you" : "", refs } };
  };
  expect(await browse({ errand: "fill the form", site: "http://127.0.0.1" })).toMatchObject({
    report: "Thank you",
  });
  expect(calls.filter(({ arguments: own }) => own?.ref === "Send")).toHaveLength(1);
});
