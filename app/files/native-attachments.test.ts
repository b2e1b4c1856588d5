import { execFileSync } from "node:child_process";
import {
  appendFileSync,
  chmodSync,
  mkdirSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { open } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { assertSize, mimeFor } from "./attachment-types.ts";
import type { NativeAttachmentImportReceipt, NativeAttachmentMetadata } from "./file-requests.ts";
import { sha256, TALK, TestFiles } from "./testing.ts";

vi.mock("node:fs/promises", async (load) => {
  const real = await load<typeof import("node:fs/promises")>();
  return { ...real, open: vi.fn(real.open) };
});

let files: TestFiles;
beforeEach(async () => {
  files = await new TestFiles().start();
  files.answer = (_, response) => response.end('{"file_uuid":"f"}');
});
afterEach(() => files.end());

const EXPIRED = "Attachment selection expired; select the file again";
const FOREIGN = "Attachment was not selected for this session";
const select = (path: string) => files.call<NativeAttachmentMetadata>("selectAttachmentFile", TALK, path);
const importFile = (token: string, talk = TALK) =>
  files.call<NativeAttachmentImportReceipt>("importAttachmentSelection", talk, token);

it("hands a chosen file to its own conversation, once", async () => {
  mkdirSync(join(files.folder, "real"));
  symlinkSync(join(files.folder, "real"), join(files.folder, "linked"));
  files.write("real/notes.md", "# Notes");
  const { token, ...shown } = await select(join(files.folder, "linked", "notes.md"));
  expect(shown).toEqual({ name: "notes.md", mime: "text/markdown", size: 7 });
  await expect(importFile(token, { ...TALK, sessionEpoch: 1 })).rejects.toThrow(FOREIGN);
  expect(await importFile(token)).toEqual({ file_uuid: "f", ...shown });
  await expect(importFile(token)).rejects.toThrow(FOREIGN);
});

it.each([
  ["grows", (path: string) => appendFileSync(path, "!"), "Selected file changed; select it again"],
  [
    "is replaced by one that looks the same",
    (path: string) => {
      renameSync(path, `${path}.old`);
      writeFileSync(path, "text");
    },
    "Selected file changed; select it again",
  ],
  ["vanishes", (path: string) => rmSync(path), /^Selected file is unavailable; select it again$/],
  [
    "becomes a pipe",
    (path: string) => {
      rmSync(path);
      execFileSync("mkfifo", [path]);
    },
    "Select a regular file",
  ],
])("does not import a file that %s after it was chosen", async (_, change, message) => {
  const path = files.write("a.txt", "text");
  const { token } = await select(path);
  change(path);
  await expect(importFile(token)).rejects.toThrow(message);
  expect(files.asked).toEqual([]);
});

it("takes a file that changes as it is first read, as one does that the cloud still has, but follows no link", async () => {
  const path = files.write("a.txt", "text");
  const whileRead = (change: () => void) =>
    vi.mocked(open).mockImplementationOnce((...words) => {
      change();
      return open(...words);
    });
  whileRead(() => chmodSync(path, 0o400));
  expect(await select(path)).toMatchObject({ name: "a.txt", size: 4 });
  whileRead(() => {
    renameSync(path, `${path}.old`);
    symlinkSync(`${path}.old`, path);
  });
  await expect(select(path)).rejects.toThrow("Select a regular file");
});

it("refuses whatever is no file of a fair size, before it reads a byte", async () => {
  const huge = files.write("huge.bin", "");
  truncateSync(huge, 2 ** 31);
  const pipe = join(files.folder, "pipe");
  execFileSync("mkfifo", [pipe]);
  symlinkSync(files.write("target", "text"), join(files.folder, "link"));
  for (const path of [pipe, join(files.folder, "link"), "/dev/zero", files.folder]) {
    await expect(select(path)).rejects.toThrow("Select a regular file");
  }
  for (const path of [huge, files.write("empty", "")]) {
    await expect(select(path)).rejects.toThrow("Attachment exceeds its file size limit or is empty");
  }
  await expect(select("target")).rejects.toThrow("Invalid selected file");
});

it("keeps no place for the files of a pick that fails", async () => {
  const good = Array.from({ length: 15 }, (_, index) => files.write(`${index}.txt`, "text"));
  const pick = (paths: readonly string[]) => {
    files.host.answers.choosePaths = () => paths;
    return files.call<readonly NativeAttachmentMetadata[]>("chooseAttachments", TALK);
  };
  for (let tries = 0; tries < 3; tries++) {
    await expect(pick([...good, files.folder])).rejects.toThrow("Select a regular file");
  }
  expect(await pick(good)).toHaveLength(15);
  expect(await pick(good)).toHaveLength(15);
  await expect(pick(good)).rejects.toThrow("Too many pending attachment selections");
  // The ten that still fitted have given their places back.
  expect(await pick(good.slice(0, 10))).toHaveLength(10);
  await files.clock.advance(120_000);
  expect(await pick(good)).toHaveLength(15);
  await expect(pick([...good, ...good])).rejects.toThrow("Select at most 16 attachments");
  expect(await pick([])).toEqual([]);
});

it("forgets what was chosen when its page, its time or its gateway is over", async () => {
  const path = files.write("a.txt", "text");
  const { page } = files.window;
  const step = { url: "", isTopFrame: true };
  const chosen = (await select(path)).token;
  page.navigationStarted.raise({ ...step, sameDocument: true });
  await importFile(chosen);

  const left = (await select(path)).token;
  const underWay = select(path);
  page.navigationStarted.raise({ ...step, sameDocument: false });
  await expect(underWay).rejects.toThrow(EXPIRED);
  await expect(importFile(left)).rejects.toThrow(FOREIGN);

  const old = (await select(path)).token;
  await files.clock.advance(120_000);
  await expect(importFile(old)).rejects.toThrow(EXPIRED);

  const late = (await select(path)).token;
  files.answer = (_, response) => {
    files.snapshot = { ...files.snapshot, authToken: "another" };
    response.writeHead(501).end('{"code":"native_import_unsupported"}');
  };
  files.asked.length = 0;
  await expect(importFile(late)).rejects.toThrow(EXPIRED);
  expect(files.asked).toEqual(["/api/v1/files/native-import"]);

  files.isTrusted = false;
  await expect(select(path)).rejects.toThrow("Attachment Gateway changed or is unavailable");
});

const UNSUPPORTED = "native_import_unsupported";
it.each([
  [501, { code: UNSUPPORTED, error: "no" }, 2, "no"],
  [501, { code: "other", error: "no" }, 1, "no"],
  [500, { code: UNSUPPORTED }, 1, "Attachment import failed (500)"],
  [403, { code: "SIGNATURE_INVALID", error: "no" }, 1, "no [SIGNATURE_INVALID]"],
  [200, { code: UNSUPPORTED }, 1, "Invalid attachment import receipt"],
  [200, { file_uuid: "f", size: 5 }, 1, "Attachment import integrity mismatch"],
  [200, { file_uuid: "f", sha256: sha256("other") }, 1, "Attachment import integrity mismatch"],
  [200, { file_uuid: "f".repeat(65_536) }, 1, "Attachment import response is too large"],
  [200, [], 1, "Invalid attachment import response"],
])("answers a gateway's %i with %j after %i requests", async (status, fields, requests, message) => {
  files.answer = (_, response) => response.writeHead(status).end(JSON.stringify(fields));
  const { token } = await select(files.write("a.txt", "text"));
  const failure = await importFile(token).catch((error: Error) => error);
  expect(failure).toEqual(new Error(message));
  expect(files.asked).toHaveLength(requests);
});

it("follows no redirect, which would take the token along", async () => {
  files.answer = (_, response) => response.writeHead(307, { location: "/elsewhere" }).end("{}");
  const { token } = await select(files.write("a.txt", "text"));
  await expect(importFile(token)).rejects.toThrow();
  expect(files.asked).toHaveLength(1);
});

it("knows an image by its first bytes, and limits each kind of file", () => {
  const jpeg = Buffer.from("ffd8ffe0", "hex");
  const kinds: [string, string | Buffer, string][] = [
    ["a.PNG", jpeg, "image/jpeg"],
    ["a.png", "text", "image/png"],
    ["a.webp", "RIFF\0\0\0\0WEBP", "image/webp"],
    ["a.pdf", jpeg, "application/pdf"],
    ["a.unknown", "Grüße", "text/plain"],
    [".png", "a\0b", "application/octet-stream"],
    ["a", jpeg, "application/octet-stream"],
  ];
  for (const [name, bytes, mime] of kinds) expect(mimeFor(name, Buffer.from(bytes))).toBe(mime);
  const limits: [string, number][] = [
    ["image/png", 5_242_880],
    ["message/rfc822", 2_000_000],
    ["text/plain", 52_428_800],
  ];
  for (const [mime, limit] of limits) {
    assertSize(limit, mime);
    expect(() => assertSize(limit + 1, mime)).toThrow("size limit");
  }
});
