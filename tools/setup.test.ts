import { spawn } from "node:child_process";
import { once } from "node:events";
import { copyFileSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";

/** A stand-in for npm. Its first run hangs until a signal, and then tidies up for as long as the test says. */
const NPM = `
  const { appendFileSync, existsSync } = require("node:fs");
  const isFirst = !existsSync("notes");
  const note = (text) => appendFileSync("notes", text + "\\n");
  const end = (status) => { note("ends"); process.exit(status); };
  const tidyUp = () => setInterval(() => existsSync("untidy") || end(1), 10);
  process.on("SIGINT", tidyUp).on("SIGHUP", tidyUp);
  note("begins");
  if (!isFirst) end(0);
  setInterval(() => {}, 1000);
  console.log("npm works");
`;

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "setup-"));
  mkdirSync(join(folder, "tools"));
  mkdirSync(join(folder, "node_modules"));
  for (const name of ["setup.mjs", "lock-address.mjs"]) {
    copyFileSync(join(import.meta.dirname, name), join(folder, "tools", name));
  }
  writeFileSync(join(folder, "package.json"), "{}");
  writeFileSync(join(folder, "package-lock.json"), "{}");
  writeFileSync(join(folder, "npm-cli.js"), NPM);
});
afterEach(() => rmSync(folder, { recursive: true }));

function start() {
  const script = 'import("./tools/setup.mjs").then(({ ensurePackages }) => ensurePackages())';
  const child = spawn(process.execPath, ["--eval", script], {
    cwd: folder,
    env: { ...process.env, npm_execpath: join(folder, "npm-cli.js") },
    // A terminal sends its signals to the whole group.
    detached: true,
  });
  const saying = async (words: string) => {
    for await (const text of child.stdout.setEncoding("utf8").iterator({ destroyOnReturn: false })) {
      if (String(text).includes(words)) return;
    }
    throw new Error(`It ended, and never said "${words}".`);
  };
  return { pid: child.pid ?? 0, end: once(child, "exit"), saying };
}

test.each([
  ["a Ctrl-C", "SIGINT", [1, null]],
  ["its terminal was closed", "SIGHUP", [null, "SIGHUP"]],
])(
  "a start waits until the one before it has left the packages alone, also after %s",
  async (_, signal, end) => {
    const first = start();
    await first.saying("npm works");
    writeFileSync(join(folder, "untidy"), "");
    process.kill(-first.pid, signal);
    const second = start();
    await second.saying("Waiting");
    rmSync(join(folder, "untidy"));
    expect([await first.end, await second.end]).toEqual([end, [0, null]]);
    expect(readFileSync(join(folder, "notes"), "utf8")).toBe("begins\nends\nbegins\nends\n");
  },
);
