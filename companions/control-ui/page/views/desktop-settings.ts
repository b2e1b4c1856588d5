/*
 * Builds the desktop's settings as plain DOM elements, once per call. It waits for the preferences
 * and the locale, then makes a labelled select for each setting. A change is saved at once, and
 * `tell` writes the outcome into one status line that all selects share.
 */
import { call } from "../desktop.ts";
import { facts, h, messageOf, section } from "../dom.ts";

interface Preferences {
  readonly mainWindowCloseBehavior: string;
  readonly workbenchPreviewMode: string;
  readonly canRunInBackground: boolean;
}

const CLOSE = { background: "Keep running in the background", quit: "Quit", ask: "Ask every time" };
const PREVIEW = { full: "With network access", offline: "Offline" };
const THEMES = { system: "Like the system", light: "Light", dark: "Dark" };

/** Window, theme and language: what belongs to the desktop rather than to the gateway. */
export async function desktopSettingsView(): Promise<HTMLElement[]> {
  const answer = h("p", { role: "status", className: "note" });
  // Handles both outcomes, so a refused save turns into text instead of an unhandled rejection.
  const tell = (promise: Promise<unknown>) =>
    promise.then(
      () => {
        answer.textContent = "Saved.";
        answer.className = "note";
      },
      (error) => {
        answer.textContent = messageOf(error);
        answer.className = "error";
      },
    );
  const choose = (
    label: string,
    value: string,
    entries: Readonly<Record<string, string>>,
    save: (id: string) => Promise<unknown>,
  ) => {
    // Ties the label to its select: "Closing the window" becomes "closing-the-window". Two equal
    // labels would give the same id twice.
    const id = label.toLowerCase().replaceAll(" ", "-");
    return [
      h("label", { htmlFor: id }, label),
      h(
        "select",
        { id, onchange: (event: Event) => tell(save((event.target as HTMLSelectElement).value)) },
        ...Object.entries(entries).map(([key, text]) =>
          h("option", { value: key, selected: key === value }, text),
        ),
      ),
    ];
  };

  // Both are asked at the same time. If either fails, the whole view is rejected and nothing is
  // built.
  const [preferences, locale] = await Promise.all([
    call<Preferences>("getDesktopPreferences"),
    call<string>("getOsLocale"),
  ]);
  // Without background running, quitting is the only choice offered, whatever the saved preference
  // says.
  const close = preferences.canRunInBackground ? CLOSE : { quit: CLOSE.quit };
  return [
    h("h1", {}, "Desktop"),
    h("p", { className: "lead" }, "How the application behaves on this computer."),
    section(
      "Window",
      h(
        "div",
        { className: "grid" },
        ...choose("Closing the window", preferences.mainWindowCloseBehavior, close, (id) =>
          call("saveDesktopPreferences", { mainWindowCloseBehavior: id }),
        ),
        ...choose("Previews", preferences.workbenchPreviewMode, PREVIEW, (id) =>
          call("saveDesktopPreferences", { workbenchPreviewMode: id }),
        ),
        ...choose("Theme", localStorage.getItem("theme") ?? "system", THEMES, (source) => {
          // Stored before the desktop is asked, so the choice is kept even if that call fails.
          // Nothing stored counts as "system".
          localStorage.setItem("theme", source);
          return call("setNativeTheme", { source });
        }),
      ),
    ),
    section("Language", facts({ "The desktop speaks": locale })),
    answer,
  ];
}
