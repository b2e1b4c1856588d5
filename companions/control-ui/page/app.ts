/*
 * Shows one view at a time, chosen by the address, and keeps it in step with the shared `state`.
 * Link clicks and the browser's back and forward buttons both lead to `show`, which makes the
 * view, puts it on the page and, if the view is a function, has it drawn again on each change of
 * `state`. The first view is drawn before `state.start` is awaited, so the page isn't blank
 * meanwhile.
 */
import { call } from "./desktop.ts";
import { h, messageOf } from "./dom.ts";
import { DesktopState } from "./state.ts";
import { desktopSettingsView } from "./views/desktop-settings.ts";
import { guardsView } from "./views/guards.ts";
import { logView } from "./views/log.ts";
import { operationsView } from "./views/operations.ts";
import { settingsView } from "./views/settings.ts";
import { startView } from "./views/start.ts";

type Drawn = readonly HTMLElement[];
/** A function is called again on every change; elements stay as they are, with whatever was typed into them. */
type View = Drawn | (() => Drawn);

const state = new DesktopState();
const view = document.getElementById("view") as HTMLElement;
const links = document.getElementById("links") as HTMLElement;
const pulse = document.getElementById("pulse") as HTMLElement;

/** The desktop trusts this page only at addresses that it knows as documents, so there are no others here. */
const routes: Readonly<Record<string, readonly [string, () => View | Promise<View>]>> = {
  "/chat/new": ["Conversation", () => startView(state)],
  "/settings": ["Settings", settingsView],
  "/settings/desktop": ["Desktop", desktopSettingsView],
  "/logs": ["Activity", () => logView(state)],
  "/health": ["Guards", guardsView],
  "/overview": ["Bridge", operationsView],
};

let visit = 0;
let stopDrawing = () => {};

async function show(): Promise<void> {
  const current = ++visit;
  // Comes before the wait below, so that the view being left doesn't redraw while the next one is
  // made.
  stopDrawing();
  const path = location.pathname in routes ? location.pathname : "/chat/new";
  const [title, make] = routes[path] ?? ["", () => []];
  document.title = `${title} – Pellowmarsh`;
  links.replaceChildren(
    ...Object.entries(routes).map(([href, [label]]) =>
      h("a", { href, "aria-current": href === path ? "page" : null }, label),
    ),
  );
  let made: View;
  try {
    made = await make();
  } catch (error) {
    made = [h("h1", {}, title), h("p", { className: "error", role: "alert" }, messageOf(error))];
  }
  // A later call has raised `visit` during the wait: if /logs is visit 1 and /health is visit 2, a
  // slow /logs finds 1 !== 2 here and must not draw over /health.
  if (current !== visit) return;
  const draw = () => view.replaceChildren(...(typeof made === "function" ? made() : made));
  draw();
  if (typeof made === "function") stopDrawing = state.onChange(draw);
}

document.addEventListener("click", (event) => {
  const link = event.target instanceof Element ? event.target.closest("a") : null;
  if (!link || link.origin !== location.origin || event.ctrlKey || event.metaKey) return;
  event.preventDefault();
  // `pushState` fires no popstate, so `show` has to be called here. Only the path is kept; a query
  // or hash of the link is dropped.
  history.pushState(null, "", link.pathname);
  void show();
  view.focus();
});
window.addEventListener("popstate", () => void show());
state.onChange(() => {
  pulse.textContent = state.channel === "open" ? "Connected" : (state.boot?.status.label ?? "Starting…");
});

const theme = localStorage.getItem("theme");
if (theme) void call("setNativeTheme", { source: theme });
await show();
try {
  await state.start();
} catch (error) {
  state.note("start", messageOf(error));
}
