/** Measures the application beside what it stands on, in one run: start, forwarding, model answers, and memory. */
import { execFileSync, spawn } from "node:child_process";
import { mkdtempSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { freePort, TestProfile } from "../companions/gateway/testing.ts";
import type { DevToolsPage } from "../e2e/devtools-page.ts";
import { Desk, type RunningApplication } from "../e2e/running-application.ts";
import { waysToModel } from "./model-stream.ts";

/**
 * Taken from the working directory, so the bench has to be started in the folder that contains
 * build.
 */
const BUILD = join(process.cwd(), "build");
const ROUNDS = 5;
const CALLS = 300;
const TABS = 8;
const STREAMS = 15;

/**
 * Sorts a copy, so the caller's values keep their order. Three values give the second, 15 the
 * eighth, and an even count the upper of the middle two; an empty list gives 0.
 */
const median = (values: readonly number[]) => [...values].sort((a, b) => a - b)[values.length >> 1] ?? 0;
const tell = (what: string, value: string, note = "") =>
  console.log(`${what.padEnd(42)}${value.padStart(12)}  ${note}`);

function bareWindow(desk: Desk): number {
  // A new folder for each call, so no start finds what an earlier one left in its user data. The
  // call blocks until the program ends and throws when it fails; Number ignores the line break
  // after the printed value.
  const folder = mkdtempSync(join(desk.folder, "bare-window-"));
  return Number(execFileSync(process.execPath, [join(BUILD, "chromium", "bare-window.js"), folder]));
}

/** Answers a bare view's time and a browser tab's. */
function browserTab(desk: Desk): number[] {
  const folder = mkdtempSync(join(desk.folder, "browser-tab-"));
  const bench = [join(BUILD, "chromium", "browser-tab.js"), folder, "15"];
  const rounds = String(execFileSync(process.execPath, bench)).trim().split("\n");
  // Each line holds two numbers, the view's and the tab's. The columns get their medians
  // separately, so the two answers may come from different rounds.
  const column = (index: number) => median(rounds.map((round) => Number(round.split(" ")[index])));
  return [column(0), column(1)];
}

/** For each page: looks, clicks and characters, each of the automation client alone and of the agent's driver. */
function agentPages(desk: Desk): [page: string, ...numbers: number[]][] {
  const folder = mkdtempSync(join(desk.folder, "agent-page-"));
  const bench = [join(BUILD, "chromium", "agent-page.js"), folder, "15"];
  const lines = String(execFileSync(process.execPath, bench)).trim().split("\n");
  // A line such as "rows 80 120 30 45 9000 7000" becomes the name and six numbers, in the order in
  // which bench/agent-page.ts prints them.
  return lines.map((line) => {
    const [page = "", ...numbers] = line.split(" ");
    return [page, ...numbers.map(Number)];
  });
}

/** How long a gateway takes from its launch until it answers that it is ready. */
async function gatewayStart(): Promise<number> {
  const launcher = join(
    BUILD,
    "resources",
    "runtime",
    "gateway",
    "pellowmarsh-gateway",
    "pellowmarsh-gateway",
  );
  const profile = new TestProfile(launcher);
  const port = await freePort();
  const startedAt = performance.now();
  const child = spawn(
    launcher,
    ["gateway", "run", "--port", String(port), "--listen", "127.0.0.1", "--config", profile.config],
    { env: { ...process.env, PELLOWMARSH_STATE_DIR: profile.home }, stdio: "ignore" },
  );
  // A refused connection counts as not ready, just like an answer with an error status. Otherwise
  // the first question, asked before the gateway listens, would end the bench.
  const isReady = () =>
    fetch(`http://127.0.0.1:${port}/readyz/core`).then(
      ({ ok }) => ok,
      () => false,
    );
  // The pause keeps the questions from crowding the start that is being measured, and makes the
  // result late by about 5 ms at most, besides the request itself.
  while (!(await isReady())) await new Promise((resolve) => setTimeout(resolve, 5));
  const took = performance.now() - startedAt;
  child.kill();
  // The profile is removed only after the process has closed, so the gateway no longer writes into
  // the folder while it is deleted.
  await new Promise((resolve) => child.once("close", resolve));
  await profile.remove();
  return took;
}

async function startToReady(desk: Desk): Promise<{ took: number; application: RunningApplication }> {
  const application = await desk.launch();
  await application.ready();
  // The time is the one the application reports itself: "ready in 812 ms" gives 812. Output in
  // other words gives NaN and no error, so the pattern has to follow that message.
  return { took: Number(/ready in (\d+) ms/.exec(application.output)?.[1]), application };
}

function residentMegabytes(pid: number | undefined): number {
  // Linux tells the resident memory in kB, so 204800 becomes 200. It is that of the one process,
  // without its children.
  return Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, "utf8"))?.[1]) / 1024;
}

