/*
 * Turns each entry of `examples` into a small form that calls the bridge operation of that name,
 * and above them lists where the names known here and those of `desktop` differ.
 */
import { call, desktop } from "../desktop.ts";
import { h, messageOf, section } from "../dom.ts";
import { differences, examples } from "../operations.ts";

/** Calls any operation of the bridge with arguments that can be changed, and shows its answer. */
export function operationsView(): HTMLElement[] {
  const { missing, unknown } = differences(Object.keys(desktop));
  const one = ([name, example]: readonly [string, readonly unknown[]]) => {
    const input = h("textarea", {
      rows: 3,
      spellcheck: false,
      "aria-label": `Arguments of ${name}`,
      value: JSON.stringify(example, null, 2),
    });
    const output = h("pre", { "data-answer": name });
    const run = async () => {
      output.className = "";
      output.textContent = "…";
      try {
        // The text must hold a JSON array, whose elements become the arguments: `[1, 2]` calls
        // with 1 and 2. Parsing stands inside the `try`, so a typing error shows up like a failed
        // call.
        const answer = await call(name, ...JSON.parse(input.value));
        // `JSON.stringify` has no text for undefined, hence the words in its place.
        output.textContent = answer === undefined ? "(no value)" : JSON.stringify(answer, null, 2);
      } catch (error) {
        output.className = "error";
        output.textContent = messageOf(error);
      }
    };
    // Without example arguments the field stays out of the page, but its value `[]` still makes a
    // call with none.
    return h(
      "details",
      {},
      h("summary", {}, name),
      example.length > 0 ? input : null,
      h("div", { className: "row" }, h("button", { "data-op": name, onclick: run }, "Call")),
      output,
    );
  };
  return [
    h("h1", {}, "Bridge"),
    h("p", { className: "lead" }, "Every operation that the desktop offers to this page."),
    missing.length + unknown.length > 0
      ? h(
          "section",
          { className: "problem", id: "differences" },
          h("h2", {}, "Page and desktop differ"),
          h("p", {}, `Only this page knows: ${missing.join(", ") || "–"}`),
          h("p", {}, `Only the desktop has: ${unknown.join(", ") || "–"}`),
        )
      : null,
    section("Operations", ...Object.entries(examples).map(one)),
  ].filter((element) => element !== null);
}
