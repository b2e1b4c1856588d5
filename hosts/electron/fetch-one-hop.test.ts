import { EventEmitter } from "node:events";
import { Readable } from "node:stream";
import type { Session } from "electron";
import { beforeEach, expect, test, vi } from "vitest";
import { fetchOneHop } from "./fetch-one-hop.ts";

const engine = vi.hoisted(() => ({ request: vi.fn() }));
vi.mock("electron", () => ({ net: engine }));

/** As the engine's documentation describes it: once the request has been sent, it is closed. */
class Exchange extends EventEmitter {
  readonly abort = vi.fn();
  end() {
    this.emit("close");
  }
  answer(message: Readable, headers = {}) {
    this.emit("response", Object.assign(message, { statusCode: 200, statusMessage: "OK", headers }));
  }
}

let exchange: Exchange;
let stop: AbortController;
let answer: Promise<Response>;

beforeEach(() => {
  exchange = new Exchange();
  engine.request.mockReturnValue(exchange);
  stop = new AbortController();
  const request = new Request("http://a.test/", { redirect: "manual", signal: stop.signal });
  answer = fetchOneHop({} as Session, request);
});

test("who reads an answer hears when its signal fires", async () => {
  await vi.waitFor(() => expect(exchange.listenerCount("response")).toBe(1));
  exchange.answer(new Readable({ read() {} }));
  const reading = (await answer).text();
  stop.abort(new Error("enough"));
  await expect(reading).rejects.toThrow("enough");
  expect(exchange.abort).toHaveBeenCalled();
});

test("an exchange that was sent long ago still ends with its signal", async () => {
  await new Promise(setImmediate);
  stop.abort(new Error("enough"));
  await expect(answer).rejects.toThrow("enough");
  expect(exchange.abort).toHaveBeenCalled();
});

test("an answer is read as fast as somebody takes it, and given up when nobody wants it", async () => {
  let produced = 0;
  exchange.answer(
    new Readable({
      read() {
        produced++;
        this.push(Buffer.alloc(64 * 1024));
      },
    }),
  );
  const reader = (await answer).body?.getReader();
  await reader?.read();
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(produced).toBeLessThan(20);
  expect(exchange.abort).not.toHaveBeenCalled();
  await reader?.cancel();
  await vi.waitFor(() => expect(exchange.abort).toHaveBeenCalled());
});

test.each([
  [{ "content-length": "4" }, "4"],
  [{ "content-length": "4", "content-encoding": "gzip" }, null],
])("an answer with %j says that its length is %s", async (headers, expected) => {
  exchange.answer(Readable.from(["body"]), headers);
  expect((await answer).headers.get("content-length")).toBe(expected);
});
