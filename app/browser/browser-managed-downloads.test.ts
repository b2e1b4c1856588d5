import { existsSync, writeFileSync } from "node:fs";
import { appendFile, stat } from "node:fs/promises";
import { dirname } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { type DownloadFacts, MemoryDownload } from "../../hosts/memory/downloads.ts";
import { BrowserManagedDownloads } from "./browser-managed-downloads.ts";

const OWNER = { sessionKey: "chat", targetRef: "page-1", contentsId: 7 };
const MEGABYTE = 1024 * 1024;

let store: BrowserManagedDownloads;
let signal: AbortSignal;
beforeEach(() => {
  store = new BrowserManagedDownloads();
  signal = new AbortController().signal;
});

async function download(bytes: string | Uint8Array, facts: Partial<DownloadFacts> = {}) {
  const { completed } = await store.arm(OWNER, signal);
  const item = new MemoryDownload(facts);
  expect(store.capture(OWNER, item)).toBe(true);
  writeFileSync(item.savePath, bytes);
  item.end("completed");
  return { ...(await completed), path: item.savePath };
}

it("keeps a file where only the user's account can read it, and gives it to its page alone", async () => {
  const { downloadId, path, ...metadata } = await download("Hi \u{1f600}", {
    fileName: "a/b\\c\t.txt",
    mimeType: "text/plain",
  });
  expect(metadata).toEqual({ name: "a_b_c_.txt", mimeType: "text/plain", byteLength: 7, state: "completed" });
  if (process.platform !== "win32") {
    expect((await stat(path)).mode & 0o777).toBe(0o600);
    expect((await stat(dirname(path))).mode & 0o777).toBe(0o700);
  }
  expect(await store.inspect(OWNER, downloadId)).toMatchObject({ text: "Hi \u{1f600}", truncated: false });
  expect(await store.inspect(OWNER, downloadId, 4)).toMatchObject({
    text: "Hi ",
    truncated: true,
    characterCount: 5,
  });
  for (const other of [{ sessionKey: "other" }, { targetRef: "page-2" }, { contentsId: 8 }]) {
    await expect(store.inspect({ ...OWNER, ...other }, downloadId)).rejects.toMatchObject({
      code: "DOWNLOAD_NOT_FOUND",
    });
  }
  await appendFile(path, "!");
  await expect(store.inspect(OWNER, downloadId)).rejects.toThrow("changed after capture");
  await store.disposePage(OWNER);
  expect(existsSync(dirname(path))).toBe(false);
});

it.each([
  ["not_utf8", new Uint8Array([0xff, 0xfe, 0x41])],
  ["binary_content", "a\0b"],
])("says %s of what is no text", async (reason, bytes) => {
  const { downloadId } = await download(bytes);
  expect(await store.inspect(OWNER, downloadId)).toMatchObject({ textAvailable: false, reason });
});

it("hands over a PDF, and nothing that only says so", async () => {
  const type = { mimeType: "Application/PDF; charset=x" };
  const pdf = await download("%PDF-1.7 …", type);
  expect(await store.exportPdf(OWNER, pdf.downloadId)).toMatchObject({
    dataBase64: Buffer.from("%PDF-1.7 …").toString("base64"),
    sha256: expect.stringMatching(/^[0-9a-f]{64}$/),
  });
  const others = [
    await download("Not at all", type),
    await download("%PDF-1.7 …", { mimeType: "text/plain" }),
  ];
  for (const { downloadId } of others) {
    await expect(store.exportPdf(OWNER, downloadId)).rejects.toMatchObject({ code: "DOWNLOAD_NOT_PDF" });
  }
});

describe("a capture that comes to nothing", () => {
  it.each<[string, string, (item: MemoryDownload, abort: () => void) => unknown]>([
    ["its request ends", "TIMEOUT", (_, abort) => abort()],
    ["the connection breaks", "DOWNLOAD_FAILED", (item) => item.end("interrupted")],
    ["its page closes", "TARGET_NOT_FOUND", () => store.disposePage(OWNER)],
    [
      "it grows too large",
      "DOWNLOAD_TOO_LARGE",
      (item) => {
        item.receivedBytes = 8 * MEGABYTE + 1;
        item.progress.raise("progressing");
      },
    ],
  ])("leaves nothing behind when %s", async (_, code, happen) => {
    const ending = new AbortController();
    const { completed } = await store.arm(OWNER, ending.signal);
    const item = new MemoryDownload({ totalBytes: 8 * MEGABYTE });
    store.capture(OWNER, item);
    const folder = dirname(item.savePath);
    // On Windows the engine may hold the file, and write to it, until it says that it is done.
    item.cancel = () => {};
    happen(item, () => ending.abort());
    await expect(completed).rejects.toMatchObject({ code });
    item.end("cancelled");
    await expect.poll(() => existsSync(folder)).toBe(false);
  });

  it("is refused at once when the file is announced too large", async () => {
    const { completed } = await store.arm(OWNER, signal);
    expect(store.capture(OWNER, new MemoryDownload({ totalBytes: 8 * MEGABYTE + 1 }))).toBe(true);
    await expect(completed).rejects.toMatchObject({ code: "DOWNLOAD_TOO_LARGE" });
  });
});

it("takes one download at a time, and leaves those of others alone", async () => {
  const { cancel } = await store.arm(OWNER, signal);
  await expect(store.arm(OWNER, signal)).rejects.toMatchObject({ code: "DOWNLOAD_PENDING" });
  expect(store.capture({ ...OWNER, sessionKey: "other" }, new MemoryDownload({}))).toBe(false);
  expect(store.isArmed(OWNER)).toBe(true);
  cancel();
  expect(store.capture(OWNER, new MemoryDownload({}))).toBe(false);
});

it("keeps eight files of a page, and gives up the oldest that is complete", async () => {
  const first = await download("first");
  for (let count = 1; count < 8; count++) {
    await store.arm(OWNER, signal);
    store.capture(OWNER, new MemoryDownload({}));
  }
  await store.arm(OWNER, signal);
  store.capture(OWNER, new MemoryDownload({}));
  await expect(store.inspect(OWNER, first.downloadId)).rejects.toMatchObject({ code: "DOWNLOAD_NOT_FOUND" });
  await expect(store.arm(OWNER, signal)).rejects.toMatchObject({ code: "DOWNLOAD_LIMIT" });
  await store.disposePage(OWNER);
});
