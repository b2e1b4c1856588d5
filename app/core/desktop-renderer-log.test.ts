import { expect, test } from "vitest";
import { buildRendererConsoleLogEntry, sanitizeSource, truncateUtf8 } from "./desktop-renderer-log.ts";
import { RendererConsoleLogLimiter } from "./renderer-log-limiter.ts";

const recovery = (record: object, level = "warning") =>
  buildRendererConsoleLogEntry({ level, text: `[pellowmarsh-recovery] ${JSON.stringify(record)}` }, "/h");
const error = (text: string) => {
  const entry = buildRendererConsoleLogEntry({ level: "error", text, line: 12.7 }, "/h");
  if (!entry) throw new Error("no entry");
  return entry;
};

test("a recovery record is rebuilt from what its schema admits", () => {
  const record = {
    other: "x",
    global: "yes",
    stream_seq: 4,
    reason: "stale_lane",
    phase: "trigger",
    delivery_epoch: "e".repeat(40),
  };
  expect(JSON.stringify(recovery(record)?.detail)).toBe(
    '{"phase":"trigger","reason":"stale_lane","delivery_epoch":"[redacted]","stream_seq":4}',
  );
  expect(recovery({ phase: "trigger", reason: "unknown" })).toBeNull();
  expect(recovery(record, "error")?.event).toBe("renderer_console");
});

test("texts are cut at whole characters, within their bytes", () => {
  const cut = truncateUtf8("é".repeat(2_000), 2_048);
  expect(Buffer.byteLength(cut)).toBeLessThanOrEqual(2_048);
  expect(cut.endsWith("é… [truncated]")).toBe(true);
  expect(error("x").detail.line).toBe(12);
});

test.each([
  ["https://me:pw@host/a.js?k=1#f", "https://host/a.js"],
  ["data:text/javascript,1", "[inline]"],
  ["file:///home/al/a%20b.js", "~/a b.js"],
  ["file:///home/al/%zz?x", "file://~/%zz"],
  [undefined, ""],
])("the source %s is logged as %s", (source, expected) => {
  expect(sanitizeSource(source, "/home/al")).toBe(expected);
});

test("a looping page is held back, and the next window tells how much", () => {
  const limiter = new RendererConsoleLogLimiter();
  const written = Array.from({ length: 13 }, () => limiter.accept(error("x"), 0)).flat();
  expect(written).toHaveLength(10);
  expect(limiter.accept(error("x"), 59_999)).toEqual([]);
  expect(limiter.accept(error("y"), 60_000)[0]).toEqual({
    event: "renderer_console_suppressed",
    detail: { count: 4, window_ms: 60_000, channel: "renderer_console" },
  });
});

test("one session's recoveries do not crowd out another's", () => {
  const limiter = new RendererConsoleLogLimiter();
  const accept = (index: number, now = 1) => {
    const entry = recovery({
      phase: "failed",
      reason: "stale_lane",
      session_key_sha256: index.toString(16).padStart(16, "0"),
    });
    return entry ? limiter.accept(entry, now).length : -1;
  };
  expect(Array.from({ length: 9 }, () => accept(0)).at(-1)).toBe(0);
  expect(Array.from({ length: 64 }, (_, index) => accept(index + 1)).slice(-2)).toEqual([1, 0]);
  expect(accept(0, 0)).toBe(2);
});
