/*
 * Runs the updater against a test release service and plays through the Windows download: both
 * sources, the checksums, the signature, the kept file and its description. Before each test a
 * release of 200,000 bytes is offered and the updater starts with oss as its source. Tests then
 * set faults on the service, exchange files in the folder or change what the signature check
 * answers, and look at the state, the folder and the requests that arrived. A restart on the same
 * folder shows what has outlived the process.
 */
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { open } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { Fault } from "../../../companions/common/control.ts";
import { assetOf } from "../../../companions/services/releases/packages.ts";
import { TestUpdates } from "../testing.ts";
import { streamResponseToVerifiedFile } from "./verified-file.ts";

const environment = { PELLOWMARSH_DESKTOP_UPDATE_SOURCE: "oss" };
const RELEASE = { version: "2.5.0", installerBytes: 200_000 };
const INSTALLER = "Pellowmarsh-2.5.0-win-x64.exe";

let test: TestUpdates;
beforeEach(async () => {
  test = new TestUpdates();
  test.releases.offer(RELEASE);
  // A failed download is written to console.error, and many tests here make it fail on purpose.
  vi.spyOn(console, "error").mockImplementation(() => {});
  await test.start({ environment });
});
afterEach(() => test.clear());

const folder = () => join(test.folder, "update-downloads");
const files = () => (existsSync(folder()) ? readdirSync(folder()).sort() : []);
/**
 * Called without arguments it hands over an empty list, which takes earlier faults away.
 */
const fail = (...faults: readonly Partial<Fault>[]) =>
  test.releases.control.setFaults(
    faults.map((fault, index) => ({ id: `${index}`, do: "status", at: "", ...fault })),
  );
/**
 * Counts the probe of a source too, not just the transfer.
 */
const transfers = () => test.releases.asked.filter((request) => request.endsWith(".exe")).length;
const wholeInstaller = async () => {
  const hash = createHash("sha256");
  for await (const piece of assetOf(RELEASE, INSTALLER)?.read() ?? []) hash.update(piece);
  return hash.digest("hex");
};
const savedInstaller = () =>
  createHash("sha256")
    .update(readFileSync(join(folder(), INSTALLER)))
    .digest("hex");

it("fetches 50 MB, and offers them after a restart without asking anybody", async () => {
  test.releases.offer({ version: "2.5.0", installerBytes: 50_000_000 });
  await test.ask("checkForUpdates");
  await test.until("downloaded");
  const steps = test.published.map(({ progress }) => progress);
  // Progress is published in whole percents; more than 20 different values show that it moves
  // while the bytes arrive.
  expect(new Set(steps).size).toBeGreaterThan(20);
  // Emptied, so that the last line sees just the requests made after the restart.
  test.releases.asked.length = 0;
  test.restart({ environment });
  // The kept installer shows up when the state is asked for, not right at the restart.
  expect(test.state.status).toBe("idle");
  expect(await test.updates.handlers.getUpdateState()).toMatchObject({
    status: "downloaded",
    latestVersion: "2.5.0",
    releaseUrl: `${test.releases.address}/mirror/v2.5.0/${INSTALLER}`,
  });
  expect(test.releases.asked).toEqual([]);
});

it.each([
  ["has changed bytes", { do: "wrong" }],
  ["breaks off", { do: "cut" }],
  ["is a page for people", { do: "garbage" }],
  ["is missing", { do: "old" }],
] as const)("takes the installer from the other source when the first one %s", async (_, fault) => {
  // skip lets the first request, the probe, through, so that the fault strikes the transfer.
  fail({ at: `releases GET /mirror/v2.5.0/${INSTALLER}`, skip: 1, ...fault });
  await test.ask("checkForUpdates");
  await test.until("downloaded");
  expect(test.state).toMatchObject({ source: "github", fallbackUsed: true, error: null });
  expect(files()).toEqual([INSTALLER, "windows-update-cache.json"]);
  expect(savedInstaller()).toBe(await wholeInstaller());
  // There is one report for the whole download, so a source that failed first doesn't make it a
  // failure.
  expect(test.reports.at(-1)).toMatchObject({ outcome: "success", updateStage: "download" });
});

