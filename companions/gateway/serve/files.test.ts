import { execFileSync } from "node:child_process";
import { createHash, randomUUID } from "node:crypto";
import { appendFileSync, lstatSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { freePort, installTestRuntime, TestProfile } from "../testing.ts";

let runtime: Awaited<ReturnType<typeof installTestRuntime>>;
let profile: TestProfile;
let port: number;

beforeAll(async () => {
  runtime = await installTestRuntime();
  profile = new TestProfile(runtime.launcher);
  port = await freePort();
  profile.serve(port);
  await profile.control.until("started");
});
afterAll(async () => {
  await profile.remove();
  runtime.remove();
});

const TALK = "agent:main:talk";
const CONTENT = "Grüße";
const digest = (text: string) => createHash("sha256").update(text).digest("hex");

async function call(path: string, options: RequestInit = {}, headers: Record<string, string> = {}) {
  const response = await fetch(`http://127.0.0.1:${port}/api/${path}`, {
    ...options,
    headers: { authorization: profile.authorization, "x-pellowmarsh-session-key": TALK, ...headers },
  });
  return { status: response.status, text: await response.text() };
}

/** What the shell says about a file that the user has chosen. */
function select(name: string, changes: object = {}) {
  const path = join(profile.userData, name);
  writeFileSync(path, CONTENT);
  const { dev, ino, mtimeNs, ctimeNs, birthtimeNs } = lstatSync(path, { bigint: true });
  const identity = { dev, ino, mtimeNs, ctimeNs, birthtimeNs };
  return {
    v: 1,
    id: randomUUID(),
    instanceId: profile.instanceId,
    sessionKey: TALK,
    senderId: 1,
    sessionId: "s",
    sessionEpoch: 0,
    path,
    name,
    mime: "text/plain",
    size: Buffer.byteLength(CONTENT),
    ...Object.fromEntries(Object.entries(identity).map(([key, value]) => [key, String(value)])),
    sha256: digest(CONTENT),
    expiresAt: Date.now() + 60_000,
    ...changes,
  };
}

async function importFile(selection: object, sign = (text: string) => profile.proof(text)) {
  const text = Buffer.from(JSON.stringify(selection)).toString("base64url");
  const signature = sign(`pellowmarsh-native-attachment-v1\n${text}`);
  const body = JSON.stringify({ selection: text });
  const headers = { "x-pellowmarsh-native-signature": signature };
  const answer = await call("v1/files/native-import", { method: "POST", body }, headers);
  return { status: answer.status, ...JSON.parse(answer.text) };
}

test("takes exactly the file that the user chose, once, and gives it back to its conversation alone", async () => {
  const selection = select("chosen.txt");
  const sha256 = digest(CONTENT);
  expect(await importFile(selection)).toMatchObject({ status: 200, size: 7, sha256 });
  expect(await importFile(selection)).toMatchObject({ status: 409, code: "SELECTION_USED" });
  expect(await call(`v1/attachments/${sha256}`)).toEqual({ status: 200, text: CONTENT });
  const stranger = await call(`v1/attachments/${sha256}`, {}, { "x-pellowmarsh-session-key": "other" });
  expect(stranger.status).toBe(404);

  const changedBy = async (change: (path: string) => void) => {
    const changed = select("changed.txt");
    change(changed.path);
    const { code } = await importFile(changed);
    rmSync(changed.path);
    return code;
  };
  const replaced = await Promise.all([
    importFile(select("signed.txt"), (text) => profile.proof(`${text} `)),
    importFile(select("late.txt", { expiresAt: Date.now() })),
    importFile(select("launch.txt", { instanceId: randomUUID() })),
    importFile(select("talk.txt", { sessionKey: "other" })),
  ]);
  expect(replaced.map(({ code }) => code)).toEqual([
    "SIGNATURE_INVALID",
    "SELECTION_EXPIRED",
    "SELECTION_FOREIGN",
    "SELECTION_FOREIGN",
  ]);
  const changes = [
    (path: string) => appendFileSync(path, "!"),
    (path: string) => {
      renameSync(path, `${path}.old`);
      symlinkSync(`${path}.old`, path);
    },
    (path: string) => {
      rmSync(path);
      execFileSync("mkfifo", [path]);
    },
  ];
  for (const change of changes) expect(await changedBy(change)).toBe("FILE_CHANGED");
});

test("takes an upload whose parts are complete", async () => {
  const form = new FormData();
  form.append("file", new Blob(["uploaded"], { type: "text/csv" }), "ü.csv");
  const upload = () => call("v1/files/upload", { method: "POST", body: form });
  expect((await upload()).status).toBe(400);
  form.append("mime", "text/csv");
  expect(JSON.parse((await upload()).text)).toMatchObject({ size: 8, sha256: digest("uploaded") });
});

test("names a workspace file only to its own desktop, and never through a link", async () => {
  const workspace = join(profile.home, "workspace");
  writeFileSync(join(workspace, "größe.txt"), "");
  symlinkSync(join(workspace, "größe.txt"), join(workspace, "link.txt"));
  const { workspaceBinding } = JSON.parse((await call("companion/workspace")).text);
  const describe = async (path: string, signedPath = path) => {
    const signed = `{"v":1,"instanceId":"${profile.instanceId}","sessionKey":"${TALK}","path":"${signedPath}","workspaceBinding":"${workspaceBinding}"}`;
    const signature = profile.proof(`pellowmarsh-native-workspace-file-v1\n${signed}`);
    const query = new URLSearchParams({ path, workspaceBinding });
    const headers = { "x-pellowmarsh-native-signature": signature };
    return JSON.parse((await call(`v1/workspace-files/metadata?${query}`, {}, headers)).text);
  };
  const { ino, size } = lstatSync(join(workspace, "größe.txt"));
  expect(await describe("größe.txt")).toMatchObject({
    relativePath: "größe.txt",
    sourcePath: join(workspace, "größe.txt"),
    workspace,
    identity: { ino: String(ino), size: String(size) },
  });
  expect(await describe("größe.txt", "other.txt")).toMatchObject({ code: "SIGNATURE_INVALID" });
  expect(await describe("link.txt")).toMatchObject({ code: "FILE_NOT_FOUND" });
});

test("tells where the page of a working copy lies", async () => {
  const made = await call("companion/artifacts", { method: "POST", body: "{}" });
  const { document } = JSON.parse(made.text);
  const describe = async (query: string) =>
    JSON.parse(
      (await call(`v1/artifact-documents/${document.id}/working-file?format=metadata${query}`)).text,
    );
  expect(await describe("&pagePath=notes.html")).toEqual({
    documentId: document.id,
    pagePath: "notes.html",
    sourcePath: join(document.directory, "notes.html"),
    workspace: join(profile.home, "workspace"),
    mime: "text/html",
  });
  expect(await describe("&pagePath=style.css")).toMatchObject({ code: "FILE_NOT_FOUND" });
});
