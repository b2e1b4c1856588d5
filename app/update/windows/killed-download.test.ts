/*
 * Checks that a download can die at any counted change of the disk without leaving a broken
 * installer on offer. A bundled child program replaces file functions with counting ones and kills
 * itself when the count reaches a given number. A first run without a kill tells how many changes
 * there are; then one child dies at each of them, in a folder of its own. After each death the
 * updater of this process starts on that folder and must complete the download.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { build } from "esbuild";
import { expect, it } from "vitest";
import { TestUpdates } from "../testing.ts";

/** Looks for an update and fetches it, and dies right before its n-th change of the disk. */
const PROGRAM = `
  import fs from "node:fs/promises";
  import { syncBuiltinESMExports } from "node:module";
  import { TestUpdates } from "../testing.ts";

  const [folder, address, last] = process.argv.slice(2);
  let changes = 0;
  function watch(owner, ...names) {
    for (const name of names) {
      const real = owner[name];
      owner[name] = function (...words) {
        if (++changes === Number(last)) process.kill(process.pid, "SIGKILL");
        return real.apply(this, words);
      };
    }
  }
  const file = await fs.open(process.argv[1]);
  await file.close();
  watch(Object.getPrototypeOf(file), "writeFile", "sync", "close");
  watch(fs, "mkdir", "open", "rename", "rm");
  syncBuiltinESMExports();

  const test = new TestUpdates(folder);
  test.releases.address = address;
  await test.start();
  await test.ask("downloadUpdate");
  if (test.state.status !== "downloaded") throw new Error(JSON.stringify(test.state));
  console.log(changes);
  process.exit();
`;

it("offers a whole installer or none after a kill at any moment, and fetches it then", async () => {
  const test = new TestUpdates();
  // It comes in one piece, or the disk would change more often in one run than in another.
  test.releases.offer({ version: "2.5.0", installerBytes: 1000 });
  await test.start();
  const program = join(test.folder, "program.mjs");
  // resolveDir lets the program's import of ../testing.ts resolve from this folder, although the
  // bundle is written elsewhere.
  await build({
    stdin: { contents: PROGRAM, resolveDir: import.meta.dirname },
    outfile: program,
    bundle: true,
    platform: "node",
    format: "esm",
    target: "node20",
    logLevel: "error",
  });
  const data = (name: string) => join(test.folder, name);
  const run = async (name: string, last: number) => {
    mkdirSync(data(name));
    const words = [program, data(name), test.releases.address, String(last)];
    const child = spawn(process.execPath, words, { stdio: ["ignore", "pipe", "inherit"] });
    let output = "";
    child.stdout.on("data", (text) => {
      output += text;
    });
    // The close event comes after the output has ended, so the printed number is complete.
    const [, signal] = await once(child, "close");
    return { output, signal };
  };

  // The count starts at 1, so 0 is never reached: this run goes to its end and prints its number
  // of changes.
  const { output } = await run("whole", 0);
  const changes = Number(output);
  expect(changes).toBeGreaterThan(10);
  // Sorted as text below, where false comes before true: once one kill leaves an installer, the
  // later ones must too.
  const offered: boolean[] = [];
  for (let last = 1; last <= changes; last++) {
    const name = `killed-${last}`;
    expect((await run(name, last)).signal).toBe("SIGKILL");
    test.restart({ userDataDir: data(name) });
    const { status } = await test.updates.handlers.getUpdateState();
    offered.push(status === "downloaded");
    expect(await test.ask("downloadUpdate")).toMatchObject({ status: "downloaded" });
    const downloads = join(data(name), "update-downloads");
    // An exact list, so a .part or .tmp file left by the kill would fail here.
    expect(readdirSync(downloads)).toEqual(["Pellowmarsh-2.5.0-win-x64.exe", "windows-update-cache.json"]);
  }
  // An early death leaves no update to offer, a late one the whole installer.
  expect(offered).toEqual([...offered].sort());
  // Both answers must occur, or the order above would hold without showing anything.
  expect(new Set(offered).size).toBe(2);
  await test.clear();
});