it.each([
  ["malformed", { do: "garbage" }],
  ["endless", { do: "flood" }],
  ["missing", { do: "status", status: 404, times: 3 }],
] as const)("asks the code host for the checksums when the mirror's are %s", async (_, fault) => {
  fail({ at: "releases GET /mirror/*/SHA256SUMS", ...fault });
  await test.ask("checkForUpdates");
  await test.until("downloaded");
  // A 404 is tried three times, which logs two retries and uses up the fault. A malformed or
  // endless list is integrity_failed, and that isn't repeated.
  expect(test.logged("update_checksum_fetch_retry")).toHaveLength(fault.do === "status" ? 2 : 0);
});

it("says that both installers are wrong, keeps neither, and fetches again when the user wants", async () => {
  // The pattern covers both sources, so the second one can't help.
  fail({ at: `releases GET /*/${INSTALLER}`, do: "wrong" });
  await test.ask("checkForUpdates");
  await test.until("error");
  expect(test.state).toMatchObject({ errorCode: "integrity_failed", latestVersion: "2.5.0" });
  expect(files()).toEqual([]);
  fail();
  expect(await test.ask("downloadUpdate")).toMatchObject({ status: "downloaded", error: null });
});

it("keeps what is there when the disk is full, and says so", async () => {
  await test.ask("checkForUpdates");
  await test.until("downloaded");
  // With its description broken, the installer in the folder can't be offered, and a new transfer
  // must start.
  writeFileSync(join(folder(), "windows-update-cache.json"), "{");
  // Opened just to reach the prototype of file handles, whose writeFile every later handle shares.
  const file = await open(join(test.folder, "any"), "w");
  await file.close();
  const write = vi.spyOn(Object.getPrototypeOf(file), "writeFile").mockRejectedValue(new Error("ENOSPC"));
  test.restart({ environment });
  await test.ask("checkForUpdates");
  await test.until("error");
  write.mockRestore();
  expect(test.state).toMatchObject({
    errorCode: "download_failed",
    error: "The update could not be downloaded. Please try again.",
  });
  // The installer under its own name was not touched: the new bytes were meant for a .part file,
  // which is removed after the failure. The broken description is gone as well.
  expect(files()).toEqual([INSTALLER]);
  expect(savedInstaller()).toBe(await wholeInstaller());
});

it("does once what several ask for, and shows the user an installer that is here", async () => {
  await test.ask("checkForUpdates");
  // One download runs already, by itself.
  const answers = await Promise.all([test.ask("downloadUpdate"), test.ask("downloadUpdate")]);
  expect(answers.map(({ status }) => status)).toEqual(["downloaded", "downloaded"]);
  expect(test.host.asked("revealPath")).toEqual([]);
  await test.ask("downloadUpdate");
  expect(test.host.asked("revealPath")).toEqual([join(folder(), INSTALLER)]);

  // As long as the real installer, so its length alone doesn't give it away.
  writeFileSync(join(folder(), INSTALLER), Buffer.alloc(200_000));
  expect(await test.ask("downloadUpdate")).toMatchObject({ status: "error", errorCode: "integrity_failed" });
  expect(test.host.asked("revealPath")).toHaveLength(1);
  // The wrong file stays, but without the description that a restart would need to offer it.
  expect(files()).toEqual([INSTALLER]);
});

it("looks for an update first when the user wants one and none is known", async () => {
  // The download itself runs a check first when a user asks and there is no candidate.
  expect(await test.ask("downloadUpdate")).toMatchObject({ status: "downloaded", latestVersion: "2.5.0" });
  test.releases.offer({ version: "2.4.0" });
  expect(await test.ask("checkForUpdates")).toMatchObject({
    status: "not-available",
    latestVersion: "2.4.0",
    releaseNotesUrl: null,
  });
  expect(await test.ask("downloadUpdate")).toMatchObject({ status: "not-available" });
});

