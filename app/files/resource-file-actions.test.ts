/*
 * Runs the source and workspace file actions against a gateway whose next answer each test writes
 * with tell, and then looks at which host calls were made. The metadata is built from real files,
 * because the actions compare it with the disk. The page and workspace variables are shared:
 * beforeEach fills them, and the builders read them when they are called, so a test may point page
 * at another file first. Refusals are checked twice over, by the error and, in most tables, by the
 * absence of any opened or shown path.
 */
import { lstatSync, mkdirSync, rmSync, symlinkSync } from "node:fs";
import { realpath } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import {
  type FileActionDeps,
  performSourceFileAction,
  performWorkspaceFileAction,
  workspaceFileIdentityMatches,
} from "./resource-file-actions.ts";
import { TestFiles } from "./testing.ts";

let files: TestFiles;
let workspace: string;
let page: string;
beforeEach(async () => {
  files = await new TestFiles().start();
  workspace = join(files.folder, "workspace");
  mkdirSync(join(workspace, "site"), { recursive: true });
  page = files.write("workspace/site/index.html", "<p>");
});
afterEach(() => files.end());

const SESSION = { gatewayInstanceId: "launch", sessionKey: "main" };
const SOURCE = { ...SESSION, documentId: "doc_1", action: "reveal" } as const;
/**
 * An answer that passes every check as it stands. The changes are spread last, so that each case
 * spoils just the field it names.
 */
const source = (changes: object = {}) => ({
  documentId: "doc_1",
  pagePath: "index.html",
  sourcePath: page,
  workspace,
  mime: "text/html",
  ...changes,
});

/** The gateway says this of a file. */
function tell(metadata: object | string | Buffer): void {
  // Strings and buffers go out as they are, which lets a test send too many bytes or broken UTF-8;
  // objects become JSON.
  const text =
    typeof metadata === "string" || Buffer.isBuffer(metadata) ? metadata : JSON.stringify(metadata);
  files.answer = (_, response) => response.end(text);
}

const FILE = { ...SESSION, path: "site/index.html", workspaceBinding: "w", action: "open" };
function workspaceFile(changes: object = {}) {
  // The nanosecond times exist only on a status read with bigint, and JSON cannot carry a BigInt,
  // so each value is turned into a decimal string below.
  const { dev, ino, size, mtimeNs, ctimeNs } = lstatSync(page, { bigint: true });
  const identity = Object.fromEntries(
    Object.entries({ dev, ino, size, mtimeNs, ctimeNs }).map(([name, value]) => [name, String(value)]),
  );
  const { path: relativePath, workspaceBinding } = FILE;
  return { workspaceBinding, relativePath, sourcePath: page, workspace, identity, ...changes };
}

it("opens and shows the agent's files", async () => {
  tell(source());
  await files.call("sourceFileAction", SOURCE);
  // The two actions expect answers of different shapes, so the answer has to be replaced between
  // the calls.
  tell(workspaceFile());
  expect(await files.call("workspaceFileAction", FILE)).toEqual({ ok: true });
  expect([files.host.asked("revealPath"), files.host.asked("openPath")]).toEqual([[page], [page]]);
  files.host.answers.openPath = () => "No program can open it.";
  tell(source());
  const open = files.call("sourceFileAction", { ...SOURCE, action: "open" });
  await expect(open).rejects.toThrow("No program can open it.");
});

it.each([
  ["another document", () => source({ documentId: "doc_2" }), "Invalid source file metadata"],
  ["another page", () => source({ pagePath: "notes.html" }), "Invalid source file metadata"],
  ["no page", () => source({ sourcePath: files.write("a.sh", "") }), "Invalid source file metadata"],
  ["a file outside", () => source({ sourcePath: files.write("a.html", "") }), "Source file identity changed"],
  [
    "a path with a step back",
    () => source({ workspace: `${workspace}/site/..` }),
    "Source file identity changed",
  ],
  ["too much", () => " ".repeat(65_537), "Source metadata is too large"],
])("does not open a source when the gateway names %s", async (_, metadata, message) => {
  // The table holds functions because page and workspace are still unset when it is built; only
  // here, after beforeEach, can the metadata be made.
  tell(metadata());
  // Naming the page is what makes the "another page" case fail: without a pagePath, any HTML page
  // that the gateway names would do.
  const action = files.call("sourceFileAction", { ...SOURCE, pagePath: "index.html" });
  await expect(action).rejects.toThrow(message);
  expect(files.host.asked("revealPath")).toEqual([]);
});

