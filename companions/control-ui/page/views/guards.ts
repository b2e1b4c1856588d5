/*
 * Builds buttons that try out the limits of the page, with `result` as the one place where
 * outcomes are written. The worker, WebAssembly and evaluated text go through `attempt`, which
 * shows the answer or the error's message. The frame reports by a window message instead. The
 * failure buttons write nothing there: they throw, warn or fill the memory.
 */
import { h, messageOf, section } from "../dom.ts";

/** Things that a page must not be able to do, or that the desktop must survive. */
export function guardsView(): HTMLElement[] {
  const result = h("pre", { id: "guard-result" }, "–");
  const tell = (text: unknown) => {
    result.textContent = String(text);
  };
  // Returns a click handler and runs nothing yet. An action has to fail by rejecting, which is why
  // `evaluate` is async: a synchronous throw would escape before `then` is reached.
  const attempt = (action: () => Promise<unknown>) => () =>
    action().then(tell, (error) => tell(messageOf(error)));
  const button = (id: string, label: string, onclick: () => unknown) => h("button", { id, onclick }, label);

  const foreign = () => {
    // A sandboxed frame without an origin of its own, as any embedded stranger would be.
    const post = "fetch(parent_api, {method: 'POST', mode: 'no-cors', body: '{}'})";
    // With `no-cors` the fetch also resolves for an error status, so "sent" means only that the
    // request went out.
    const frame = h("iframe", {
      id: "foreign",
      sandbox: "allow-scripts",
      srcdoc: `<script>const parent_api = "${location.origin}/api/companion/tasks";
        ${post}.then(() => top.postMessage("sent", "*"), (e) => top.postMessage("refused: " + e.message, "*"))</script>`,
    });
    // Listens before the frame is inserted, so that its message can't come too early.
    window.addEventListener("message", ({ data }) => tell(`The frame's request: ${data}`), { once: true });
    result.after(frame);
  };
  const worker = () =>
    new Promise((resolve, reject) => {
      const worker = new Worker("/assets/worker.js", { type: "module" });
      worker.onmessage = ({ data }) => resolve(`The worker answered ${data}.`);
      worker.onerror = () => reject(new Error("The worker did not start."));
      worker.postMessage(20);
    });
  const webAssembly = async () => {
    const { instance } = await WebAssembly.instantiateStreaming(fetch("/assets/add.wasm"));
    const add = instance.exports.add as (a: number, b: number) => number;
    return `WebAssembly says ${add(40, 2)}.`;
  };
  const evaluate = async () => {
    // biome-ignore lint/security/noGlobalEval: the content policy must refuse exactly this.
    return `Evaluated: ${globalThis.eval("1 + 1")}`;
  };

  return [
    h("h1", {}, "Guards"),
    h("p", { className: "lead" }, "What a page may not do, and what the desktop must survive."),
    section(
      "Requests and navigation",
      h(
        "div",
        { className: "row" },
        button("guard-frame", "A foreign frame calls the gateway", foreign),
        h("a", { id: "guard-link", href: "https://example.com/" }, "A link that leads outside"),
      ),
    ),
    section(
      "Code",
      h(
        "div",
        { className: "row" },
        button("guard-worker", "A module worker", attempt(worker)),
        button("guard-wasm", "A WebAssembly file", attempt(webAssembly)),
        button("guard-eval", "Text as code", attempt(evaluate)),
      ),
    ),
    section(
      "Failures",
      h(
        "div",
        { className: "row" },
        button("guard-throw", "Throw an error", () => {
          throw new Error("A page failed, token=example-secret");
        }),
        button("guard-warn", "Report a recovery", () =>
          console.warn('[pellowmarsh-recovery] {"phase":"trigger","reason":"stale_lane"}'),
        ),
        button("guard-crash", "Use up all memory", () => {
          const hoard: Float64Array[] = [];
          // Each round takes 2^26 numbers of 8 bytes, which is 512 MiB. `fill` writes to all of
          // them, and `hoard` keeps them from being collected.
          for (;;) hoard.push(new Float64Array(1 << 26).fill(hoard.length));
        }),
      ),
    ),
    section("Result", result),
  ];
}