describe("an installer that is ready", () => {
  beforeEach(async () => {
    await test.ask("checkForUpdates");
    await test.until("downloaded");
  });

  it("gives way to a newer one, and is not fetched twice", async () => {
    expect(await test.ask("checkForUpdates")).toMatchObject({ status: "downloaded", latestVersion: "2.5.0" });
    // The probe and the transfer.
    expect(transfers()).toBe(2);
    test.releases.offer({ version: "2.6.0" });
    expect(await test.ask("checkForUpdates")).toMatchObject({ latestVersion: "2.6.0" });
    await test.until("downloaded");
    expect(test.state.latestVersion).toBe("2.6.0");
  });

  it("stays when no source tells what is new, but not when it has changed", async () => {
    fail({ at: "releases GET *", status: 500 });
    expect(await test.ask("checkForUpdates")).toMatchObject({
      status: "downloaded",
      errorCode: "source_unreachable",
    });
    // With false, the same failure leaves no error in the state.
    await test.updates.checkForUpdates(false);
    expect(test.state).toMatchObject({ status: "downloaded", errorCode: null });
    writeFileSync(join(folder(), INSTALLER), "changed");
    await test.updates.checkForUpdates(false);
    expect(test.state).toMatchObject({ status: "idle", error: null });
    // The restart shows that the changed file is dropped for good, not just for this process.
    test.restart({ environment });
    expect(await test.updates.handlers.getUpdateState()).toMatchObject({ status: "idle" });
  });

  // The first row makes the digest 65 characters long, and the last one leaves nothing but blanks.
  it.each([
    ["a field of another form", (text: string) => text.replace('"sha256":"', '"sha256":"A')],
    ["the name of another file", (text: string) => text.replace("-win-x64.exe", "-win-x64.cmd")],
    ["no end", () => " ".repeat(20_000)],
  ])("is not offered after a restart when its description has %s", async (_, damage) => {
    const path = join(folder(), "windows-update-cache.json");
    writeFileSync(path, damage(readFileSync(path, "utf8")));
    test.restart({ environment });
    expect(await test.updates.handlers.getUpdateState()).toMatchObject({ status: "idle" });
  });

  it("is not offered to the version that it has installed", async () => {
    test.restart({ environment, version: "2.5.0" });
    expect(await test.updates.handlers.getUpdateState()).toMatchObject({ status: "idle" });
  });

  it("is not trusted when somebody exchanges it while Windows looks at its signature", async () => {
    const { signature } = test.windows;
    // Swaps the file at the moment the signature is read. The length stays the same, so only a
    // digest taken after that moment can notice it.
    Object.defineProperty(test.windows, "signature", {
      get: () => {
        writeFileSync(join(folder(), INSTALLER), Buffer.alloc(RELEASE.installerBytes));
        return signature;
      },
    });
    expect(await test.ask("downloadUpdate")).toMatchObject({ errorCode: "integrity_failed" });
    expect(test.host.asked("revealPath")).toEqual([]);
  });
});