const depsOn = (platform: NodeJS.Platform, realpathThere: FileActionDeps["realpath"]) => ({
  fetch,
  fileManager: files.host.fileManager,
  platform,
  // Every call makes a new object, which still passes as the same connection, since the fields are
  // compared and not the references.
  connection: () => ({
    instanceId: "launch",
    profile: "",
    url: files.snapshot.httpUrl ?? "",
    authToken: "",
    nonce: "",
  }),
  realpath: realpathThere,
});

it("only shows a file in its folder where the system would run it", async () => {
  // Pointing page at the new file makes workspaceFile take its identity and sourcePath from there.
  // The one file is then opened on Linux and only shown on Windows, capitals in its ending
  // notwithstanding.
  page = files.write("workspace/site/tides.PY", "");
  const path = "site/tides.PY";
  tell(workspaceFile({ relativePath: path }));
  for (const platform of ["linux", "win32"] as const) {
    await performWorkspaceFileAction({ ...FILE, path }, depsOn(platform, realpath));
  }
  expect([files.host.asked("openPath"), files.host.asked("revealPath")]).toEqual([[page], [page]]);
});

it("takes a path only as the disk spells it", async () => {
  tell(source());
  // Where letter case makes no difference, the file would be found all the same.
  const deps = depsOn("linux", async (path) => (await realpath(path)).replace("index", "Index"));
  await expect(performSourceFileAction(SOURCE, deps)).rejects.toThrow("Source file identity changed");
});

// In the "no proper text" case, latin1 writes the last character as the single byte 0xFF, which
// never occurs in UTF-8, so decoding fails although the rest is sound JSON.
it.each([
  ["another file", () => workspaceFile({ relativePath: "other" })],
  ["a file elsewhere in the workspace", () => workspaceFile({ sourcePath: files.write("workspace/b", "") })],
  ["a file that has changed", () => workspaceFile({ identity: { ...workspaceFile().identity, size: "9" } })],
  ["no proper text", () => Buffer.from(JSON.stringify(workspaceFile({ more: "\xff" })), "latin1")],
  [
    "what is behind a link by now",
    () => {
      // Taken before the folder is swapped for a link, so that it describes the file as the
      // gateway saw it. Afterwards the same path resolves into the private folder.
      const metadata = workspaceFile();
      rmSync(join(workspace, "site"), { recursive: true });
      mkdirSync(join(files.folder, "private"));
      files.write("private/index.html", "<p>");
      symlinkSync(join(files.folder, "private"), join(workspace, "site"));
      return metadata;
    },
  ],
])("opens no workspace file when the gateway names %s, and does not say why", async (_, metadata) => {
  tell(metadata());
  // The pattern is anchored at both ends, so a message with the reason added to it would fail the
  // test.
  await expect(files.call("workspaceFileAction", FILE)).rejects.toThrow(/^Workspace file action failed$/);
  expect(files.host.asked("openPath")).toEqual([]);
});

it("asks for no path that could lead out of the workspace", async () => {
  for (const path of ["../a", "a//b", "/etc/passwd", "a/./b", "a\\b", "C:a", " a"]) {
    await expect(files.call("workspaceFileAction", { ...FILE, path })).rejects.toThrow();
  }
  // The request is parsed before anything else, so a bad path never gets as far as the gateway.
  expect(files.asked).toEqual([]);
});

it("does not compare the one time that Windows tells differently", () => {
  const status = lstatSync(page, { bigint: true });
  // A ctimeNs of "1" does not match the file. Windows lets that pass, but the number 1 fails even
  // there, because the value still has to be a string of digits.
  const identity = { ...workspaceFile().identity, ctimeNs: "1" };
  expect(workspaceFileIdentityMatches(identity, status, "win32")).toBe(true);
  expect(workspaceFileIdentityMatches(identity, status, "linux")).toBe(false);
  expect(workspaceFileIdentityMatches({ ...identity, ctimeNs: 1 }, status, "win32")).toBe(false);
});
