/*
 * Runs the file and folder choosers through the TestFiles set-up, with the user's answer to the
 * dialog scripted in files.host.answers.choosePaths. The files and links are real ones in a folder
 * that beforeEach makes anew, since the results depend on what the disk says about them. Each
 * answer has to be set before the call that opens the dialog.
 */
import { mkdirSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { projectDirectoryDialogOptions } from "./project-directory-picker.ts";
import { TestFiles } from "./testing.ts";

let files: TestFiles;
beforeEach(async () => {
  files = await new TestFiles().start();
});
afterEach(() => files.end());

function choose(...paths: readonly string[]): Promise<readonly string[]> {
  files.host.answers.choosePaths = () => paths;
  return files.call("chooseLocalFilePaths", { gatewayInstanceId: "launch" });
}
const CHANGED = "Local file selection changed or is unavailable; select a regular file again";

it("gives the true paths of regular files, or none at all", async () => {
  mkdirSync(join(files.folder, "real"));
  symlinkSync(join(files.folder, "real"), join(files.folder, "linked"));
  const path = files.write("real/a.txt", "text");
  symlinkSync(path, join(files.folder, "link.txt"));
  // A linked folder on the way is followed: lstat refuses a link only as the last part of a path,
  // so linked/a.txt counts as a regular file and resolves to real/a.txt.
  expect(await choose(join(files.folder, "linked", "a.txt"))).toEqual([path]);
  expect(await choose()).toEqual([]);
  await expect(choose(path, join(files.folder, "link.txt"))).rejects.toThrow(CHANGED);
  await expect(choose(path, join(files.folder, "missing"))).rejects.toThrow(CHANGED);
  // Repeats count too: the same path eleven times is over the limit of ten.
  await expect(choose(...Array(11).fill(path))).rejects.toThrow("Select at most 10 files");
});

it("gives none to a page that took any step meanwhile", async () => {
  const path = files.write("a.txt", "text");
  files.host.answers.choosePaths = () => {
    // Raised while the dialog is still open; even a step within the document ends the call.
    files.window.page.navigationStarted.raise({ url: "", isTopFrame: true, sameDocument: true });
    return [path];
  };
  const chosen = files.call("chooseLocalFilePaths", { gatewayInstanceId: "launch" });
  await expect(chosen).rejects.toThrow("Local file selection expired; select again");
  expect(await choose(path)).toEqual([path]);
});

it("lets the user choose one folder for a project", async () => {
  const choose = (...paths: readonly string[]) => {
    files.host.answers.choosePaths = () => paths;
    return files.call("chooseProjectDirectory", { initialPath: " /work " });
  };
  expect(await choose("/work/a/../b/")).toEqual({ path: "/work/b" });
  expect(await choose()).toBeNull();
  expect(files.host.asked("choosePaths")).toMatchObject([{ kind: "folder", startFolder: "/work" }, {}]);
  // The blank trims to nothing, so startFolder is left out altogether.
  expect(projectDirectoryDialogOptions("darwin", { initialPath: " " })).toEqual({
    kind: "folder",
    canCreate: true,
  });
});
