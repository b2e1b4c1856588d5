import { readFileSync, statSync, utimesSync } from "node:fs";
import { rename } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { suggestedFileName } from "./file-names.ts";
import { sha256, TestFiles } from "./testing.ts";

/** How long the disk takes to make a file. */
const disk = vi.hoisted(() => ({ makesFile: async () => {} }));
vi.mock("node:fs/promises", async (load) => {
  const real = await load<typeof import("node:fs/promises")>();
  const open: typeof real.open = (...words) => disk.makesFile().then(() => real.open(...words));
  return { ...real, open, rename: vi.fn(real.rename) };
});

let files: TestFiles;
beforeEach(async () => {
  files = await new TestFiles().start();
  files.write("report.pdf", "what was there");
  files.host.answers.chooseSavePath = () => join(files.folder, "report.pdf");
});
afterEach(async () => {
  vi.unstubAllGlobals();
  await files.end();
});

const CONTENT = Buffer.alloc(200_000, "The report. ");
const REQUEST = {
  gatewayInstanceId: "launch",
  sessionKey: "main",
  sha256: sha256(CONTENT),
  name: "report.pdf",
};
const saved = () => readFileSync(join(files.folder, "report.pdf"));

it("saves an attachment whole, for its user alone", async () => {
  files.answer = (_, response) => response.end(CONTENT);
  expect(await files.call("saveAttachment", REQUEST)).toEqual({ status: "saved" });
  expect(saved().equals(CONTENT)).toBe(true);
  expect(statSync(join(files.folder, "report.pdf")).mode & 0o777).toBe(0o600);
  expect(files.names).toEqual(["report.pdf"]);
});

it("saves it also when memory is cleaned up before the disk is ready", async () => {
  setFlagsFromString("--expose-gc");
  const cleanUp = runInNewContext("gc") as () => void;
  disk.makesFile = async () => {
    for (let round = 0; round < 3; round++) {
      await sleep(1);
      cleanUp();
    }
  };
  files.answer = (_, response) => response.end(CONTENT);
  expect(await files.call("saveAttachment", REQUEST)).toEqual({ status: "saved" });
  disk.makesFile = async () => {};
});

it("is finished when the application is quit meanwhile, also on a slow disk", async () => {
  let saving: Promise<unknown> = Promise.resolve();
  await new Promise<void>((begins) => {
    disk.makesFile = async () => {
      begins();
      await sleep(50);
    };
    saving = files.call("saveArtifact", { data: Uint8Array.from(CONTENT) });
  });
  await files.quit();
  expect(saved().equals(CONTENT)).toBe(true);
  await saving;
  disk.makesFile = async () => {};
});

it("keeps no quit waiting for an attachment, which is lost with its gateway", async () => {
  files.answer = (_, response) => response.end(CONTENT);
  let haveDiskReady = () => {};
  await new Promise<void>((begins) => {
    disk.makesFile = () => {
      begins();
      return new Promise((resolve) => {
        haveDiskReady = resolve;
      });
    };
    files.call("saveAttachment", REQUEST).catch(() => {});
  });
  disk.makesFile = async () => {};
  await files.quit();
  haveDiskReady();
});

it("waits for a virus scanner that holds the new file for a moment", async () => {
  vi.mocked(rename).mockRejectedValueOnce(Object.assign(new Error("held"), { code: "EPERM" }));
  files.answer = (_, response) => response.end(CONTENT);
  expect(await files.call("saveAttachment", REQUEST)).toEqual({ status: "saved" });
});

/** Sends half of the file. When there is a part file to lose, something happens, and the rest follows. */
function interrupt(happens: () => void) {
  files.answer = async (_, response) => {
    response.write(CONTENT.subarray(0, 100_000));
    while (files.names.length === 1) await new Promise((resolve) => setTimeout(resolve, 5));
    happens();
    response.end(CONTENT.subarray(100_000));
  };
}

