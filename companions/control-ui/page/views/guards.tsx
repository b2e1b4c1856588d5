/*
 * Lists trials of what the page may do, each drawn by `Guard` with a text on what should happen
 * and a button that runs it. `Guard` awaits the trial and shows its return value or the message of
 * what it threw, so a trial only has to return a text, return nothing or throw. Two work
 * differently: `throwLater` fails after its trial has ended, and `useAllMemory` never returns.
 */
import type { ComponentChildren } from "preact";
import { useState } from "preact/hooks";
import { Button, messageOf, Section } from "../controls.tsx";
import type { Gateway } from "../gateway.ts";
import type { ViewProps } from "../views.ts";

/** Things that a page must not be able to do, or that the desktop must survive. Each says what should happen. */
export function GuardsView({ gateway }: ViewProps) {
  return (
    <>
      <Section title="Requests and navigation">
        <ul class="list">
          <Guard id="guard-frame" label="Let a frame call the gateway" run={() => strangeFrame(gateway)}>
            A stranger's frame in this page asks the gateway for a task. It must not get one.
          </Guard>
          <li>
            <span>A page from outside opens in your own browser, never in this window.</span>
            <a id="guard-link" href="https://example.com/">
              A link that leads outside
            </a>
          </li>
        </ul>
      </Section>
      <Section title="Code">
        <ul class="list">
          <Guard id="guard-worker" label="Start a worker" run={startWorker}>
            A module worker adds 1 to 20.
          </Guard>
          <Guard id="guard-wasm" label="Run WebAssembly" run={runWebAssembly}>
            A WebAssembly file adds 40 and 2.
          </Guard>
          <Guard id="guard-eval" label="Run a text" run={runText}>
            The content policy refuses to run text as code.
          </Guard>
        </ul>
      </Section>
      <Section title="Failures">
        <ul class="list">
          <Guard id="guard-throw" label="Throw an error" run={throwLater}>
            The desktop's log tells of it, without the token in its text.
          </Guard>
          <Guard id="guard-warn" label="Report a recovery" run={reportRecovery}>
            A warning in the form that the desktop counts.
          </Guard>
          <Guard id="guard-crash" label="Use up all memory" run={useAllMemory}>
            This page crashes, and the desktop brings it back.
          </Guard>
        </ul>
      </Section>
    </>
  );
}

interface GuardProps {
  /**
   * Serves both as the button's id and as `data-result` on the output, so it has to be unique in
   * the page.
   */
  readonly id: string;
  readonly label: string;
  /** Answers what happened. */
  readonly run: () => unknown;
  readonly children: ComponentChildren;
}

function Guard({ id, label, run, children }: GuardProps) {
  const [result, setResult] = useState("");
  const attempt = async () => {
    // Clears the last outcome first, so that an old text doesn't pass for the new one while the
    // trial runs.
    setResult("");
    try {
      // `await` takes plain values and promises alike. A trial that returns undefined, such as
      // `reportRecovery`, shows "Done.".
      setResult(String((await run()) ?? "Done."));
    } catch (error) {
      setResult(messageOf(error));
    }
  };
  return (
    <li>
      <span>
        {children}
        <br />
        <output class="muted" data-result={id}>
          {result}
        </output>
      </span>
      <Button id={id} run={attempt}>
        {label}
      </Button>
    </li>
  );
}

/** The frame can't tell a refusal from an answer that it may not read, so the gateway is asked what it got. */
async function strangeFrame(gateway: Gateway): Promise<string> {
  const path = "/api/companion/tasks";
  // Asks afresh at each call, since the number before is compared with the number after: 3 and 3
  // means refused, 3 and 4 means that a task was made.
  const count = async () => (await gateway.ask<readonly unknown[]>("GET", path)).length;
  const before = await count();
  const frame = document.createElement("iframe");
  // In this sandbox, the frame doesn't count as the page's own origin, just like a page from elsewhere.
  frame.setAttribute("sandbox", "allow-scripts");
  frame.hidden = true;
  // `finally` posts whether the fetch resolved or failed, so the wait below ends in both cases.
  frame.srcdoc = `<script>fetch("${location.origin}${path}", { method: "POST", mode: "no-cors", body: "{}" })
    .finally(() => top.postMessage("asked", "*"))</script>`;
  // Messages from other windows are passed over by comparing `source`. The listener stands before
  // the frame is appended, or a quick message could be missed.
  const asked = new Promise((resolve) => {
    window.addEventListener("message", ({ source }) => source === frame.contentWindow && resolve(source));
  });
  document.body.append(frame);
  await asked;
  // Only now may the frame go: removed before it had asked, it would take its script with it.
  frame.remove();
  return (await count()) > before
    ? "The gateway gave the stranger a task!"
    : "Refused: the gateway has no new task.";
}

function startWorker(): Promise<string> {
  return new Promise((resolve, reject) => {
    const worker = new Worker("/assets/worker.js", { type: "module" });
    worker.onmessage = ({ data }) => resolve(`The worker answered ${data}.`);
    // Without this, a worker that fails to load would leave the promise pending and the output
    // empty.
    worker.onerror = () => reject(new Error("The worker did not start."));
    worker.postMessage(20);
  });
}

async function runWebAssembly(): Promise<string> {
  // Rejects unless the file is served as `application/wasm`; `Guard` then shows the error.
  const { instance } = await WebAssembly.instantiateStreaming(fetch("/assets/add.wasm"));
  const add = instance.exports.add as (a: number, b: number) => number;
  return `WebAssembly says ${add(40, 2)}.`;
}

/**
 * A refusal is the expected end, so it is caught here and returned as a text that says so.
 */
function runText(): string {
  try {
    // biome-ignore lint/security/noGlobalEval: the content policy must refuse exactly this.
    return `It ran, and said ${globalThis.eval("1 + 1")}!`;
  } catch (error) {
    return `Refused: ${messageOf(error)}`;
  }
}

/** Throws where no code catches it. */
function throwLater(): void {
  // The callback runs in a later turn, outside the `try` in `Guard`, which shows "Done." for this
  // trial. A direct throw would be caught there and never become an uncaught error.
  setTimeout(() => {
    throw new Error("A page failed, token=example-secret");
  });
}

function reportRecovery(): void {
  console.warn('[pellowmarsh-recovery] {"phase":"trigger","reason":"stale_lane"}');
}

function useAllMemory(): never {
  const hoard: Float64Array[] = [];
  // Each round holds on to another 2^26 × 8 bytes, or 512 MiB, and `fill` makes sure that they are
  // written to. The loop has no end of its own.
  for (;;) hoard.push(new Float64Array(1 << 26).fill(hoard.length));
}