const desk = new Desk();
try {
  // The time of this first start is dropped. The starts that count all find a desk that has been
  // used before.
  await (await startToReady(desk)).application.end("SIGTERM");
  const bare: number[] = [];
  const gateway: number[] = [];
  const whole: number[] = [];
  // The three are measured in turns, so a slow spell of the machine does not fall on one of them
  // alone.
  for (let round = 0; round < ROUNDS; round++) {
    bare.push(bareWindow(desk));
    gateway.push(await gatewayStart());
    const { took, application } = await startToReady(desk);
    whole.push(took);
    await application.end("SIGTERM");
  }
  // The application needs both a window and a gateway, so their sum is the yardstick: with 300 ms
  // and 500 ms, a start of 1000 ms is 1.25 times that.
  const floor = median(bare) + median(gateway);
  tell("bare window", `${median(bare)} ms`);
  tell("gateway alone", `${Math.round(median(gateway))} ms`);
  tell("start to ready", `${median(whole)} ms`, `${(median(whole) / floor).toFixed(2)} times the two above`);

  const { application } = await startToReady(desk);
  const page = await application.controlUi();
  const { httpUrl, authToken } = await page.run<{ httpUrl: string; authToken: string }>(
    "pellowmarshDesktop.getGatewayConnection()",
  );
  // The same browser on a page of the gateway's own origin: what the calls cost without the application between.
  const direct = await application.openTab(`${httpUrl}/healthz`);
  const options = JSON.stringify({ headers: { authorization: `Bearer ${authToken}` } });
  // This text runs inside the page, with the count and the request options written into it. The
  // path is relative, so the same code asks the gateway directly from one page and through the
  // application from the other. Reading the text makes the whole answer part of the time.
  const timeCalls = (from: DevToolsPage) =>
    from.run<number>(`(async () => {
      const times = [];
      for (let call = 0; call < ${CALLS}; call++) {
        const startedAt = performance.now();
        await (await fetch("/api/companion/echo", ${options})).text();
        times.push(performance.now() - startedAt);
      }
      return times.sort((a, b) => a - b)[times.length >> 1];
    })()`);
  // Counts the parts and lets them go, so the page does not have to hold the whole download. Bytes
  // per millisecond divided by 1000 are MB/s: 104857600 bytes in 500 ms give 209.7.
  const download = (from: DevToolsPage) =>
    from.run<number>(`(async () => {
      const startedAt = performance.now();
      const reader = (await fetch("/api/companion/download?bytes=104857600", ${options})).body.getReader();
      let bytes = 0;
      for (let part = await reader.read(); !part.done; part = await reader.read()) bytes += part.value.length;
      return bytes / 1e3 / (performance.now() - startedAt);
    })()`);

  const [directCall, call] = [await timeCalls(direct), await timeCalls(page)];
  tell("API call, directly", `${directCall.toFixed(2)} ms`);
  tell("API call, through the scheme", `${call.toFixed(2)} ms`, `${(call - directCall).toFixed(2)} ms more`);
  // Read after the small calls and before the first download, so that the later reading shows what
  // the downloads added.
  const idle = residentMegabytes(application.child.pid);
  const rates: number[][] = [];
  for (let round = 0; round < 3; round++) rates.push([await download(direct), await download(page)]);
  // Each row is a pair, direct first; this turns the rows into one median for each way.
  const [directRate, rate] = [0, 1].map((column) => median(rates.map((row) => row[column] ?? 0)));
  tell("100 MB, directly", `${directRate?.toFixed(0)} MB/s`);
  const share = Math.round((100 * (rate ?? 0)) / (directRate ?? 1));
  tell("100 MB, through the scheme", `${rate?.toFixed(0)} MB/s`, `${share} % of it`);
  tell("memory of the main process, idle", `${idle.toFixed(0)} MB`);
  tell("… after the downloads", `${residentMegabytes(application.child.pid).toFixed(0)} MB`);
  await application.end("SIGTERM");

  const [view = 0, tab = 0] = browserTab(desk);
  tell("a page in a bare view", `${view.toFixed(0)} ms`);
  tell("the same in a browser tab, until ready", `${tab.toFixed(0)} ms`, `${(tab / view).toFixed(2)} times`);
  // The order of the names has to match the printed columns: the client stands before the driver
  // in each pair.
  for (const [page, look = 0, agentLook = 0, click = 0, agentClick = 0, text, agentText] of agentPages(
    desk,
  )) {
    const times = (one: number, other: number) => `${(other / one).toFixed(2)} times the client alone`;
    tell(`the agent looks at many ${page}`, `${agentLook} ms`, times(look, agentLook));
    tell("… and clicks there", `${agentClick} ms`, times(click, agentClick));
    tell("… and has to read", `${agentText} characters`, `the client alone: ${text}`);
  }

  const services = await desk.startServices();
  const lending = (await startToReady(desk)).application;
  const ways = await waysToModel(desk, services, lending);
  // Asks both ways in each round, one after the other, and keeps the chosen figure of each answer.
  // The result has the order of the ways, the direct one first.
  const compare = async (rounds: number, kibibytes: number, what: "first" | "rate") => {
    const rows: number[][] = [];
    for (let round = 0; round < rounds; round++) {
      const row: number[] = [];
      for (const ask of ways) row.push((await ask(kibibytes))[what]);
      rows.push(row);
    }
    return [0, 1].map((column) => median(rows.map((row) => row[column] ?? 0)));
  };
  const [directByte = 0, byte = 0] = await compare(CALLS, 1, "first");
  tell("a model's first byte, directly", `${directByte.toFixed(2)} ms`);
  tell("… through the proxy", `${byte.toFixed(2)} ms`, `${(byte - directByte).toFixed(2)} ms more`);
  // Taken after the small answers and before the large ones, so the difference to the later
  // reading belongs to the streams.
  const lent = residentMegabytes(lending.child.pid);
  // The size is in KiB: 100 times 1024 makes 100 MiB for each answer.
  const [directStream = 0, stream = 0] = await compare(STREAMS, 100 * 1024, "rate");
  tell("100 MB of a model's answer, directly", `${directStream.toFixed(0)} MB/s`);
  const part = Math.round((100 * stream) / directStream);
  tell("… through the proxy", `${stream.toFixed(0)} MB/s`, `${part} % of it`);
  const after = `${residentMegabytes(lending.child.pid).toFixed(0)} MB after`;
  tell("memory of the main process, before these", `${lent.toFixed(0)} MB`, after);
  await lending.end("SIGTERM");

  const browsing = (await startToReady(desk)).application;
  const browsingUi = await browsing.controlUi();
  // The tabs are opened one after another under different names and stay open, so the memory read
  // afterwards includes all eight.
  for (let opened = 1; opened <= TABS; opened++) {
    const payload = { url: "about:blank", scopeId: "bench" };
    const request = { version: 4, surfaceId: `tab-${opened}`, kind: "url-preview", payload };
    await browsingUi.run(`pellowmarshDesktop.createWorkbenchSurface(${JSON.stringify(request)})`);
  }
  const used = residentMegabytes(browsing.child.pid).toFixed(0);
  tell(`memory of the main process, ${TABS} tabs`, `${used} MB`);
} finally {
  // Also runs when a measurement has thrown. The last application is not ended above, unlike the
  // earlier ones.
  await desk.clear();
}