it.each([
  ["its bytes are others", () => (files.answer = (_, response) => void response.end("something else"))],
  ["the gateway has none", () => (files.answer = (_, response) => void response.writeHead(404).end("{}"))],
  ["the page goes away", () => interrupt(() => files.window.page.destroyed.raise())],
  ["the page shows something else", () => interrupt(() => (files.isTrusted = false))],
  [
    "another gateway takes over",
    () => interrupt(() => (files.snapshot = { ...files.snapshot, authToken: "b" })),
  ],
  [
    "the application ends",
    () =>
      interrupt(() => {
        files.leave();
        expect(files.names).toEqual(["report.pdf"]);
      }),
  ],
  ["the transfer stalls", () => interrupt(() => void files.clock.advance(300_000))],
  [
    "its body doesn't end when it is stopped",
    () => {
      // Like a body of Node.js whose last bytes have come, but aren't read yet.
      const pull = () => files.clock.advance(300_000).then(() => new Promise<void>(() => {}));
      vi.stubGlobal("fetch", async () => new Response(new ReadableStream({ pull })));
    },
  ],
])("leaves everything as it was when %s", async (_, prepare) => {
  prepare();
  await expect(files.call("saveAttachment", REQUEST)).rejects.toThrow(/^Attachment save failed$/);
  expect(saved().toString()).toBe("what was there");
  expect(files.names).toEqual(["report.pdf"]);
});

it("removes what a killed save has left in the folder, a day later", async () => {
  const part = (last: number) => `.pellowmarsh-save-01234567-89ab-4cde-8f01-23456789abc${last}.part`;
  const yesterday = Date.now() / 1000 - 25 * 60 * 60;
  for (const name of [part(0), part(1), `x${part(2)}`]) files.write(name, "half");
  for (const name of [part(1), `x${part(2)}`]) utimesSync(join(files.folder, name), yesterday, yesterday);
  files.answer = (_, response) => response.end(CONTENT);
  await files.call("saveAttachment", REQUEST);
  await vi.waitFor(() => expect(files.names).toEqual([part(0), "report.pdf", `x${part(2)}`]));
});

it("asks the gateway for nothing when the user or the request is not clear", async () => {
  files.host.answers.chooseSavePath = () => null;
  expect(await files.call("saveAttachment", REQUEST)).toEqual({ status: "cancelled" });
  const wrong = [
    { sha256: REQUEST.sha256.toUpperCase() },
    { path: "/etc/passwd" },
    { gatewayInstanceId: "old" },
  ];
  for (const change of wrong) {
    await expect(files.call("saveAttachment", { ...REQUEST, ...change })).rejects.toThrow(
      "Attachment save failed",
    );
  }
  expect([files.asked.length, files.host.asked("chooseSavePath").length]).toEqual([0, 1]);
});

it("saves exactly the bytes of an artifact, or leaves nothing behind", async () => {
  const { buffer } = Uint8Array.from(Buffer.from("<artifact>"));
  for (const data of [new DataView(buffer, 1, 8), new Uint8Array(buffer, 1, 8), buffer.slice(1, 9)]) {
    files.write("report.pdf", "");
    expect(await files.call("saveArtifact", { data, name: "a/b.txt" })).toEqual({ status: "saved" });
    expect(saved().toString()).toBe("artifact");
  }
  expect(files.host.asked("chooseSavePath")).toMatchObject(Array(3).fill({ suggested: "b.txt" }));
  await expect(files.call("saveArtifact", { data: "text" })).rejects.toThrow("Invalid file data");
  files.host.answers.chooseSavePath = () => files.folder;
  await expect(files.call("saveArtifact", { data: buffer })).rejects.toThrow();
  expect(files.names).toEqual(["report.pdf"]);
});

it.each([
  ["C:\\Users\\ann\\plan.md", "plan.md"],
  ["../../.profile", "profile"],
  ['a<b>:c|d?*"e\n.txt', "a_b__c_d___e_.txt"],
  ["invoice\u202efdp.exe", "invoice_fdp.exe"],
  ["...", "file"],
  [undefined, "file"],
  [`${"报告".repeat(60)}.final.pdf`, `${"报告".repeat(41)}报.pdf`],
])("suggests for %j the name %s", (name, expected) => {
  expect(suggestedFileName(name, "file")).toBe(expected);
});
