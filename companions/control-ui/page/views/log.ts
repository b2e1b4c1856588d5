/*
 * Asks once for the terminal command, then hands back a function that builds the page anew from
 * `state.events` at each call, so newer events appear without another request.
 */
import { call } from "../desktop.ts";
import { h, messageOf, section } from "../dom.ts";
import type { DesktopState } from "../state.ts";

/** What happened, as it comes, and the ways to look deeper. */
export async function logView(state: DesktopState): Promise<() => HTMLElement[]> {
  // A failed call is turned into its message, which takes the command's place, so the page still
  // opens.
  const invocation = await call<unknown>("getCliInvocation").catch(messageOf);
  const command = typeof invocation === "string" ? invocation : JSON.stringify(invocation, null, 2);
  return () => [
    h("h1", {}, "Activity"),
    h("p", { className: "lead" }, "Everything that the desktop has told this page, newest first."),
    section("Events", h("pre", { id: "events" }, state.events.join("\n") || "Nothing yet.")),
    section(
      "Gateway",
      h("p", {}, "To run the gateway's commands yourself, begin with:"),
      h("pre", {}, command),
      h(
        "div",
        { className: "row" },
        h("button", { onclick: () => call("revealGatewayLog") }, "Show the log file"),
      ),
    ),
  ];
}