describe("looks at the signature", () => {
  const valid = {
    status: "Valid",
    thumbprint: "a1".repeat(20),
    subject: "O=Pellowmarsh Ltd",
    timestamped: true,
  };
  it.each([
    ["good", valid, null],
    ["without a time stamp", { ...valid, timestamped: false }, "signature_invalid"],
    ["of another certificate", { ...valid, thumbprint: "b2".repeat(20) }, "signature_invalid"],
    ["of another company", { ...valid, subject: "O=pellowmarsh ltd" }, "signature_invalid"],
    ["missing", { ...valid, status: "NotSigned", thumbprint: "", subject: "" }, "signature_invalid"],
    ["that Windows can't judge", { ...valid, status: "UnknownError" }, "signature_unavailable"],
    ["nonsense", [valid], "signature_unavailable"],
    ["of an old installer with a new name", { ...valid, productVersion: "2.4.0.7" }, "signature_invalid"],
    ["of an installer that knows its version", { ...valid, productVersion: "2.5.0.0" }, null],
    ["of an installer with a version of its own kind", { ...valid, productVersion: "1" }, null],
    ["half an answer", { status: "Valid" }, "signature_unavailable"],
    ["no answer", new Error("PowerShell has ended."), "signature_unavailable"],
  ])("%s", async (_, signature, errorCode) => {
    test.windows.signature = signature;
    await test.ask("checkForUpdates");
    await test.until(errorCode ? "error" : "downloaded");
    expect(test.state.errorCode).toBe(errorCode);
    // When nobody can judge the signature, the description is kept, so that the same file can be
    // judged later. An invalid signature costs the file its description.
    const isKept = errorCode !== "signature_invalid";
    expect(files()).toEqual(isKept ? [INSTALLER, "windows-update-cache.json"] : [INSTALLER]);

    // Tomorrow Windows may be able to tell.
    test.windows.signature = valid;
    const before = transfers();
    expect(await test.ask("downloadUpdate")).toMatchObject({ status: "downloaded" });
    // The kept file passes the second look without another request for it.
    if (isKept) expect(transfers()).toBe(before);
  });
});

it("tells only who has asked for another look that nobody can judge the installer", async () => {
  const unable = new Error("PowerShell has ended.");
  test.windows.signature = unable;
  await test.ask("checkForUpdates");
  await test.until("error");
  test.restart({ environment });
  // Does nothing until the signature is asked for and the getter replaces it, so looked must be
  // awaited before the call.
  let answer = () => {};
  const looked = new Promise<void>((resolve) => {
    Object.defineProperty(test.windows, "signature", {
      get: () => {
        resolve();
        return new Promise((_, reject) => {
          answer = () => reject(unable);
        });
      },
    });
  });
  const asked = test.ask("checkForUpdates");
  await looked;
  // Both start while the check still waits for the signature.
  const others = [test.updates.handlers.getUpdateState(), test.ask("relaunchToUpdate")];
  answer();
  // Promise.all would reject if either call did, so both must end without an error.
  expect(await Promise.all(others)).toHaveLength(2);
  expect(await asked).toMatchObject({ status: "error", errorCode: "signature_unavailable" });
});

it("takes a packed reply for what it is, although its length is that of the package", async () => {
  const bytes = Buffer.alloc(1000, "installer");
  // A Response built by hand doesn't unpack its body, so 1000 plain bytes arrive under a length of
  // 40. Taken at its word, that length would make the transfer fail as truncated.
  const reply = new Response(bytes, { headers: { "content-encoding": "gzip", "content-length": "40" } });
  const path = join(folder(), INSTALLER);
  const totals: unknown[] = [];
  await streamResponseToVerifiedFile(reply, path, {
    maxBytes: 1000,
    expectedSha256: createHash("sha256").update(bytes).digest("hex"),
    onProgress: (_, total) => totals.push(total),
  });
  expect(readFileSync(path)).toEqual(bytes);
  expect(new Set(totals)).toEqual(new Set([null]));
});

it("removes what a killed process has left, and nothing else", async () => {
  mkdirSync(folder());
  const id = "0d3b9d8e-4f0c-4c3e-8d55-0a4d3d2c1b0a";
  // The first two names carry a UUID before .part or .tmp and are removed; notes.part has none, so
  // it stays.
  for (const name of [`${INSTALLER}.${id}.part`, `windows-update-cache.json.${id}.tmp`, "notes.part"]) {
    writeFileSync(join(folder(), name), "");
  }
  await test.ask("checkForUpdates");
  await test.until("downloaded");
  expect(files()).toEqual([INSTALLER, "notes.part", "windows-update-cache.json"]);
});
